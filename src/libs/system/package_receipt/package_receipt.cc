#include "package_receipt/package_receipt.h"

#include <string_view>

#include "child_process/command.h"
#include "platform/paths.h"

namespace package_receipt {

async::Task<std::optional<std::string>> version() {
  const auto told = co_await child_process::run_command_with_timeout(
      child_process::CommandLine({.program = platform::resolve("/usr/sbin/pkgutil"),
                                  .arguments = {"--pkg-info", "com.quorvane.mirrowan.macos"}}),
      std::chrono::seconds(30));
  constexpr std::string_view key = "\nversion: ";
  const std::size_t found = told.output.find(key);
  if (found == std::string::npos) co_return std::nullopt;
  const std::size_t begin = found + key.size();
  co_return told.output.substr(begin, told.output.find('\n', begin) - begin);
}

}  // namespace package_receipt
