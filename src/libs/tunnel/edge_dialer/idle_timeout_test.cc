/*
 * Plays connections of chosen ages against the process-wide stores and checks which timeout the
 * next one gets. The stores outlive a test, so the tests call forget_idle_timeouts() or switch the
 * strategy where they need a known start.
 */
#include "edge_dialer/idle_timeout.h"

#include "async/testing.h"

namespace edge_dialer {
namespace {

using namespace std::chrono_literals;
using enum IdleProtocol;

// The timeout that a connection of this age has had.
async::Task<async::Duration> connect_for(async::Duration age,
                                         IdleTimeout configured = IdleTimeout::initial(Masque)) {
  UnarmedTimeout taken = get_timeout_unarmed(Masque, configured);
  // The moved-from guard has to stay silent; the other reports when the coroutine ends, after the
  // sleep.
  ArmedTimeoutGuard first(taken), moved(std::move(first));
  co_await async::sleep(age);
  co_return taken.timeout.effective();
}

ASYNC_TEST(IdleTimeout, GrowsWhileConnectionsDieYoung) {
  // The fourth value would be 16.875 s * 3.375, about 57 s, but for the upper bound.
  for (async::Duration expected : {5000ms, 7500ms, 16875ms, 50000ms, 50000ms})
    EXPECT_EQ(co_await connect_for(9s), expected);
  // Still sees the raised 50 s, since only its end, at exactly twice that, resets the store.
  EXPECT_EQ(co_await connect_for(100s), 50s);
  EXPECT_EQ(co_await connect_for(9s), 5s) << "twice the timeout is a healthy age";
  EXPECT_EQ(co_await connect_for(9s), 7500ms);
  {
    // Taken at 16.875 s and dropped at once, this would raise the store to 50 s if its network
    // still counted.
    ArmedTimeoutGuard from_before(get_timeout_unarmed(Masque, IdleTimeout::initial(Masque)));
    forget_idle_timeouts();
  }
  EXPECT_EQ(co_await connect_for(9s), 5s) << "another network starts anew";
}

ASYNC_TEST(IdleTimeout, KeepsWhatItHasLearntWhenTheMinimumChanges) {
  const IdleTimeout normal = IdleTimeout::initial(Masque), high = normal.with_duration(15s);
  forget_idle_timeouts();
  // Under the high minimum 15 s grows to 22.5 s, which the lower minimum does not take back. The
  // next raise, 22.5 s * 2.25, hits the bound of 50 s.
  for (const auto& [configured, expected] : {std::pair<IdleTimeout, async::Duration>(high, 15s),
                                             {normal, 22500ms},
                                             {high, 50s},
                                             {normal, 50s}})
    EXPECT_EQ(co_await connect_for(9s, configured), expected);
  EXPECT_EQ(co_await connect_for(100s, high), 50s);
  EXPECT_EQ(co_await connect_for(100s, high), 15s);
  // The healthy connection before has reset the count, so the timeout now follows the minimum
  // down.
  EXPECT_EQ(co_await connect_for(9s, normal), 5s);
  forget_idle_timeouts();
}

ASYNC_TEST(IdleTimeout, StaysWhenItIsFixed) {
  IdleTimeout fixed = IdleTimeout::initial(Masque).with_duration(3s);
  fixed.strategy = IdleTimeoutUpdateStrategy::Fixed;
  // Leaves a timeout learnt under the dynamic strategy, which the change to the fixed one must
  // discard.
  co_await connect_for(1s);
  for (int round = 0; round < 2; ++round) EXPECT_EQ(co_await connect_for(1s, fixed), 3s);
}

ASYNC_TEST(IdleTimeout, OfHttp2IsForgottenOnRequest) {
  auto take = [] { return get_timeout_unarmed(H2, IdleTimeout::initial(H2)); };
  take();
  EXPECT_EQ(take().timeout.effective(), 3s) << "an attempt that came to nothing teaches nothing";
  {
    // Dropped at an age near zero, which counts as an early failure: 3 s * 1.5 = 4.5 s.
    ArmedTimeoutGuard guard(take());
  }
  EXPECT_EQ(take().timeout.effective(), 4500ms);
  forget_idle_timeouts();
  EXPECT_EQ(take().timeout, IdleTimeout::initial(H2));
  co_return;
}

}  // namespace
}  // namespace edge_dialer
