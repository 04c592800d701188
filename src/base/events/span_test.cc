/*
 * Checks that spans follow tasks rather than threads, take fields late, cost no evaluation when
 * unwanted, and time their work correctly. The first tests read finished log lines from a capture.
 * The later ones install a subscriber that writes down each call about a span, and remove it only
 * after the block, so that the closing calls are heard too.
 */
#include "events/span.h"

#include <gmock/gmock.h>

#include <array>
#include <mutex>
#include <thread>

#include "async/join.h"
#include "async/testing.h"
#include "events/capture.h"
#include "events/log.h"
#include "events/subscriber.h"

using testing::ElementsAre;
using namespace std::chrono_literals;

namespace events {
namespace {

async::Task<> step(std::string name) {
  SPAN_INFO(span, "step").with("of", name);
  for (int i = 0; i < 2; ++i) {
    co_await async::sleep(1s);
    LOG_INFO("{}", i);
  }
}

ASYNC_TEST(Span, FollowsTheTaskThatOpenedIt) {
  Capture log;
  {
    SPAN_DEBUG(outer, "outer");
    // Started before `inner` is opened, so its lines stand in `outer` alone, even those logged
    // while `inner` is open.
    auto spawned = async::spawn("spawned", step("spawned"));
    {
      SPAN_DEBUG(inner, "inner");
      co_await async::join(step("a"), step("b"));  // take turns on one thread
      LOG_INFO("joined");
    }
    co_await spawned.wait();
    LOG_INFO("waited");
  }
  LOG_INFO("outside");
  // The three steps wake at the same seconds, so the order of their lines is left open.
  EXPECT_THAT(log.lines(),
              testing::UnorderedElementsAre("INFO outer:step{of=spawned}: events::span_test: 0",
                                            "INFO outer:inner:step{of=a}: events::span_test: 0",
                                            "INFO outer:inner:step{of=b}: events::span_test: 0",
                                            "INFO outer:step{of=spawned}: events::span_test: 1",
                                            "INFO outer:inner:step{of=a}: events::span_test: 1",
                                            "INFO outer:inner:step{of=b}: events::span_test: 1",
                                            "INFO outer:inner: events::span_test: joined",
                                            "INFO outer: events::span_test: waited",
                                            "INFO events::span_test: outside"));
}

TEST(Span, TakesFieldsLater) {
  Capture log;
  SPAN_INFO(request, "request").with("id", 7);
  // The fields are written out when a line is logged, so this one shows although the span is
  // already open.
  request.with("status", 200);
  LOG_INFO("Answered");
  EXPECT_THAT(log.lines(),
              ElementsAre("INFO request{id=7 status=200}: events::span_test: Answered"));
}

TEST(Span, ThatNobodyWantsIsSkipped) {
  Capture log("events");
  int evaluated = 0;
  SPAN_INFO(outer, "outer");
  // with() binds to the draft in the last branch of the macro's conditional. As the capture does
  // not want this target, the other branch is taken and ++evaluated never runs.
  SPAN_INFO_TO("elsewhere", inner, "inner").with("field", ++evaluated);
  // An unwanted span has a null span_, and add() then does nothing.
  inner.with("later", 1);
  LOG_INFO("inside");
  EXPECT_THAT(log.lines(), ElementsAre("INFO outer: events::span_test: inside"));
  EXPECT_EQ(evaluated, 0);
}

// Writes down the life of spans, as some sinks do.
struct Lives : Subscriber {
  Interest interest(const CallSite&) override { return Interest::always; }
  void on_event(const Event& event) override { lines.emplace_back(event.message); }
  void on_open(const OpenSpan& span) override { add("open", span); }
  void on_enter(const OpenSpan& span) override { add("enter", span); }
  void on_exit(const OpenSpan& span) override { add("exit", span); }
  void on_close(const OpenSpan& span) override {
    add("close", span);
    // Each close overwrites the last, so what remains belongs to the span that closed last: the
    // outer one.
    times = span.times();
  }
  void add(std::string what, const OpenSpan& span) {
    // Threads that run tasks of one span call this at the same time.
    std::lock_guard lock(mutex);
    lines.push_back(what + " " + span.site.span_name);
    if (span.parent()) lines.back() += std::string(" in ") + span.parent()->site.span_name;
  }
  std::mutex mutex;
  std::vector<std::string> lines;
  OpenSpan::Times times = {};
};

ASYNC_TEST(Span, TellsWhenItsTaskRuns) {
  auto lives = std::make_shared<Lives>();
  install(lives);
  {
    SPAN_DEBUG(outer, "a");
    co_await async::sleep(2s);
    SPAN_DEBUG(inner, "b");
    co_await async::sleep(2s);
    LOG_INFO("awake");
  }
  install(nullptr);
  // A resumed task enters its spans from the outside in and leaves them from the inside out. At
  // the end of the block `inner` goes first, being declared last, so b closes before a leaves.
  EXPECT_THAT(lives->lines,
              ElementsAre("open a", "enter a", "exit a", "enter a", "open b in a", "enter b in a",
                          "exit b in a", "exit a", "enter a", "enter b in a", "awake",
                          "exit b in a", "close b in a", "exit a", "close a"));
  EXPECT_EQ(lives->times.busy, 0s);
  // Both sleeps of 2s fall within the outer span, and nothing runs inside it meanwhile.
  EXPECT_EQ(lives->times.idle, 4s);
}

async::Task<> work() {
  // Blocks the thread instead of suspending the task, so the span counts as running throughout.
  std::this_thread::sleep_for(5ms);
  co_return;
}

ASYNC_TEST_ON_THREADS(Span, CountsTheTimeOfSeveralThreadsOnce) {
  auto lives = std::make_shared<Lives>();
  install(lives);
  {
    SPAN_DEBUG(span, "span");
    std::array<async::TaskHandle<>, 4> tasks;
    for (auto& task : tasks) task = async::spawn("work", work());
    for (auto& task : tasks) co_await task.wait();
  }
  install(nullptr);
  EXPECT_GE(lives->times.busy, 5ms);
  // Were overlapping runs added up, four tasks of 5ms could give 20ms busy in a span open for
  // little more than 5ms, and idle would fall below zero.
  EXPECT_GE(lives->times.idle, 0ms);
}

}  // namespace
}  // namespace events
