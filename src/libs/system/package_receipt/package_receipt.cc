/*
 * Finds the installed version in two independent ways. version() runs pkgutil as a task and cuts
 * the value out of its output, while bundle_version() reads and parses the bundle's Info.plist on
 * the calling thread.
 */
#include "package_receipt/package_receipt.h"

#include <string_view>

#include "child_process/command.h"
#include "error/try.h"
#include "fs/file.h"
#include "platform/paths.h"
#include "plist/plist.h"

namespace package_receipt {

async::Task<std::optional<std::string>> version() {
  const auto told = co_await child_process::run_command_with_timeout(
      child_process::CommandLine({.program = platform::resolve("/usr/sbin/pkgutil"),
                                  .arguments = {"--pkg-info", "com.quorvane.mirrowan.macos"}}),
      std::chrono::seconds(30));
  // The line break in front makes the key match only at the start of a line.
  constexpr std::string_view key = "\nversion: ";
  const std::size_t found = told.output.find(key);
  if (found == std::string::npos) co_return std::nullopt;
  const std::size_t begin = found + key.size();
  // For "\nversion: 1.2\n" begin is 10 and the next break is at 13, so three characters are taken.
  // Without a further break the rest is taken.
  co_return told.output.substr(begin, told.output.find('\n', begin) - begin);
}

error::Result<std::string> bundle_version() {
  auto list = TRY(plist::parse(TRY(fs::read_nofollow(
      platform::resolve("/Applications/Quorvane Vayl.app/Contents/Info.plist")))));
  const auto* description = list.as_dictionary();
  if (!description) return std::unexpected("not a dictionary");
  const auto* version = description->find("CFBundleShortVersionString");
  if (!version || !version->as_string())
    return std::unexpected("missing CFBundleShortVersionString");
  return *version->as_string();
}

}  // namespace package_receipt
