/*
 * Raises two signals while two overlapping Signals listen, and checks that each is told of its own
 * and that the former disposition returns with the last of them.
 */
#include "async/signals.h"

#include <pthread.h>

#include "async/blocking.h"
#include "async/join.h"
#include "async/testing.h"

namespace async {
namespace {

ASYNC_TEST(Signals, TellEveryoneWhoWantsThemWhicheverThreadTheyReach) {
  {
    Signals both{SIGUSR1, SIGUSR2};
    EXPECT_FALSE(co_await poll_once(both.next()));
    Signals one{SIGUSR1};
    co_await blocking([] { ::pthread_kill(::pthread_self(), SIGUSR1); });
    ::raise(SIGUSR2);
    auto [first, other] = co_await join(both.next(), one.next());
    // The sum holds in whichever order the two signals are taken.
    EXPECT_EQ(first + co_await both.next(), SIGUSR1 + SIGUSR2);
    EXPECT_EQ(other, SIGUSR1);
    EXPECT_FALSE(co_await poll_once(one.next()));
  }
  struct sigaction now;
  ::sigaction(SIGUSR1, nullptr, &now);
  EXPECT_EQ(now.sa_handler, SIG_DFL);

  // Gets a mailbox that was used before and must find it empty.
  Signals again{SIGUSR2};
  EXPECT_FALSE(co_await poll_once(again.next()));
}

}  // namespace
}  // namespace async
