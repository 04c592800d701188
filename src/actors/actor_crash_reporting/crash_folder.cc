/*
 * Keeps the folder of crash reports within limits and reads the events in it, though other users
 * can write there too. tidy_crash_folder removes what is too old, too many or no plausible event,
 * and returns the remaining names, oldest first, for read_crash_file and remove_crash_file. Since
 * a file may change between the listing and the reading, read_crash_file checks it again.
 */
#include "actor_crash_reporting/crash_folder.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <set>

#include "error/try.h"
#include "events/log.h"
#include "fs/directory.h"
#include "fs/file.h"
#include "fs/remove.h"
#include "paths/paths.h"

namespace actor_crash_reporting {
namespace {

using panic_logger::SentryEventDiskFormat;
using namespace std::chrono_literals;

constexpr std::size_t largest_file = 1 << 20;
// Counted separately, so that files of other users cannot push out the daemon's own.
constexpr std::size_t most_own_files = 100, most_files_of_others = 10;
constexpr std::chrono::days longest_life{30};
constexpr auto longest_write = 1h;

// The order of the members matters: files sort by time and then by name, so a set begins with the
// oldest and keeps two files of the same second apart.
struct Age {
  std::time_t changed;
  std::string name;
  auto operator<=>(const Age&) const = default;
};

std::string path_of(const std::string& name) { return paths::crash_reports_path() + "/" + name; }

bool is_own(const struct stat& file) { return file.st_uid == ::geteuid(); }

// A second name of a file may be one that a user has given to a file of root's.
bool may_be_crash_event(const struct stat& file) {
  return S_ISREG(file.st_mode) && file.st_nlink == 1 &&
         file.st_size <= static_cast<off_t>(largest_file);
}

}  // namespace

fs::Result<> create_crash_folder() {
  return fs::allow_user_write_access(TRY(fs::create_dir_all_safe(paths::crash_reports_path())));
}

// In one pass, and with bounded memory, however many files somebody has put there.
fs::Result<std::vector<std::string>> tidy_crash_folder(timing::WallTime now) {
  const std::time_t today = std::chrono::system_clock::to_time_t(
      std::chrono::floor<std::chrono::system_clock::duration>(now));
  std::set<Age> own, others;
  std::error_code failure;
  std::filesystem::directory_iterator entry(paths::crash_reports_path(), failure);
  for (; !failure && entry != std::filesystem::directory_iterator(); entry.increment(failure)) {
    const std::string name = entry->path().filename();
    struct stat file = {};
    // lstat judges a symbolic link itself and not its target, so may_be_crash_event turns it down.
    // A file that has vanished meanwhile is skipped, and directories are left alone.
    if (::lstat(entry->path().c_str(), &file) != 0 || S_ISDIR(file.st_mode)) continue;
    const std::chrono::seconds age(today - file.st_mtime);
    const bool is_being_written = name.starts_with(".tmp");
    // A plausible ".tmp" file of 59 minutes is left to its writer and not listed; one of 61
    // minutes is removed as abandoned.
    if (is_being_written && age < longest_write && may_be_crash_event(file)) continue;
    if (is_being_written || !may_be_crash_event(file) || age > longest_life) {
      remove_crash_file(name);
      continue;
    }
    auto [files, most] =
        is_own(file) ? std::pair(&own, most_own_files) : std::pair(&others, most_files_of_others);
    files->insert({file.st_mtime, name});
    // The 101st own file drives out the oldest, which may be the one just inserted, so a set never
    // holds more than one above its limit.
    if (files->size() > most) remove_crash_file(files->extract(files->begin()).value().name);
  }
  // Covers both opening the folder and moving to the next entry; files removed until then stay
  // removed.
  if (failure) return std::unexpected(failure);

  // Merging sorts both kinds by age together, and gives at most 110 names.
  own.merge(others);
  std::vector<std::string> names;
  for (const Age& file : own) names.push_back(file.name);
  return names;
}

fs::Result<std::optional<SentryEventDiskFormat>> read_crash_file(const std::string& name) {
  auto opened = TRY(fs::open_nofollow(path_of(name)));
  struct stat file = {};
  // Asks the opened descriptor and not the path, so the checks apply to the very file that is
  // read.
  if (::fstat(opened.descriptor(), &file) != 0) return platform::last_error();
  if (!may_be_crash_event(file)) return std::nullopt;
  auto bytes = TRY(opened.read_to_end(largest_file));
  auto event = record::from_json<SentryEventDiskFormat>(std::string(bytes.begin(), bytes.end()));
  // Another user's file counts only if it names the GUI as its source. Content that fails here
  // gives nullopt, whereas a file that cannot be opened or read gives an error.
  const bool is_credible = event && event->event.as_object() &&
                           (is_own(file) || event->source == panic_logger::EventSource::Gui);
  if (!is_credible) return std::nullopt;
  return *std::move(event);
}

void remove_crash_file(const std::string& name) {
  if (auto removed = fs::remove_file_nofollow(path_of(name)); !removed) {
    LOG_WARN("Failed to remove crash report").with("name", name).with("error", removed.error());
  }
}

}  // namespace actor_crash_reporting
