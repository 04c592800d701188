#include "supervision/watchdog.h"

#include <gtest/gtest.h>

#include <future>

namespace supervision {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

TEST(Watchdog, ActsNoSoonerThanItsLimitAfterTheLastMeal) {
  std::promise<Clock::time_point> starved;
  auto when = starved.get_future();
  auto start = Clock::now();
  Watchdog watchdog(300ms, [&] { starved.set_value(Clock::now()); });
  std::this_thread::sleep_for(50ms);
  auto fed = Clock::now();
  watchdog.feed();
  bool was_in_time = Clock::now() - start < 300ms;  // not on every overloaded machine
  EXPECT_GE(when.get(), (was_in_time ? fed : start) + 300ms);
}

TEST(Watchdog, GoesAtOnceWhenItIsDismissed) {
  Watchdog watchdog(24h, [] { ADD_FAILURE(); });
}

}  // namespace
}  // namespace supervision
