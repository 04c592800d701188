/*
 * Plays an event loop on the test's own thread to see where and when local tasks run. The wake
 * callback releases a semaphore; the test acquires it and then calls poll() once, and only in that
 * call do local tasks move on.
 */
#include "async/local_thread.h"

#include <gtest/gtest.h>

#include <semaphore>
#include <thread>

#include "async/blocking.h"
#include "async/yield.h"

namespace async {
namespace {

using namespace std::chrono_literals;

// An event loop that knows one event.
struct Loop {
  // The order matters: members are destroyed from the last to the first, so the LocalThread goes
  // while its runtime and the semaphore that its callback releases still exist.
  std::counting_semaphore<> events{0};
  Runtime runtime{{.threads = 2}};
  LocalThread tasks{runtime, [this] { events.release(); }};

  void run_until_ended(const TaskHandle<>& task) {
    while (!task.ended()) {
      events.acquire();
      tasks.poll();
    }
  }
};

Task<std::thread::id> thread_of_task() { co_return std::this_thread::get_id(); }

Task<> wait_for_everything(std::vector<std::string>* log) {
  const auto here = std::this_thread::get_id();
  co_await sleep(1ms);
  co_await blocking([] {});
  // Each wait above may end on another thread, yet the task must be back on its own one
  // afterwards.
  EXPECT_NE(co_await spawn("elsewhere", thread_of_task()).wait(), here);
  EXPECT_EQ(co_await spawn_local("here", thread_of_task()).wait(), here);
  EXPECT_EQ(std::this_thread::get_id(), here);
  log->push_back("ended");
}

TEST(LocalThread, RunsTasksThatItsLoopStarts) {
  std::vector<std::string> log;
  Loop loop;
  auto task = spawn_local("waiting", wait_for_everything(&log));
  log.push_back("started");
  loop.run_until_ended(task);
  EXPECT_EQ(log, (std::vector<std::string>{"started", "ended"}));
  EXPECT_FALSE(loop.events.try_acquire());  // a loop without work is left alone
}

Task<> yield_for_ever(int* turns) {
  while (true) {
    ++*turns;
    co_await yield();
  }
}

TEST(LocalThread, LetsItsLoopGoOnBetweenTurns) {
  int turns = 0;
  Loop loop;
  auto busy = spawn_local("busy", yield_for_ever(&turns));
  for (int polls = 1; polls <= 3; ++polls) {
    loop.events.acquire();
    loop.tasks.poll();
    // A yielding task is ready again at once but has to wait for the next poll, so the count goes
    // 1, 2, 3 with the polls.
    EXPECT_EQ(turns, polls);
  }
}

struct Flag {
  bool& is_set;
  ~Flag() { is_set = true; }
};
Task<> sleep_with(Flag) { co_await sleep_until(never); }

TEST(LocalThread, AbortsWhatIsLeft) {
  bool is_gone = false;
  {
    Loop loop;
    spawn_local("left", sleep_with(Flag(is_gone))).detach();
    loop.events.acquire();
    loop.tasks.poll();
  }
  EXPECT_TRUE(is_gone);
  // With the LocalThread gone, nothing on this thread would ever run a local task, so spawning one
  // throws.
  EXPECT_THROW(std::ignore = spawn_local("nowhere", thread_of_task()), std::logic_error);
}

}  // namespace
}  // namespace async
