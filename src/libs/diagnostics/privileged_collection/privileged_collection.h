// What only root can read of this computer, in an archive for whoever asks for it.

#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "async/task.h"
#include "async/time.h"
#include "error/error.h"
#include "users/users.h"

namespace privileged_collection {

// Whose logs and crash reports it holds. All else is the computer's.
struct Scope {
  static Scope all_users() { return {}; }
  static Scope of(users::UserId user) { return {.user = user}; }

  std::optional<users::UserId> user = {};
  // The room for all captures together, which have to be compressed before the collection's time is
  // over. A capture that does not fit is only named.
  std::uint64_t largest_captures = 50 << 20;
};

struct Requester {
  std::uint32_t process = 0;  // 0: unknown
  users::UserId user;
};

// A collector that the daemon itself runs as "nobody" asks on behalf of whoever wanted it, for as
// long as this lives. Any other process gets what its user may have, and root all. That includes a
// program of another user which gets the id of a collector that has just ended.
class OnBehalf {
 public:
  OnBehalf(Requester collector, Scope scope);
  OnBehalf(const OnBehalf&) = delete;
  ~OnBehalf();

 private:
  std::uint32_t process_;
};

// The user for whom a process asks: its own, unless it asks on behalf of another. Root if it may
// see what all users have.
users::UserId user_behind(const Requester& requester);

// The client gives up after 31 seconds.
inline constexpr async::Duration longest_collection = std::chrono::seconds(28);

// Writes the archive to paths::privileged_archive_path() of the process, where only its user can
// read it. It must be removed when the process no longer needs it. One collection runs at a time;
// a user who has not got the last answer yet is refused. What is not there in time is named in the
// entry "not-collected.txt".
async::Task<error::Result<std::string>> handle_daemon_info_collection(
    Requester requester, async::Duration limit = longest_collection);

}  // namespace privileged_collection
