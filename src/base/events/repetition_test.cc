/*
 * Checks when attempts fall silent and when they speak again. The state is read by a task spawned
 * inside the attempt's scope, so the tests also show that the mute is inherited, and a capture
 * holds the summary lines.
 */
#include "events/repetition.h"

#include <gmock/gmock.h>

#include "async/spawn.h"
#include "async/testing.h"
#include "events/capture.h"

namespace events {
namespace {

async::Task<bool> is_muted_inside(const Repetition* attempts) {
  auto scope = attempts->enter();
  co_return (
      co_await async::spawn("step", []() static -> async::Task<bool> { co_return is_muted(); }())
          .wait())
      .value();
}

ASYNC_TEST(Repetition, LeavesOneLineForAnAttemptOnceThreeHaveFailedAlike) {
  Capture log("events::repetition");
  Repetition attempts("Connecting");
  std::vector<bool> muted;
  for (const char* failure : {"a", "a", "a", "a", "a", "b"}) {
    // Asked before the failure is reported, so each entry shows what the earlier failures led to:
    // the third "a" mutes attempts four to six, and "b" lifts that for the seventh.
    muted.push_back(co_await is_muted_inside(&attempts));
    attempts.on_failure(failure);
  }
  EXPECT_EQ(muted, (std::vector{false, false, false, true, true, true}));
  EXPECT_FALSE(co_await is_muted_inside(&attempts));
  EXPECT_FALSE(is_muted());
  EXPECT_THAT(log.lines(),
              testing::ElementsAre(testing::EndsWith("same way again failure=a times=4"),
                                   testing::EndsWith("same way again failure=a times=5")));
}

// As an attempt does with the checks between two attempts. Each would else begin the other anew.
ASYNC_TEST(Repetition, AlsoHoldsForTwoFailuresThatTakeTurns) {
  Repetition attempts("Connecting");
  // The first "b" is new and restarts the count, which runs 1, 1, 2, 3, 4; the mute begins with
  // the fourth failure.
  for (const char* failure : {"a", "b", "a", "b", "a"}) attempts.on_failure(failure);
  EXPECT_TRUE(co_await is_muted_inside(&attempts));
}

}  // namespace
}  // namespace events
