/*
 * Races timers, channels, tasks and notifications in selects, joins and single polls, and checks
 * which arm wins, what its handler gives back and what becomes of the losers. The early tests fix
 * the moment at which each arm is ready, so that one outcome is right. The last one has no such
 * plan: writers fill bounded channels while counters drop and renew their receives all the time,
 * and only the totals and the order of the numbers are judged.
 */
#include "async/select.h"

#include <array>

#include "async/channel.h"
#include "async/join.h"
#include "async/notify.h"
#include "async/testing.h"

namespace async {
namespace {

using namespace std::chrono_literals;

ASYNC_TEST(Select, TakesTheFirstArmThatIsReadyInTheirOrder) {
  auto [urgent, urgent_receiver] = unbounded_channel<int>();
  auto [normal, normal_receiver] = unbounded_channel<int>();
  std::string order;
  // Both channels hold three messages before the first select, so for three rounds both arms are
  // ready and order alone decides. The losing receive takes nothing, which leaves all three of the
  // normal ones for the last three rounds.
  for (int i = 0; i < 3; ++i) normal.send(i), urgent.send(i);
  for (int i = 0; i < 6; ++i) {
    co_await select(on(urgent_receiver.receive(), [&](auto) { order += 'u'; }),
                    on(normal_receiver.receive(), [&](auto) { order += 'n'; }));
  }
  EXPECT_EQ(order, "uuunnn");
}

ASYNC_TEST(Select, FairOrderLetsEveryArmWin) {
  std::array<int, 3> wins = {};
  for (int i = 0; i < 3000; ++i) {
    co_await select_fair(on(sleep(0s), [&] { ++wins[0]; }), on(sleep(0s), [&] { ++wins[1]; }),
                         on(sleep(0s), [&] { ++wins[2]; }));
  }
  // A uniform start gives each arm about 1000 of the 3000 wins, with a standard deviation near 26,
  // so chance alone does not bring one down to 700.
  for (int count : wins) EXPECT_GT(count, 700);
}

Task<int> later(Duration delay, int value) {
  co_await sleep(delay);
  co_return value;
}

ASYNC_TEST(Select, AwaitsHandlersAndPassesTheirResultsAndFailures) {
  auto twice = [](int value) { return later(1s, 2 * value); };
  // The first arm wins after 1s with 5, and its handler returns a task that select awaits for
  // another second: 10. The second arm would be ready by then, but was dropped when the first one
  // won, so 12 cannot come out.
  EXPECT_EQ(co_await select(on(later(1s, 5), twice), on(later(2s, 6), twice)), 10);

  auto fails = [](int) -> int { throw std::runtime_error("handler"); };
  // poll() is noexcept, so the exception is kept in the select and thrown again by take(), which
  // brings it out of the co_await.
  EXPECT_THROW(co_await select(on(later(1s, 5), fails)), std::runtime_error);
}

// The loser is gone before the handler runs, so a handler may use what the loser had borrowed.
ASYNC_TEST(Select, DropsTheLosersFirst) {
  struct Flag {
    bool* gone;
    ~Flag() { *gone = true; }
  };
  bool gone = false;
  auto loser = [](bool* flag) static -> Task<void> {
    // Lives in the coroutine's frame, so it is destroyed with the suspended task. The loser stands
    // first in the select and is therefore polled up to its sleep before the timer can win.
    Flag mark{flag};
    co_await sleep(1h);
  };
  co_await select(on(loser(&gone), [] { ADD_FAILURE(); }),
                  on(sleep(1s), [&] { EXPECT_TRUE(gone); }));
}

ASYNC_TEST(Select, LeavesOutAbsentArmsAndGoesOnWithBorrowedOnes) {
  // Given to on() as an lvalue, the task is only borrowed: dropping a losing arm does not destroy
  // it, and the next round goes on where it was.
  PinnedTask<int> slow(later(10s, 1));
  int ticks = 0;
  bool done = false;
  while (!done) {
    co_await select(on(std::optional<Sleep>(), [] { ADD_FAILURE(); }),
                    on(slow, [&](int) { done = true; }), on(sleep(3s), [&] { ++ticks; }));
  }
  // The timer wins at 3s, 6s and 9s, then the task at 10s. Were the task started anew in each
  // round, the timer would win every time and the loop would not end.
  EXPECT_EQ(ticks, 3);
}

// The task that is kept had been polled inside one that has gone, by a spawned task that has gone.
ASYNC_TEST(PinnedTask, OutlivesWhatPolledIt) {
  Notify notify;
  PinnedTask<void> kept([](Notify* signal) static -> Task<> {
    co_await join(signal->notified(), sleep(1h));
  }(&notify));
  auto poll = [](PinnedTask<void>* borrowed) static -> Task<> { co_await *borrowed; };
  auto poll_inside = [](Task<> inner) static -> Task<> {
    // After 1s the inner task is dropped in the middle of its wait, while the borrowed one lives
    // on in the test with its waits still pending.
    std::ignore = co_await timeout(1s, std::move(inner));
    co_await sleep(1h);
  };
  auto task = spawn("polls", poll_inside(poll(&kept)));
  co_await sleep(2s);
  task = {};
  // This wake, and that of the 1h timer during the sleep below, reach waits that were begun by a
  // task that no longer exists. Nothing is expected but that they do no harm.
  notify.notify_one();
  co_await sleep(2h);
}

// More of them than one run of a task may see.
ASYNC_TEST(PollOnce, FindsEveryTaskThatIsReady) {
  auto ready = []() static -> Task<int> {
    co_await sleep(0s);
    co_return 1;
  };
  int found = 0;
  for (int i = 0; i < 1000; ++i) found += (co_await poll_once(ready())).value_or(0);
  EXPECT_EQ(found, 1000);

  int lost = 0;
  for (int i = 0; i < 1000; ++i) {
    // Both arms are ready at once, so the first has to win by its place. A win of the timer would
    // mean that a ready task was taken for one that must wait.
    co_await select(on(ready(), [](int) {}), on(sleep(0s), [&] { ++lost; }));
    if (!co_await timeout(0s, ready())) ++lost;
  }
  EXPECT_EQ(lost, 0);
}

ASYNC_TEST(Join, RunsEverythingAtTheSameTime) {
  Instant start = now();
  auto [one, two, nothing] = co_await join(later(3s, 1), later(5s, 2), sleep(4s));
  EXPECT_EQ(one + two, 3);
  // The longest of the three waits, where one after the other would take 12s.
  EXPECT_EQ(now() - start, 5s);

  std::vector<Task<int>> many;
  for (int i = 0; i < 5; ++i) many.push_back(later(i * 1s, i));
  EXPECT_EQ(co_await join_all(std::move(many)), (std::vector{0, 1, 2, 3, 4}));

  EXPECT_EQ(co_await poll_once(later(1s, 1)), std::nullopt);
  EXPECT_EQ(co_await poll_once(later(0s, 1)), 1);
}

// Sixteen loops race two channels against each other and against timers, on eight threads. Every
// arm loses often; no message may go missing, come twice or overtake another.
struct Tally {
  long received = 0;
  bool in_order = true;
};

Task<Tally> count_both(Receiver<int> left, Receiver<int> right) {
  Tally tally;
  std::array<int, 2> next = {};
  int open = 2;
  auto take = [&](int side, std::optional<int> number) {
    if (!number) {
      --open;
      return;
    }
    // A number that is lost, repeated or out of turn breaks the equality: after 0 and 1, a second
    // 1 is compared with 2.
    tally.in_order &= *number == next[side]++;
    ++tally.received;
  };
  while (open > 0) {
    co_await select_fair(on(left.receive(), [&](auto number) { take(0, number); }),
                         on(right.receive(), [&](auto number) { take(1, number); }),
                         on(sleep(1us), [] {}));
    if (open == 1) {
      // One side has ended and would win for ever.
      while (auto number = co_await left.receive()) take(0, number);
      while (auto number = co_await right.receive()) take(1, number);
      // The loops above swallow the empty value that ends a channel, so take() does not count the
      // second side down.
      open = 0;
    }
  }
  co_return tally;
}

// Owns the sender, so the channel ends when the last number is sent. Without that the counter
// would wait for ever.
Task<void> count_up(Sender<int> sender, int count) {
  for (int i = 0; i < count; ++i) co_await sender.send(i);
}

ASYNC_TEST_ON_THREADS(Select, LosesNothingUnderLoad) {
  constexpr int loops = 16, messages = 5000;
  std::vector<TaskHandle<Tally>> counters;
  std::vector<TaskHandle<>> writers;
  for (int i = 0; i < loops; ++i) {
    // The two sizes make the writers wait for room at different rates; 5000 messages overflow both
    // many times.
    auto left = channel<int>(4);
    auto right = channel<int>(64);
    writers.push_back(spawn("left", count_up(std::move(left.sender), messages)));
    writers.push_back(spawn("right", count_up(std::move(right.sender), messages)));
    counters.push_back(
        spawn("counter", count_both(std::move(left.receiver), std::move(right.receiver))));
  }
  for (auto& counter : counters) {
    auto tally = co_await counter.wait();
    CO_ASSERT(tally);
    EXPECT_EQ(tally->received, 2 * messages);
    EXPECT_TRUE(tally->in_order);
  }
}

}  // namespace
}  // namespace async
