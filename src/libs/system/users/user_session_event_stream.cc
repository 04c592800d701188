/*
 * Merges the console's events with a single timer for a logon's completion. Each call waits for
 * whichever comes first; the deadline is kept between calls, so other events do not postpone it.
 */
#include "users/user_session_event_stream.h"

#include "record/describe.h"

namespace users {

DESCRIBE_RECORD(CompleteLogon) { record.field("session_id", session_id); }

DESCRIBE_UNION(UserSessionEventOrTimer) {
  choice.variant<Logon>("Logon");
  choice.variant<CompleteLogon>("CompleteLogon");
  choice.variant<Logoff>("Logoff");
  choice.variant<Lock>("Lock");
  choice.variant<Unlock>("Unlock");
}

void UserSessionEventStream::complete_logon_at(async::Instant deadline,
                                               std::optional<std::uint32_t> session_id) {
  delay_ = deadline;
  pending_session_id_ = session_id;
}

async::Task<std::optional<UserSessionEventOrTimer>> UserSessionEventStream::next() {
  // An event that is there when the delay passes goes first.
  auto received = co_await async::timeout_at(delay_.value_or(async::never), receiver_.receive());
  if (received && *received) {
    if (std::holds_alternative<Logoff>(**received)) delay_.reset();
    co_return std::visit([](auto event) { return UserSessionEventOrTimer(event); }, **received);
  }
  // Without a delay there was no time limit, so getting here means that the channel has closed.
  if (!delay_) co_return std::nullopt;
  // Returns at once after a time-out. It really waits only when the channel closed before the
  // deadline.
  co_await async::sleep_until(*delay_);
  // Cleared after the wait, so a task dropped while it sleeps leaves the timer set for the next
  // call.
  delay_.reset();
  co_return CompleteLogon{pending_session_id_.value_or(0)};
}

}  // namespace users
