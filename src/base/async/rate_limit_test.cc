/*
 * Checks the burst, the spacing after it, and that a long pause saves three turns at most.
 */
#include "async/rate_limit.h"

#include "async/testing.h"

namespace async {
namespace {

using namespace std::chrono_literals;

ASYNC_TEST(RateLimit, LetsABurstThroughAndThenOneInEachInterval) {
  RateLimit limit(3, 1s);
  const Instant start = now();
  // These come at start - 2s, start - 1s and start; the fourth is still ahead.
  for (int i = 0; i < 3; ++i) EXPECT_LE(limit.take(), start);
  EXPECT_FALSE(limit.take_if_now());
  EXPECT_EQ(limit.take(), start + 1s);
  EXPECT_EQ(limit.take(4), start + 5s);

  co_await sleep(1h);
  for (int i = 0; i < 3; ++i) EXPECT_TRUE(limit.take_if_now());
  EXPECT_FALSE(limit.take_if_now());
}

}  // namespace
}  // namespace async
