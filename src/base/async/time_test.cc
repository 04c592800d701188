/*
 * Checks sleeps, timeouts and intervals, chiefly by comparing now() before and after a wait. Under
 * the test clock these differences are exact, and hours pass at once when every task waits. One
 * test uses real threads instead, to set and drop many timers at the same time.
 */
#include "async/time.h"

#include "async/blocking.h"
#include "async/continuous_time.h"
#include "async/notify.h"
#include "async/select.h"
#include "async/test_sleep.h"
#include "async/testing.h"

namespace async {
namespace {

using namespace std::chrono_literals;

ASYNC_TEST(TestClock, JumpsToTheNextTimerWhenEveryTaskWaits) {
  auto real_start = std::chrono::steady_clock::now();
  Instant start = now();
  std::vector<int> order;
  auto record = [](std::vector<int>* list, Duration delay, int number) static -> Task<void> {
    co_await sleep(delay);
    list->push_back(number);
  };
  auto late = spawn("late", record(&order, 300s, 3));
  auto early = spawn("early", record(&order, 1s, 1));
  auto middle = spawn("middle", record(&order, 2s, 2));
  // The last of the three to finish, so the list is complete by then, in order of delay and not of
  // spawning.
  co_await late.wait();

  EXPECT_EQ(order, (std::vector{1, 2, 3}));
  EXPECT_EQ(now() - start, 300s);
  EXPECT_LT(std::chrono::steady_clock::now() - real_start, 5s);
}

// Work on other threads is not done until it is done, however far the next timer is.
ASYNC_TEST(TestClock, WaitsForBlockingWork) {
  Instant start = now();
  // If the clock jumped while the function runs, the timeout would win and value_or would give 0.
  auto slow = co_await timeout(1s, blocking([] {
                                 std::this_thread::sleep_for(20ms);
                                 return 1;
                               }));
  EXPECT_EQ(slow.value_or(0), 1);
  EXPECT_EQ(now(), start);
}

ASYNC_TEST(ContinuousSleep, CountsTheTimeInWhichTheSystemSleeps) {
  const Instant start = now();
  // By the first check after the 30 minutes of system sleep, 9h 59min have passed. The next 8
  // hours go beyond the 10, so the sleeper is due although now() has advanced only 9h 29min.
  auto until_evening =
      spawn("sleeper", []() static -> Task<> { co_await sleep_until(continuous_after(10h)); }());
  co_await sleep(9h);
  EXPECT_FALSE(until_evening.ended());
  let_system_sleep(30min);
  co_await sleep(29min);
  EXPECT_FALSE(until_evening.ended());
  let_system_sleep(8h);
  co_await until_evening.wait();
  EXPECT_LE(now() - start, 9h + 29min + 1s);
  EXPECT_FALSE(co_await timeout(24h, sleep_until(ContinuousInstant::max())));
}

ASYNC_TEST(Timeout, EndsTheWaitButNotAReadyFuture) {
  Notify notify;
  Instant start = now();
  EXPECT_FALSE(co_await timeout(5s, notify.notified()));
  EXPECT_EQ(now() - start, 5s);
  notify.notify_one();
  // The notification came before the wait and was kept. The future is polled before the deadline,
  // so it counts even with no time left.
  EXPECT_TRUE(co_await timeout(0s, notify.notified()));
  // The longest duration means no deadline.
  EXPECT_TRUE(co_await timeout(Duration::max(), sleep(1h)));
}

// The ticks after a wait of 3.5 periods, for each way of treating missed ticks.
ASYNC_TEST(Interval, TreatsMissedTicks) {
  struct Case {
    MissedTicks missed;
    std::vector<Duration> ticks;  // seen after the long wait, from its start
  };
  // The first tick comes at 0s and the next was due at 10s. At 35s, burst delivers those of 10s,
  // 20s and 30s together; delay counts on from 35s; skip returns to the multiples of 10s.
  const Case cases[] = {{MissedTicks::burst, {35s, 35s, 35s, 40s}},
                        {MissedTicks::delay, {35s, 45s, 55s, 65s}},
                        {MissedTicks::skip, {35s, 40s, 50s, 60s}}};
  for (const auto& [missed, expected] : cases) {
    Instant start = now();
    Interval interval(10s, missed);
    co_await interval.tick();
    EXPECT_EQ(now(), start);
    co_await sleep(35s);
    std::vector<Duration> ticks;
    for (std::size_t i = 0; i < expected.size(); ++i) {
      co_await interval.tick();
      ticks.push_back(now() - start);
    }
    EXPECT_EQ(ticks, expected);
  }
}

// A tick that loses a race is not lost.
ASYNC_TEST(Interval, KeepsItsRhythmWhenAWaitIsDropped) {
  Instant start = now();
  Interval interval(start + 10s, 10s);
  // The interval moves on only when a tick is taken, so seven dropped waits leave the one at 10s
  // in place.
  for (int i = 0; i < 7; ++i) EXPECT_FALSE(co_await timeout(1s, interval.tick()));
  EXPECT_EQ(co_await interval.tick(), start + 10s);
}

ASYNC_TEST(Interval, MayBeAbsentAndMayBeMoved) {
  Instant start = now();
  std::optional<Interval> interval;
  // Without an interval only the hour's sleep can complete, which yields never.
  auto next = [&] {
    return select(on(tick(interval), [](Instant due) { return due; }),
                  on(sleep(1h), [](auto...) { return never; }));
  };
  EXPECT_EQ(co_await next(), never);

  start = now();
  interval.emplace(start + 10s, 10s);
  // Moves the whole rhythm: the tick after 3s is due at 13s, not at the 20s of the original one.
  interval->reset_at(start + 3s);
  EXPECT_EQ(co_await next(), start + 3s);
  EXPECT_EQ(co_await next(), start + 13s);
}

ASYNC_TEST(Interval, MayBeTooLongToEnd) {
  // The first tick is due at once; adding the period to it ends at never, so there is no second.
  Interval once(Duration::max());
  co_await once.tick();
  EXPECT_FALSE(co_await timeout(1h, once.tick()));
}

ASYNC_TEST_ON_THREADS(Timers, FireInOrderWhileOthersAreDropped) {
  auto sleeper = [](int seed) static -> Task<int> {
    int late = 0;
    for (int i = 0; i < 200; ++i) {
      // Spreads the waits over 0 to 499 microseconds: seed 1 in round 2 gives 37 + 202 = 239. The
      // timeout before each sleep drops an hour-long timer, so entries also leave the heap before
      // they are due.
      auto wanted = std::chrono::microseconds((seed * 37 + i * 101) % 500);
      (void)co_await timeout(wanted / 2, sleep(1h));
      Instant start = now();
      co_await sleep(wanted);
      // Counts the sleeps that ended before their time; a timer misplaced in the heap could merely
      // come late, which is not counted.
      late += now() - start < wanted;
    }
    co_return late;
  };
  std::vector<TaskHandle<int>> tasks;
  for (int i = 0; i < 100; ++i) tasks.push_back(spawn("sleeper", sleeper(i)));
  for (auto& task : tasks) EXPECT_EQ(co_await task.wait(), 0);
}

TEST(WallTime, CanBeSetWithTheTestClock) {
  Runtime runtime({.test_clock = true});
  runtime.set_wall_time(timing::WallTime(1h));
  auto body = []() static -> Task<timing::WallTime> {
    co_await sleep(60s);
    co_return wall_now();
  };
  // Only the jump over the 60s moves the wall time, so it can be compared exactly.
  EXPECT_EQ(runtime.block_on(body()), timing::WallTime(1h + 60s));
}

}  // namespace
}  // namespace async
