#include "async/test_sleep.h"
#include "async/testing.h"
#include "async/time.h"
#include "record/describe.h"
#include "record/outcome.h"
#include "settings/end_time.h"
#include "settings/future_system_time.h"

using namespace settings;
using namespace std::chrono_literals;
using record::rewritten;

namespace {

ASYNC_TEST(EndTime, ExpiresAfterItsInstant) {
  auto end = EndTime::after(90s);
  EXPECT_EQ(record::to_json(end), R"({"secs":90,"nanos":0})");
  co_await async::sleep(90s);
  EXPECT_EQ(end.remaining(), 0s);
  EXPECT_FALSE(end.expired());
  co_await async::sleep(1ns);
  EXPECT_TRUE(end.expired());
  EXPECT_EQ(record::to_json(end), R"({"secs":0,"nanos":0})");

  EXPECT_TRUE(EndTime().expired());
  EXPECT_FALSE(EndTime::indefinitely().expired());
}

ASYNC_TEST(EndTime, ComesWhileTheMacSleeps) {
  auto end = EndTime::after(24h);
  async::let_system_sleep(16h);
  co_await async::sleep(2h);
  EXPECT_EQ(end.remaining(), 6h);
  async::let_system_sleep(7h);
  EXPECT_TRUE(end.expired());
}

TEST(EndTime, IsWrittenAsWhatRemains) {
  constexpr std::string_view longest = R"({"secs":18446744073709551615,"nanos":999999999})";
  EXPECT_EQ(record::to_json(EndTime::indefinitely()), longest);
  EXPECT_TRUE(record::from_json<EndTime>(longest)->is_indefinite());
  EXPECT_TRUE(record::from_json<EndTime>(R"({"secs":0,"nanos":0})")->is_none());
  EXPECT_EQ(record::to_debug(EndTime()), "None");
}

ASYNC_TEST(FutureSystemTime, CountsUntilItHasPassed) {
  FutureSystemTime time{async::wall_now() + 60s};
  co_await async::sleep(60s);
  EXPECT_EQ(time.end_time(), time.time);
  co_await async::sleep(1ns);
  EXPECT_FALSE(time.enabled());
  EXPECT_FALSE(FutureSystemTime().enabled());
  EXPECT_TRUE(FutureSystemTime{async::wall_now() + 7 * 24h}.enabled());
  EXPECT_FALSE(FutureSystemTime{async::wall_now() + 365 * 24h}.enabled()) << "the clock was wrong";
}

TEST(FutureSystemTime, MayBeNull) {
  constexpr std::string_view time = R"({"secs_since_epoch":1714571109,"nanos_since_epoch":5})";
  EXPECT_EQ(rewritten<FutureSystemTime>(time), time);
  EXPECT_EQ(rewritten<FutureSystemTime>("null"), "null");
}

}  // namespace
