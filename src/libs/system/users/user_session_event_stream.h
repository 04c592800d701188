#pragma once

#include <optional>

#include "async/channel.h"
#include "async/time.h"
#include "users/user_session_event.h"

namespace users {

struct CompleteLogon {
  std::uint32_t session_id = 0;
  RECORD(CompleteLogon);
};

// An event of a session, or the late completion of a logon, which a timer of the stream tells.
struct UserSessionEventOrTimer : std::variant<Logon, CompleteLogon, Logoff, Lock, Unlock> {
  using variant::variant;
  UNION(UserSessionEventOrTimer);
};

// The events of the console's sessions, and the completion of a logon once the owner's delay has
// passed. One task owns and reads it; the events may come from any thread.
class UserSessionEventStream {
 public:
  explicit UserSessionEventStream(async::Receiver<UserSessionEvent> receiver)
      : receiver_(std::move(receiver)) {}

  // Yields CompleteLogon then, once, unless a Logoff comes first. Replaces an earlier delay.
  void complete_logon_at(async::Instant deadline, std::optional<std::uint32_t> session_id);

  // Empty when no event can come any more. Nothing is lost with a task that is dropped.
  async::Task<std::optional<UserSessionEventOrTimer>> next();

 private:
  async::Receiver<UserSessionEvent> receiver_;
  std::optional<std::uint32_t> pending_session_id_;
  std::optional<async::Instant> delay_;
};

}  // namespace users
