/*
 * Tries the listening side with filters that change, look at spans, or disagree, and with
 * subscribers replaced under load. Two sinks stand behind one subscriber: interest() gives the
 * answer that a call site stores, wants() decides event by event where that answer is `ask`, and
 * on_event() repeats the check for each sink. A test that changes a filter after a place has
 * logged must call refresh(), or the stored answer stays in force.
 */
#include "events/subscriber.h"

#include <gmock/gmock.h>

#include <array>
#include <thread>

#include "events/log.h"
#include "events/span.h"

using testing::ElementsAre;

namespace events {
namespace {

// A sink whose filter can change: events of a target, at a level, inside a span with a field.
struct Sink {
  struct Filter {
    Level least;
    std::string_view target = "";
    std::string_view span = "";
    std::string_view field = "";
    std::string_view value = "";
  };

  Interest interest(const CallSite& site) const {
    if (!filter) return Interest::never;
    // Spans are wanted at any level, since wants() can only find those that were opened.
    if (site.span_name) return Interest::always;
    if (site.level < filter->least) return Interest::never;
    // The level is fixed for a call site, but the spans around it differ from call to call, so
    // filters that look at them must be asked each time.
    return filter->target.empty() && filter->span.empty() ? Interest::always : Interest::ask;
  }

  bool wants(const CallSite& site, const OpenSpan* span) const {
    if (!filter || site.level < filter->least) return false;
    // Only the innermost span lends its target to an event; the fields below are sought in all
    // spans around.
    if (!site.target().starts_with(filter->target) &&
        !(span && span->site.target().starts_with(filter->target))) {
      return false;
    }
    if (filter->span.empty()) return true;
    for (; span; span = span->parent()) {
      auto* value = span->fields.find(filter->field);
      if (span->site.span_name == filter->span && value && value->to_text() == filter->value) {
        return true;
      }
    }
    return false;
  }

  std::optional<Filter> filter;
  std::vector<std::string> lines;
};

// Several sinks behind one subscriber.
struct Sinks : Subscriber {
  Interest interest(const CallSite& site) override {
    ++asked;
    // `ask` is greater than `always`, so one sink that must look at each event is enough to have
    // wants() called for both.
    return std::max(main.interest(site), topic.interest(site));
  }
  bool wants(const CallSite& site, const OpenSpan* span) override {
    return main.wants(site, span) || topic.wants(site, span);
  }
  void on_event(const Event& event) override {
    for (auto* sink : {&main, &topic}) {
      // An event arrives if either sink wants it, so each is checked again here.
      if (sink->wants(event.site, event.span)) sink->lines.emplace_back(event.message);
    }
  }
  Sink main;
  Sink topic;
  int asked = 0;
};

class Subscribing : public testing::Test {
 protected:
  // install() also refreshes, so answers stored during an earlier test do not carry over.
  Subscribing() { install(sinks); }
  ~Subscribing() override { install(nullptr); }

  const std::shared_ptr<Sinks> sinks = std::make_shared<Sinks>();
};

TEST_F(Subscribing, AsksEachPlaceOnceUntilFiltersChange) {
  // A lambda, so that all calls share one call site and its stored answer.
  auto line = [] { LOG_DEBUG("line"); };
  for (int i = 0; i < 3; ++i) line();
  EXPECT_EQ(sinks->asked, 1);
  EXPECT_THAT(sinks->main.lines, ElementsAre());

  sinks->main.filter = {Level::debug};
  // Has to follow the change of the filter: a place that asked in between would store the old
  // answer.
  refresh();
  for (int i = 0; i < 3; ++i) line();
  EXPECT_EQ(sinks->asked, 2);
  EXPECT_THAT(sinks->main.lines, ElementsAre("line", "line", "line"));

  sinks->main.filter = {Level::info};
  refresh();
  line();
  EXPECT_EQ(sinks->main.lines.size(), 3);
}

TEST_F(Subscribing, FiltersByTheTargetOfTheInnermostSpan) {
  sinks->main.filter = {Level::info};
  sinks->topic.filter = {.least = Level::debug, .target = "dns_log"};
  auto line = [](int n) { LOG_DEBUG("{}", n); };

  line(1);
  SPAN_INFO_TO("dns_log", query, "query");
  line(2);
  // Now the innermost span has the module's target, which hides "dns_log" further out: 3 is left
  // out, while 4 brings the target itself.
  SPAN_INFO(answer, "answer");
  line(3);
  LOG_DEBUG_TO("dns_log", "4");
  EXPECT_THAT(sinks->topic.lines, ElementsAre("2", "4"));
  EXPECT_THAT(sinks->main.lines, ElementsAre());
}

TEST_F(Subscribing, FiltersByTheFieldsOfAnySpanAround) {
  sinks->main.filter = {.least = Level::trace, .span = "request", .field = "id", .value = "7"};
  for (int id : {6, 7, 8}) {
    SPAN_INFO(request, "request").with("id", id);
    // Stands between the line and `request`, so the filter matches only by going on to the parent.
    SPAN_TRACE(step, "step");
    LOG_TRACE("{}", id);
  }
  EXPECT_THAT(sinks->main.lines, ElementsAre("7"));
}

struct Counter : Subscriber {
  Interest interest(const CallSite&) override { return Interest::always; }
  void on_event(const Event& event) override {
    // Counts only events that arrive whole, with their text formatted and their span around them.
    if (event.message == "round 1" && event.span) ++heard;
  }
  std::atomic<int> heard = 0;
};

TEST(Subscriber, CanBeReplacedWhileOthersLog) {
  std::atomic<bool> stop = false;
  std::array<std::jthread, 4> threads;
  for (auto& thread : threads) {
    thread = std::jthread([&] {
      while (!stop) {
        SPAN_INFO(span, "span").with("field", "value");
        LOG_INFO("round {}", 1).with("field", 1);
      }
    });
  }
  // Each round waits until the new counter has heard ten events, so the threads have really moved
  // on to it before the next one comes. The local pointer is then dropped, but install() keeps its
  // own, which a thread still inside the old counter depends on.
  for (int i = 0; i < 200; ++i) {
    auto counter = std::make_shared<Counter>();
    install(counter);
    while (counter->heard < 10) std::this_thread::yield();
  }
  stop = true;
  for (auto& thread : threads) thread.join();
  install(nullptr);
}

}  // namespace
}  // namespace events
