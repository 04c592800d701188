/*
 * Reads the logs and crash reports in users' homes, with one task for each user, so that a home
 * that does not answer holds up no other. The reading is done on a thread for blocking work, which
 * cannot be interrupted and may go on after its collection has been given up. Turn therefore
 * remembers which users are being read, and a later collection that finds a user there returns a
 * note at once.
 */
#include "privileged_collection/homes.h"

#include <filesystem>
#include <mutex>

#include "async/blocking.h"
#include "diagnostic_provider/files.h"
#include "privileged_collection/crash_reports.h"

namespace privileged_collection {

namespace {

using diagnostic_provider::content_of;
using diagnostic_provider::FileToRead;
using diagnostic_provider::ReadPath;

constexpr std::uint64_t largest_log = 10 << 20;

// Keeps other threads from reading a user's files while one does.
class Turn {
 public:
  explicit Turn(users::UserId user) : user_(user) {
    std::lock_guard lock(mutex);
    // insert() tells whether the user was new, so of two threads only the first gets the turn.
    is_given_ = busy.insert(user).second;
  }
  Turn(const Turn&) = delete;
  ~Turn() {
    std::lock_guard lock(mutex);
    // A Turn that was refused must not remove the entry, which belongs to the thread still
    // reading.
    if (is_given_) busy.erase(user_);
  }
  explicit operator bool() const { return is_given_; }

 private:
  static inline std::mutex mutex;
  static inline std::set<users::UserId> busy;
  users::UserId user_;
  bool is_given_ = false;
};

// All in memory, so that writing the archive does not wait for the home.
Directory files_of(const users::User& user) {
  Directory entries;
  // Held until the return, and so over the logs, the search for reports and the reading of their
  // content.
  const Turn turn(user.uid);
  if (!turn) {
    entries["home-" + user.sanitized_name + ".txt"] =
        "An earlier collection still waits for this home.\n";
    return entries;
  }
  constexpr std::pair<const char*, const char*> logs[] = {
      {"gui-log-", "application.log"}, {"gui-launcher-", "launcher.log"}, {"ipc-", "ipc.log"}};
  for (auto [entry, name] : logs) {
    ReadPath path = ReadPath::user_log(user, name);
    std::error_code missing;
    // A log that does not exist gets no entry. The check does not follow a link.
    if (exists(std::filesystem::symlink_status(path.path, missing)))
      entries[entry + user.sanitized_name + ".log"] =
          content_of({std::move(path), {}, largest_log});
  }
  Directory reports = crash_reports_of(user);
  // Replaces each path by its content while the turn is still held. crash_reports_of() puts only
  // FileToRead into its directory, which std::get relies on.
  for (auto& [name, report] : reports) report = content_of(std::get<FileToRead>(report));
  if (!reports.empty()) entries["crash-reports/" + user.sanitized_name] = std::move(reports);
  return entries;
}

async::Task<Directory> read_home(users::User user) {
  // The lambda owns the user, since the thread may outlive the coroutine.
  co_return co_await async::blocking([user = std::move(user)] { return files_of(user); });
}

}  // namespace

void start_homes(Collections& collections, const std::vector<users::User>& users) {
  for (const users::User& user : users)
    collections.start_several("the files of " + user.name, read_home(user));
}

}  // namespace privileged_collection
