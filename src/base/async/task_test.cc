/*
 * Checks when coroutine tasks begin, how results and exceptions reach whoever waits, and when
 * frames and the objects they hold are destroyed. Tests whose body is a task sleep to let spawned
 * tasks run; under the test clock that costs no real time, while the threaded ones run real races.
 * Objects that write a letter in their destructor make the order of destruction visible in a
 * string. The later tests cover inherited values, blocking functions and dumps of waiting tasks.
 */
#include "async/task.h"

#include <atomic>
#include <set>
#include <thread>

#include "async/blocking.h"
#include "async/channel.h"
#include "async/inherited.h"
#include "async/notify.h"
#include "async/testing.h"

namespace async {
namespace {

using namespace std::chrono_literals;

// Writes its letter when it is destroyed.
struct Trace {
  // The string must outlive the object, whose destructor writes to it; the tests therefore declare
  // it before the runtime or the handle.
  std::string* text;
  char letter;
  ~Trace() { text->push_back(letter); }
};

Task<int> answer(int value) { co_return value; }

Task<void> hold_inner(std::string* text) {
  Trace inner{text, 'i'};
  co_await sleep(1h);
}
Task<void> hold_outer(std::string* text) {
  Trace outer{text, 'o'};
  co_await hold_inner(text);
}

ASYNC_TEST(Task, IsLazyAndDestroyedFromTheInside) {
  std::string destroyed;
  {
    // Neither awaited nor spawned, so the body does not begin and no Trace is built: dropping the
    // task writes nothing.
    auto never_run = hold_outer(&destroyed);
  }
  EXPECT_EQ(destroyed, "");

  auto waiting = spawn("holder", hold_outer(&destroyed));
  // Lets the holder run into its own, longer sleep, so that both Traces exist before the handle
  // goes.
  co_await sleep(1s);
  EXPECT_EQ(destroyed, "");
  // Dropping the old handle ends the task and destroys both frames before the next line: the inner
  // one first, hence "io".
  waiting = {};
  EXPECT_EQ(destroyed, "io");
}

ASYNC_TEST(Task, PassesResultsAndFailuresToWhoeverWaits) {
  // A static lambda can have no captures, so the frame depends only on its parameters, which are
  // copied into it, and may outlive the lambda object.
  auto throws = [](std::string text) static -> Task<int> {
    co_await sleep(1s);
    throw std::runtime_error(text);
  };
  try {
    // Awaited directly, a task throws its exception here; through a handle, as below, the same
    // failure arrives as an error value.
    co_await throws("first");
    ADD_FAILURE();
  } catch (const std::runtime_error& thrown) {
    EXPECT_STREQ(thrown.what(), "first");
  }

  auto failing = spawn("failing", throws("second"));
  auto failure = co_await failing.wait();
  // Ends the test if there is no failure, because error() may only be called on a result that
  // holds one.
  CO_ASSERT(!failure);
  EXPECT_EQ(failure.error().to_text(), "task failed: second");

  auto returning = spawn("returning", answer(7));
  EXPECT_EQ(co_await returning.wait(), 7);

  auto aborted = spawn("aborted", throws("never"));
  aborted.abort();
  auto outcome = co_await aborted.wait();
  EXPECT_TRUE(!outcome && outcome.error().aborted);

  // An empty handle has no task that could end, so its wait does not complete and the timeout has
  // to end it.
  TaskHandle<> none;
  EXPECT_FALSE(co_await timeout(1s, none.wait()));
}

TEST(Task, BlockOnThrowsWhatTheTaskThrows) {
  Runtime runtime({.threads = 1});
  auto failing = []() static -> Task<int> { throw std::runtime_error("broken"); };
  EXPECT_THROW(runtime.block_on(failing()), std::runtime_error);
}

ASYNC_TEST(Task, CallsInALoopDoNotGrowTheStack) {
  long sum = 0;
  // If each finished call resumed this loop from within its own stack frame, a million rounds
  // would overflow the stack.
  for (int i = 0; i < 1'000'000; ++i) sum += co_await answer(1);
  EXPECT_EQ(sum, 1'000'000);
}

// An owner may be destroyed while its task runs on another thread: the task must not touch it
// afterwards. The address sanitizer sees it if it does.
class Owner {
 public:
  // The task may run on another thread before this constructor has returned.
  explicit Owner(std::atomic<int>* running) : task_(spawn("worker", work(running))) {}

 private:
  Task<void> work(std::atomic<int>* running) {
    ++*running;
    for (;;) {
      for (int i = 0; i < 100; ++i) counter_ = counter_ + i;
      co_await wake_up_.notified();
      wake_up_.notify_one();
    }
  }

  long counter_ = 0;
  Notify wake_up_;
  // Declared last on purpose: the members that the task uses are built before it starts, and the
  // handle is destroyed before they are.
  TaskHandle<> task_;
};

ASYNC_TEST_ON_THREADS(Task, DroppingAHandleWaitsForTheFramesToGo) {
  std::atomic<int> running = 0;
  for (int i = 0; i < 2000; ++i) {
    auto owner = std::make_unique<Owner>(&running);
    // Even rounds give the task time to start, odd ones drop it at once, so that destruction meets
    // it in different states.
    if (i % 2 == 0) co_await sleep(10us);
    owner.reset();
  }
  // A task may be dropped before it has begun, so the count need not reach 2000; it only shows
  // that some did run.
  EXPECT_GT(running, 0);
}

// An object whose last owner may be its own task; the handle then goes with that task's frames.
class SelfOwned {
 public:
  static std::weak_ptr<SelfOwned> start(Duration lifetime) {
    auto owner = std::make_shared<SelfOwned>();
    // Closes a circle: the object owns the handle, and the task's frame owns the object through
    // its parameter. The end of the task, or of the runtime, breaks it.
    owner->task_ = spawn("self", work(owner, lifetime));
    return owner;
  }

 private:
  // The unnamed parameter is still moved into the frame and keeps the object alive until the frame
  // goes.
  static Task<void> work(std::shared_ptr<SelfOwned>, Duration lifetime) {
    co_await sleep(lifetime);
  }

  TaskHandle<> task_;
};

Task<void> hold(std::shared_ptr<void>) { co_await sleep(1h); }

// An object that a task holds may start other tasks in its destructor, also on a plain thread.
TEST(Task, MayStartOthersAsItIsDestroyed) {
  std::string destroyed;
  {
    Runtime runtime({.threads = 2});
    // A shared_ptr to null with a deleter still calls it when the last copy goes, so this one runs
    // code at the moment the holder's frame is destroyed.
    std::shared_ptr<void> starts(nullptr, [&](void*) {
      spawn("cleanup", hold(std::make_shared<Trace>(&destroyed, 'c'))).detach();
    });
    auto start = [](Task<void> task) static -> Task<TaskHandle<>> {
      co_return spawn("holder", std::move(task));
    };
    auto holder = runtime.block_on(start(hold(std::move(starts))));
    holder = {};
    // The Trace now belongs to the cleanup task, which would sleep for an hour; only the end of
    // the runtime destroys it.
    EXPECT_EQ(destroyed, "");
  }
  EXPECT_EQ(destroyed, "c");
}

TEST(Task, MayOwnItself) {
  std::weak_ptr<SelfOwned> aborted;
  {
    Runtime runtime({.threads = 2});
    runtime.block_on([](std::weak_ptr<SelfOwned>* endless) static -> Task<void> {
      *endless = SelfOwned::start(1h);
      // Its task ends by itself after a millisecond and takes the object along, which the loop
      // sees as an expired pointer.
      auto ending = SelfOwned::start(1ms);
      while (!ending.expired()) co_await sleep(1ms);
    }(&aborted));
    EXPECT_FALSE(aborted.expired());
  }
  EXPECT_TRUE(aborted.expired());
}

// A result that nobody takes goes with the handle, or at once when there is none any more.
ASYNC_TEST(Task, DestroysResultsThatNobodyWants) {
  // The pointer can be moved without a Trace being destroyed, so each result writes exactly one
  // letter.
  auto give = [](std::string* text) static -> Task<std::unique_ptr<Trace>> {
    co_return std::unique_ptr<Trace>(new Trace{text, 'r'});
  };
  std::string destroyed;
  auto kept = spawn("kept", give(&destroyed));
  co_await sleep(1s);
  EXPECT_EQ(destroyed, "");
  kept = {};
  EXPECT_EQ(destroyed, "r");
  spawn("detached", give(&destroyed)).detach();
  co_await sleep(1s);
  EXPECT_EQ(destroyed, "rr");
}

ASYNC_TEST_ON_THREADS(Task, LocalTasksStayOnTheirThread) {
  auto home = std::this_thread::get_id();
  auto stray = [](std::thread::id expected) static -> Task<int> {
    int strayed = 0;
    for (int i = 0; i < 50; ++i) {
      co_await sleep(100us);
      // Adds 1 for each wake-up on a thread other than the expected one: 0 of 50 for the local
      // task, 50 of 50 for the shared one.
      strayed += std::this_thread::get_id() != expected;
    }
    co_return strayed;
  };
  auto local = spawn_local("local", stray(home));
  auto shared = spawn("shared", stray(home));
  EXPECT_EQ(co_await local.wait(), 0);
  EXPECT_EQ(co_await shared.wait(), 50);
  EXPECT_EQ(std::this_thread::get_id(), home);
}

// Neither task ever has to wait, and both share one thread.
ASYNC_TEST(Task, OneThatNeverWaitsLetsOthersRun) {
  // It notifies itself before each wait, so the wait is ready at once. If a ready wait never gave
  // up the thread, the stopper could not run and the test would hang.
  auto busy = [](bool* stop) static -> Task<void> {
    Notify always;
    while (!*stop) {
      always.notify_one();
      co_await always.notified();
    }
  };
  bool stop = false;
  auto task = spawn("busy", busy(&stop));
  auto other = [](bool* stop) static -> Task<void> {
    *stop = true;
    co_return;
  };
  auto stopper = spawn("stopper", other(&stop));
  co_await task.wait();
  EXPECT_TRUE(stop);
}

const Inherited<std::string> request;

// Reads the value only after a suspension, so it must have been kept with the task and not just
// with the thread.
Task<std::string> request_after_a_wait() {
  co_await sleep(1s);
  co_return request.get() ? *request.get() : "none";
}

ASYNC_TEST(Inherited, FollowsWaitsChildrenAndBlockingWork) {
  EXPECT_EQ(co_await request_after_a_wait(), "none");
  TaskHandle<std::string> child;
  {
    auto scope = request.set("outer");
    // The child keeps the value that was set when it was spawned: it still answers "outer" when it
    // is awaited after the scope has ended.
    child = spawn("child", request_after_a_wait());
    {
      auto inner = request.set("inner");
      EXPECT_EQ(co_await request_after_a_wait(), "inner");
      EXPECT_EQ(co_await blocking([] { return *request.get(); }), "inner");
    }
    EXPECT_EQ(co_await request_after_a_wait(), "outer");
  }
  EXPECT_EQ(request.get(), nullptr);
  EXPECT_EQ(co_await child.wait(), "outer");
}

ASYNC_TEST_ON_THREADS(Blocking, DoesNotHoldUpTasksAndStarvesNobody) {
  // More functions that wait for each other than there are cores.
  constexpr int count = 40;
  std::atomic<int> arrived = 0;
  auto meet = [](std::atomic<int>* arrivals) static -> Task<void> {
    co_await blocking([arrivals] {
      ++*arrivals;
      while (*arrivals < count) std::this_thread::sleep_for(1ms);
    });
  };
  std::vector<TaskHandle<>> tasks;
  // Each function returns only when all 40 have arrived, so the test would hang if fewer than 40
  // could run at a time.
  for (int i = 0; i < count; ++i) tasks.push_back(spawn("meeting", meet(&arrived)));
  for (auto& task : tasks) co_await task.wait();
  EXPECT_EQ(arrived, count);

  auto failing = [] { throw std::runtime_error("disk full"); };
  EXPECT_THROW(co_await blocking(failing), std::runtime_error);
}

// Such as a file that the next function opens again.
ASYNC_TEST_ON_THREADS(Blocking, HasLetGoOfItsCapturesWhenItCompletes) {
  std::atomic<bool> closed = false;
  // The pause widens the gap: if the wait completed before the captures were destroyed, the check
  // would come within these 5 ms and find false.
  auto close = [&](void*) {
    std::this_thread::sleep_for(5ms);
    closed = true;
  };
  std::shared_ptr<void> file(nullptr, close);
  co_await blocking([file = std::move(file)] {});
  EXPECT_TRUE(closed);
}

// The dump tests search for this function's name, parameter type and file name; changing one of
// them means changing those strings.
Task<void> wait_in_vain(Notify* notify) { co_await notify->notified(); }

TEST(Runtime, DumpsWhereTasksWait) {
  Runtime runtime({.test_clock = true});
  auto body = [](Runtime* running) static -> Task<std::string> {
    // Declared before the handle, and so destroyed after the task that waits on it.
    Notify notify;
    auto outer = [](Notify* never) static -> Task<void> { co_await wait_in_vain(never); };
    auto task = spawn("patient", outer(&notify));
    co_await sleep(1s);
    co_return running->dump_tasks();
  };
  std::string dump = runtime.block_on(body(&runtime));
  EXPECT_NE(dump.find("\"patient\": waiting"), std::string::npos) << dump;
  EXPECT_NE(dump.find("wait_in_vain(Notify *) at task_test.cc"), std::string::npos) << dump;
}

// A dump looks into tasks that other threads are running, waking and ending.
TEST(Runtime, DumpsWhileTasksRun) {
  Runtime runtime({.threads = 4});
  auto busy = [](int rounds) static -> Task<void> {
    for (int i = 0; i < rounds; ++i) {
      co_await sleep(1us);
      // The temporary handle lives until the end of the full expression, thus until the wait is
      // over.
      co_await spawn("short", answer(i)).wait();
    }
  };
  auto body = [](Runtime* running, Task<void> (*work)(int)) static -> Task<void> {
    std::vector<TaskHandle<>> tasks;
    for (int i = 0; i < 8; ++i) tasks.push_back(spawn("busy", work(200)));
    while (!tasks[0].ended()) {
      EXPECT_NE(running->dump_tasks(), "none");
      co_await sleep(10us);
    }
    for (auto& task : tasks) EXPECT_TRUE(co_await task.wait());
  };
  runtime.block_on(body(&runtime, busy));
}

// As a watchdog does, while the main thread starts tasks of its own and drops them.
TEST(Runtime, DumpsTheTasksOfAnotherThread) {
  Runtime runtime({.threads = 1});
  std::atomic<int> seen = 0;
  // Declared after the runtime and the counter: its destructor asks it to stop and joins it before
  // either of them goes.
  std::jthread watchdog([&](const std::stop_token& stop) {
    while (!stop.stop_requested()) {
      seen += runtime.dump_tasks().contains("wait_in_vain(Notify *) at task_test.cc");
    }
  });
  auto body = [](std::atomic<int>* count) static -> Task<void> {
    Notify never;
    // Goes on until a hundred dumps have shown the waiting task, so the test cannot pass without
    // the watchdog having caught it.
    while (*count < 100) {
      auto waiting = spawn_local("local", wait_in_vain(&never));
      co_await sleep(20us);
    }
  };
  runtime.block_on(body(&seen));
}

// Detached tasks that are left when the runtime goes are destroyed with it.
TEST(Runtime, AbortsWhatIsLeft) {
  std::string destroyed;
  {
    Runtime runtime({.threads = 2});
    auto body = [](std::string* text) static -> Task<void> {
      // Detached, since dropping the handle would end the task at once.
      spawn("left behind", hold_outer(text)).detach();
      co_await sleep(5ms);
    };
    runtime.block_on(body(&destroyed));
    EXPECT_EQ(destroyed, "");
  }
  EXPECT_EQ(destroyed, "io");
}

}  // namespace
}  // namespace async
