/*
 * Checks how LogCache spaces and counts repeats, and which message it drops when full.
 */
#include "events/log_cache.h"

#include "async/testing.h"

namespace events {
namespace {

using namespace std::chrono_literals;

ASYNC_TEST(LogCache, LetsAMessageThroughOncePerInterval) {
  LogCache cache(1h);
  EXPECT_EQ(cache.should_log("a"), 0);
  for (int i = 0; i < 10; ++i) EXPECT_EQ(cache.should_log("a"), std::nullopt);
  EXPECT_EQ(cache.should_log("b"), 0);
  co_await async::sleep(1h);
  // Counts the ten refused calls, not the one let through before them.
  EXPECT_EQ(cache.should_log("a"), 10);
  EXPECT_EQ(cache.should_log("a"), std::nullopt);
}

ASYNC_TEST(LogCache, ForgetsWhatCameLeastRecently) {
  LogCache cache(1h);
  for (int i = 0; i < 1024; ++i) cache.should_log(std::to_string(i));
  // Refused, yet this moves "0" to the front, so "1" is now the oldest and gives way to "new".
  EXPECT_EQ(cache.should_log("0"), std::nullopt);
  cache.should_log("new");
  EXPECT_EQ(cache.should_log("0"), std::nullopt);
  EXPECT_EQ(cache.should_log("1"), 0);
  co_return;
}

}  // namespace
}  // namespace events
