/*
 * Tests the runtime through its public interface: blocking work at shutdown, tasks that stall
 * their threads, spawning from elsewhere, and timers that are moved. Some tests build a Runtime
 * and enter it with block_on(), others are coroutines themselves. Where a test blocks on a latch,
 * a failure can show as a hang instead of a failed expectation.
 */
#include "async/runtime.h"

#include <atomic>
#include <ctime>
#include <latch>
#include <thread>

#include "async/blocking.h"
#include "async/channel.h"
#include "async/join.h"
#include "async/oneshot.h"
#include "async/select.h"
#include "async/testing.h"
#include "async/unix_socket.h"
#include "async/yield.h"
#include "platform/pretended_sleep.h"

namespace async {
namespace {

using namespace std::chrono_literals;

// Tells whether as_future() accepts an F. A join passed as a temporary is refused, while one
// wrapped in Lossy, or an lvalue that stays with its owner, is accepted.
template <class F>
concept CanBeLost = requires(F future) { as_future(std::forward<F>(future)); };
using TwoSleeps = Join<Sleep, Sleep>;
static_assert(!CanBeLost<TwoSleeps> && !CanBeLost<JoinAll<int>>);
static_assert(CanBeLost<Lossy<TwoSleeps>> && CanBeLost<TwoSleeps&>);

TEST(Runtime, RunsBlockingWorkThatWasDroppedBeforeItBegan) {
  auto runs = std::make_shared<std::atomic<int>>(0);
  // The temporary Runtime is destroyed at the end of this statement, so its destructor has dealt
  // with the blocking work before the count is read.
  Runtime({.blocking_patience = 1min}).block_on([](auto counter) static -> Task<> {
    for (int i = 0; i < 200; ++i) co_await poll_once(blocking([counter] { ++*counter; }));
  }(runs));
  EXPECT_EQ(*runs, 200);
}

TEST(Runtime, StopsAlthoughBlockingWorkIsStuck) {
  // Shared, because the stuck function may still use the latch after the runtime has gone.
  auto stopped = std::make_shared<std::latch>(1);
  Runtime({.blocking_patience = 10ms}).block_on([](auto gate) static -> Task<> {
    co_await poll_once(blocking([gate] { gate->wait(); }));
  }(stopped));
  // Reached only if the destructor gave up after its 10ms; until here nothing lets the blocked
  // function go on.
  stopped->count_down();
}

Task<> count_down_when_told(Receiver<int> told, std::latch* done) {
  co_await told.receive();
  done->count_down();
}

Task<> wake_and_stall() {
  std::latch done(1);
  auto [tell, told] = unbounded_channel<int>();
  auto woken = spawn("woken", count_down_when_told(std::move(told), &done));
  // Gives the other task time to start waiting, so that send() wakes it from this thread, which
  // then stalls.
  co_await sleep(10ms);
  tell.send(1);
  done.wait();  // for ever, if the other task waits for this thread
}

ASYNC_TEST_ON_THREADS(Runtime, AnIdleThreadTakesTheTaskOfAWakerThatStalls) {
  for (int i = 0; i < 20; ++i) EXPECT_TRUE(co_await spawn("waker", wake_and_stall()).wait());
}

Task<> meet(std::latch* all) {
  co_await sleep(1ms);
  all->arrive_and_wait();
}

// Each needs the reactor while those before it hold their threads.
ASYNC_TEST_ON_THREADS(Runtime, CallsAllItsThreadsWhenTasksStall) {
  for (int i = 0; i < 5; ++i) {
    // Opens only when eight tasks block in it at the same time, each holding a thread.
    std::latch all(8);
    std::vector<TaskHandle<>> tasks;
    while (tasks.size() < 8) {
      tasks.push_back(spawn("stalling", meet(&all)));
      // The gap grows from 0ms to 4ms by round. In the early rounds the tasks stall nearly
      // together, in the later ones the first have stalled before the last are spawned.
      co_await sleep(i * 1ms);
    }
    for (auto& task : tasks) EXPECT_TRUE(co_await task.wait());
  }
}

Task<> read_all(UnixStream stream) { std::ignore = co_await stream.read_to_end(1); }

Task<bool> reader_ends_within_a_yield() {
  auto [near, far] = *UnixStream::pair();
  auto reader = spawn("reader", read_all(std::move(far)));
  co_await yield();
  std::ignore = co_await near.shutdown();
  // Within this one yield the reactor must report the end of the stream and the reader must run to
  // its end, as ended() is asked without waiting.
  co_await yield();
  co_return reader.ended();
}

// An answer from the device then leaves in one packet with the acknowledgement.
ASYNC_TEST_WITH(Runtime, AYieldLetsThoseGoFirstWhomTheReactorWakes,
                (Runtime::Options{.threads = 1})) {
  EXPECT_EQ(co_await spawn("yielding", reader_ends_within_a_yield()).wait(), true);
}

// A timer that was set for another clock's time would ring again and again.
ASYNC_TEST_ON_THREADS(Runtime, RestsUntilTheNextTimerAlsoAfterTheComputerHasSlept) {
  co_await blocking([] {
    platform::PretendedSleep sleep;
    std::this_thread::sleep_for(250ms);
  });
  // clock() counts the processor time of the process, not the time slept: 200ms of rest must cost
  // less than 100ms of work.
  const std::clock_t used_before = std::clock();
  co_await sleep(200ms);
  EXPECT_LT(std::clock() - used_before, CLOCKS_PER_SEC / 10);
}

Task<std::thread::id> thread_after_sleep() {
  co_await sleep(1ms);
  co_return std::this_thread::get_id();
}

ASYNC_TEST_ON_THREADS(Runtime, TakesTasksFromAnyThread) {
  Runtime own({.threads = 1});
  auto first = own.spawner().spawn("from a task of another runtime", thread_after_sleep());
  auto second = co_await blocking([spawner = own.spawner()] {
    return spawner.spawn("from a thread without tasks", thread_after_sleep());
  });
  // `own` has a single worker, so equal ids show that both tasks ran there, wherever they were
  // spawned.
  auto thread = *co_await first.wait();
  EXPECT_EQ(*co_await second.wait(), thread);
  EXPECT_NE(std::this_thread::get_id(), thread);
}

TEST(Runtime, NeedsNoThreadOfItsOwn) {
  auto thread = Runtime({.on_calling_thread = true}).block_on([]() static -> Task<std::thread::id> {
    co_await blocking([] {});
    // A shared task, not a local one: without workers it too must run on the thread inside
    // block_on().
    co_return *co_await spawn("shared", thread_after_sleep()).wait();
  }());
  EXPECT_EQ(thread, std::this_thread::get_id());
}

ASYNC_TEST(KeptTimer, FollowsItsDeadlineBothWays) {
  Instant start = now();
  Sleep timer = sleep(1s);
  for (auto deadline : {10ms, 5000ms}) {
    timer.reset(start + 1s);
    // Polling once sets the timer for start + 1s, so the reset below moves one that is already
    // running, first forward to 10ms and then back to 5000ms.
    EXPECT_FALSE(co_await poll_once(timer));
    timer.reset(start + deadline);
    co_await timer;
    EXPECT_EQ(now() - start, deadline);
  }

  Interval interval(after(1s), 1s);
  auto tick = interval.tick();
  EXPECT_FALSE(co_await poll_once(tick));
  // The first tick was due at 6s on this test's count; moved to 10ms after the 5s already spent,
  // it comes at 5010ms.
  interval.reset_at(after(10ms));
  co_await tick;
  EXPECT_EQ(now() - start, 5010ms);
}

}  // namespace
}  // namespace async
