/*
 * Feeds events into a channel and checks in which order the stream yields them together with the
 * timer's completion. The cases are a normal delay, a logoff that cancels it, and a channel that
 * closes while it runs.
 */
#include "users/user_session_event_stream.h"

#include "async/join.h"
#include "async/testing.h"

namespace users {
namespace {

using namespace std::chrono_literals;

struct Fixture {
  async::UnboundedChannel<UserSessionEvent> channel = async::unbounded_channel<UserSessionEvent>();
  // Optional, so that a test can destroy the sender and thereby close the channel.
  std::optional<async::UnboundedSender<UserSessionEvent>> sessions = std::move(channel.sender);
  UserSessionEventStream stream{std::move(channel.receiver)};

  // Returns the next event if it comes within a minute.
  async::Task<std::string> next() {
    // The minute is longer than the delays of 5 seconds used here, so "nothing yet" means that no
    // timer was pending.
    auto event = co_await async::timeout(1min, stream.next());
    if (!event) co_return "nothing yet";
    co_return *event ? to_debug(**event) : "end";
  }
};

TEST(UserSessionEvent, HasATextForPeople) {
  EXPECT_EQ(UserSessionEvent(Logon{501}).to_text(), "Logon for session ID: 501");
  EXPECT_EQ(UserSessionEvent(Unlock()).to_text(), "Unlock");
}

ASYNC_TEST(UserSessionEventStream, CompletesALogonOnceAfterTheDelay) {
  Fixture f;
  f.sessions->send(Logon{7});
  EXPECT_EQ(co_await f.next(), "Logon { session_id: 7 }");
  f.stream.complete_logon_at(async::after(5s), 7);
  f.sessions->send(Lock());
  f.sessions->send(Unlock());
  EXPECT_EQ(co_await f.next(), "Lock");
  EXPECT_EQ(co_await f.next(), "Unlock");
  // Lock and Unlock did not cancel the timer; it fires after them with the session it was given.
  EXPECT_EQ(co_await f.next(), "CompleteLogon { session_id: 7 }");
  EXPECT_EQ(co_await f.next(), "nothing yet");

  // The deadline may already be due, and a missing session ID is told as 0.
  f.stream.complete_logon_at(async::now(), std::nullopt);
  EXPECT_EQ(co_await f.next(), "CompleteLogon { session_id: 0 }");
}

ASYNC_TEST(UserSessionEventStream, DoesNotCompleteALogonAfterALogoff) {
  Fixture f;
  f.stream.complete_logon_at(async::now(), 7);  // due, but the event goes first
  f.sessions->send(Logoff());
  EXPECT_EQ(co_await f.next(), "Logoff");
  // The Logoff removed the delay, although its deadline had already passed.
  EXPECT_EQ(co_await f.next(), "nothing yet");
}

ASYNC_TEST(UserSessionEventStream, EndsWhenTheDelayHasPassedToo) {
  Fixture f;
  f.stream.complete_logon_at(async::after(5s), 7);
  f.sessions->send(Lock());
  // Closes the channel with Lock still in it. That event comes first, then the pending completion,
  // and only then the end.
  f.sessions.reset();
  EXPECT_EQ(co_await f.next(), "Lock");
  EXPECT_EQ(co_await f.next(), "CompleteLogon { session_id: 7 }");
  EXPECT_EQ(co_await f.next(), "end");
}

}  // namespace
}  // namespace users
