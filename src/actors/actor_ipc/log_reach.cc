/*
 * Finds how far back a log reaches by trying its rolled parts from the oldest to the newest, then
 * the log itself. A part that cannot be opened or does not begin with a time is passed over.
 */
#include "actor_ipc/log_reach.h"

#include "fs/status.h"
#include "timing/date_time.h"

namespace actor_ipc {

namespace {

constexpr std::size_t longest_time = 64;

// Reads the time of the file's first line, in milliseconds since 1970.
std::optional<std::int64_t> first_time(const std::string& path) {
  auto file = fs::open_nofollow(path);
  if (!file) return std::nullopt;
  auto beginning = fs::read_most(*file, longest_time);
  if (!beginning) return std::nullopt;
  // Without a space, find() gives npos and the whole beginning is tried as a time.
  auto time = timing::DateTime::from_text(beginning->substr(0, beginning->find(' ')));
  if (!time) return std::nullopt;
  return std::chrono::duration_cast<std::chrono::milliseconds>(time->time().time_since_epoch())
      .count();
}

}  // namespace

std::optional<std::int64_t> oldest_log_time(const std::string& log) {
  for (const char* rolled : {".3", ".2", ".1", ""}) {
    if (auto time = first_time(log + rolled)) return time;
  }
  return std::nullopt;
}

}  // namespace actor_ipc
