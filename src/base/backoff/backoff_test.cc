#include "backoff/backoff.h"

#include <gtest/gtest.h>

namespace backoff {
namespace {

using namespace std::chrono_literals;

// The first delays, in milliseconds.
std::vector<std::int64_t> first(const BackoffPolicy& policy, std::size_t count = 8) {
  Delays delays = policy.build();
  std::vector<std::int64_t> first;
  while (first.size() < count) {
    auto delay = delays.next();
    if (!delay) break;
    first.push_back(delay->count() / 1'000'000);
  }
  return first;
}

Exponential exponential(Duration max_delay, std::optional<Duration> total_delay) {
  return {.min_delay = 2s, .factor = 1.5, .max_delay = max_delay, .total_delay = total_delay};
}

TEST(Backoff, GrowsUntilItsLimits) {
  using Delays = std::vector<std::int64_t>;
  EXPECT_EQ(first(exponential(5s, {}), 5), (Delays{2000, 3000, 4500, 5000, 5000}));
  EXPECT_EQ(first(exponential(60s, 30s)), (Delays{2000, 3000, 4500, 6750, 10125}));
  EXPECT_EQ(first(exponential(1s, {}), 3), (Delays{2000, 1000, 1000}));
  EXPECT_EQ(first(exponential(60s, 5s)), (Delays{2000, 3000}));
  EXPECT_EQ(first(Exponential{.factor = 1e300, .max_delay = Duration::max()}, 3).back(),
            Duration::max().count() / 1'000'000);
  EXPECT_EQ(first(Constant{.delay = 2s, .max_times = 1}), Delays{2000});
  EXPECT_EQ(first(Constant{.max_times = 0}), Delays{});
}

TEST(Backoff, JitterAddsAPartOfTheDelay) {
  Constant constant{.delay = 1s, .jitter = true};
  std::vector<std::int64_t> delays = first(constant, 100);
  auto [least, most] = std::ranges::minmax(delays);
  EXPECT_GE(least, 1000);
  EXPECT_LT(most, 2000);
  EXPECT_GT(most - least, 500);
  EXPECT_NE(delays, first(constant, 100));
  constant.seed = 1;
  EXPECT_EQ(first(constant), first(constant));
}

}  // namespace
}  // namespace backoff
