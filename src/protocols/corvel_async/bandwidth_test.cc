/*
 * Feeds the estimator rounds of one second on a made-up clock and checks its start, its cap and
 * its expiry.
 */
#include "corvel_async/bandwidth.h"

#include <gtest/gtest.h>

namespace corvel_async {
namespace {

using namespace std::chrono_literals;

// Rounds of a second.
struct Rounds {
  std::uint64_t run(int count, std::uint64_t bytes, std::uint64_t lost = 0) {
    for (int i = 0; i < count; ++i) estimator.new_round(now += 1s, bytes, lost, bytes - lost);
    return estimator.best().bandwidth;
  }

  MaxUtilizedBandwidthEstimator estimator;
  corvel::Instant now;
};

TEST(Bandwidth, IsKnownFromTheFifthRoundAndNeverMoreThanWasSent) {
  Rounds rounds;
  EXPECT_EQ(rounds.run(4, 1000, 100), 0u);
  EXPECT_EQ(rounds.run(1, 1000, 100), 8000u);
  // The fifth sample only ties the fourth's 8000 bit/s, so the loss stays that of four rounds.
  EXPECT_FLOAT_EQ(rounds.estimator.best().loss, 400.0f / 3000);
}

TEST(Bandwidth, APeakCountsForTwoMinutes) {
  Rounds rounds;
  EXPECT_EQ(rounds.run(11, 9000), 80'000u);  // ten rounds have nine seconds between their starts
  EXPECT_EQ(rounds.run(60, 4500), 80'000u);
  EXPECT_EQ(rounds.run(55, 900), 80'000u);
  // The peak of round 11 expires at round 132, and the runner-up taken at round 42 follows: 45,000
  // bytes in nine seconds.
  EXPECT_EQ(rounds.run(10, 900), 40'000u);
  EXPECT_EQ(rounds.run(120, 900), 8000u);
}

}  // namespace
}  // namespace corvel_async
