/*
 * Gathers files for a feedback report in a temporary folder, and can unpack the diagnostics
 * archive for viewing. collect() clears out old folders, makes a new one with the installer logs,
 * has the collector write its zip there, and lists the files last so that the zip is among them if
 * it was made. A missing installer log or a failed collector does not stop this; a folder that
 * cannot be made does. unpack_for_viewing() uses the bundle up and leaves the folder on disk when
 * it succeeds.
 */
#include "feedback/debug_bundle.h"

#include <sys/stat.h>

#include <filesystem>

#include "async/blocking.h"
#include "child_process/command.h"
#include "error/try.h"
#include "events/log.h"
#include "fs/directory.h"
#include "fs/file.h"
#include "fs/path.h"
#include "fs/remove.h"
#include "platform/paths.h"
#include "zip/reader.h"

extern char** environ;

namespace feedback {

using async::Task;

namespace {

constexpr std::string_view folder_prefix = "vayl-feedback-";
constexpr auto collector = "/usr/local/bin/vayl-diag";
constexpr auto archive_name = "vayl-debugging-info.zip";
constexpr auto logs_name = "logs";
constexpr auto installer_logs = {"preinstall.log", "postinstall.log"};
constexpr auto data_directory = "/Library/Application Support/Quorvane/";
constexpr auto longest_collection = std::chrono::minutes(5);
constexpr auto oldest_folder = std::chrono::hours(1);
// This is 268'435'456 bytes, handed over for one entry at a time and not for the archive as a
// whole.
constexpr std::size_t largest_log = 256 << 20;

std::string temporary_directory() {
  std::error_code failed;
  const auto directory = std::filesystem::temp_directory_path(failed);
  return failed ? "/tmp" : directory.string();
}

// A folder that cannot be read gives an empty list. The paths are sorted because a directory
// listing has no order to rely on.
std::vector<std::string> files_in(const std::string& folder) {
  std::vector<std::string> paths;
  for (const std::string& name : fs::read_dir(folder).value_or(std::vector<std::string>())) {
    std::error_code ignored;
    const std::string path = folder + "/" + name;
    if (std::filesystem::is_regular_file(path, ignored)) paths.push_back(path);
  }
  std::ranges::sort(paths);
  return paths;
}

// Folders of other users stay: they cannot be removed.
void remove_old_folders(const std::string& base) {
  const auto entries = fs::read_dir(base);
  if (!entries) {
    LOG_INFO("Failed to clean up old feedback directories").with("err", entries.error());
    return;
  }
  const auto limit = std::chrono::system_clock::now() - oldest_folder;
  for (const std::string& name : *entries) {
    if (!name.starts_with(folder_prefix)) continue;
    const std::string path = base + "/" + name;
    struct ::stat status{};
    // lstat does not follow links, so a link that bears the prefix is not taken for a folder.
    if (::lstat(path.c_str(), &status) != 0 || !S_ISDIR(status.st_mode)) continue;
    // A folder last changed 61 minutes ago goes, one of 59 minutes stays. The hour is far longer
    // than the collector's five minutes, so a bundle that another process is still filling is left
    // alone. Folders that were kept for viewing are cleared here too, by a later call.
    if (std::chrono::system_clock::from_time_t(status.st_mtime) < limit)
      std::ignore = fs::remove_dir_all_nofollow(path);
  }
}

// A collector that fails does not stop the caller, which goes on with whatever the folder holds.
Task<> run_collector(std::string output) {
  async::Child::Command command{.program = platform::resolve(collector),
                                .arguments = {"--output", std::move(output)}};
  for (char** variable = environ; *variable; ++variable) command.environment.push_back(*variable);
  const auto result = co_await child_process::run_command_with_timeout(
      child_process::CommandLine(std::move(command)), longest_collection);
  LOG_INFO("vayl-diag: {}", result.output);
  if (!result.error.empty()) LOG_ERROR("vayl-diag: {}", result.error);
}

// Where the entry belongs; nothing when that is outside the folder.
std::optional<std::string> place_of(const zip::Entry& entry, const std::string& folder) {
  // With the folder /tmp/x/logs, the entry a/b.log goes to /tmp/x/logs/a/b.log, while /a.log,
  // a/../b.log and links get no place.
  const auto parts = fs::components(entry.name);
  const bool is_inside = !entry.name.starts_with('/') && !entry.is_link && !parts.empty() &&
                         std::ranges::find(parts, "..") == parts.end();
  if (!is_inside) return std::nullopt;
  std::string place = folder;
  for (const std::string& part : parts) place += "/" + part;
  return place;
}

fs::Result<> unpack(const std::string& archive_path, const std::string& folder) {
  const fs::File file = TRY(fs::open_nofollow(archive_path));
  auto archive = TRY(zip::Reader::open(file));
  TRY(fs::create_dir_all_safe(folder));
  while (const auto entry = TRY(archive.next())) {
    const auto place = place_of(*entry, folder);
    if (!place) {
      LOG_INFO("Skipping potentially malicious zip entry: {}", entry->name);
      continue;
    }
    if (entry->is_directory()) {
      TRY(fs::create_dir_all_safe(*place));
      continue;
    }
    // An archive may name a file without naming its directory first. The place has a slash before
    // its last part, so there is a parent to create.
    TRY(fs::create_dir_all_safe(fs::parent_directory(*place).value()));
    fs::File target = TRY(fs::create_file_nofollow(*place));
    TRY(target.write_all(TRY(archive.read(largest_log))));
  }
  return {};
}

}  // namespace

std::optional<DebugBundle> DebugBundle::create() {
  const std::string base = temporary_directory();
  remove_old_folders(base);
  auto folder = fs::TemporaryDirectory::create(base, folder_prefix);
  if (!folder) {
    LOG_ERROR("There is no place for debug information").with("err", folder.error());
    return std::nullopt;
  }
  DebugBundle bundle(*std::move(folder));
  for (const std::string name : installer_logs) {
    const auto copied = fs::copy_nofollow(platform::resolve(data_directory + name),
                                          bundle.folder_.path() + "/" + name);
    if (!copied) LOG_INFO("An installer log is missing").with("name", name);
  }
  return bundle;
}

std::string DebugBundle::archive() const { return folder_.path() + "/" + archive_name; }

Task<std::optional<DebugBundle>> DebugBundle::collect() {
  auto bundle = co_await async::blocking(create);
  if (!bundle) co_return std::nullopt;
  co_await run_collector(bundle->archive());
  bundle->files_ =
      co_await async::blocking([folder = bundle->folder_.path()] { return files_in(folder); });
  co_return std::move(bundle);
}

std::optional<std::string> DebugBundle::unpack_for_viewing() && {
  std::string logs = folder_.path() + "/" + logs_name;
  const auto unpacked = unpack(archive(), logs);
  if (!unpacked) {
    LOG_ERROR("The logs could not be unpacked").with("err", unpacked.error());
    return std::nullopt;
  }
  // Reached only on success; after a failure the folder stays temporary.
  folder_.keep();
  return logs;
}

}  // namespace feedback
