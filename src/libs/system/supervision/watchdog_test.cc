/*
 * Tests the watchdog with real threads and short limits, and its abort in child processes. Since a
 * loaded machine may delay any thread, the timing test sets only lower bounds.
 */
#include "supervision/watchdog.h"

#include <gtest/gtest.h>

#include <csignal>
#include <cstdio>
#include <future>

#include "events/capture.h"
#include "platform/pretended_sleep.h"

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
  // If the feeding itself came too late, the callback may have run already, and only the start is
  // a sure reference.
  EXPECT_GE(when.get(), (was_in_time ? fed : start) + 300ms);
}

TEST(Watchdog, DoesNotCountTheSleepOfTheComputer) {
  std::atomic<bool> is_starved = false;
  Watchdog watchdog(200ms, [&] { is_starved = true; });
  platform::PretendedSleep sleep;
  // Longer than the limit, so only the pretended sleep keeps the callback away.
  std::this_thread::sleep_for(300ms);
  EXPECT_FALSE(is_starved);
}

TEST(Watchdog, GoesAtOnceWhenItIsDismissed) {
  // The destructor must cut the 24 hours short, or the test would not end.
  Watchdog watchdog(24h, [] { ADD_FAILURE(); });
}

// Has a watchdog starve, and shows what was logged until `dump` was called.
void hang(const std::function<std::string()>& dump) {
  events::Capture log;
  Watchdog watchdog(1ms, [&] {
    abort_with_dump("It hangs", [&] {
      // Death tests match the child's standard error, so the captured lines have to go there.
      for (const auto& line : log.lines()) std::fprintf(stderr, "%s\n", line.c_str());
      return dump();
    });
  });
  std::this_thread::sleep_for(24h);
}

TEST(WatchdogDeathTest, SaysWhyAndAbortsAlsoWhenTheDumpHangs) {
  auto stuck = [] {
    std::this_thread::sleep_for(24h);
    return "";
  };
  EXPECT_EXIT(hang([] { return "task 1"; }), testing::KilledBySignal(SIGABRT), "ERROR.*It hangs");
  // The dump never returns here, so the second watchdog in abort_with_dump has to abort after its
  // 2 s.
  EXPECT_EXIT(hang(stuck), testing::KilledBySignal(SIGABRT), "ERROR.*It hangs");
}

}  // namespace
}  // namespace supervision
