/*
 * Runs the daemon log with real background writers, but with strings in place of files. The tests
 * log under various filters, spans and time limits, and check which texts have grown or what they
 * hold. Those of Filter need no log and look only at how directives are parsed and matched.
 */
#include "logger/daemon_log.h"

#include <gmock/gmock.h>

#include <map>

#include "events/log.h"
#include "events/repetition.h"
#include "events/span.h"

namespace logger {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::MatchesRegex;
using testing::UnorderedElementsAre;

// Holds a reference into logs_, which stays valid because a std::map does not move its values when
// others are added.
struct Memory final : LineOutput {
  explicit Memory(std::string& written) : text(written) {}
  void write(const Lines& lines) override { text += lines.text; }
  std::string& text;
};

struct Counter final : events::Subscriber {
  events::Interest interest(const events::CallSite&) override { return events::Interest::always; }
  void on_event(const events::Event& event) override { messages.emplace_back(event.message); }
  std::vector<std::string> messages;
};

// The daemon's log with texts in place of files.
class DaemonLogs : public testing::Test {
 protected:
  DaemonLogs() {
    dynamic_ = std::make_shared<DynamicLog>(writer("dynamic"));
    // The order gives the bits: dns_log 0, dex 1, captive_portal 2 and stats 3. Only dns_log is
    // private, so private_topics_ is 1.
    log_ = std::make_shared<DaemonLog>(DaemonLog::Sinks{
        .standard_output = writer("stdout"),
        .main = writer("main"),
        .topics = {{{.target = "dns_log", .shows_level = false, .is_private = true}, writer("dns")},
                   {{.target = "dex"}, writer("dex")},
                   {{.main_log_level = events::Level::debug, .target = "captive_portal"},
                    writer("portal")},
                   {{.target = "stats", .shows_level = false, .json = true}, writer("stats")}},
        .dynamic = dynamic_,
        .structured = structured_,
        .crash_reports = crashes_,
    });
    events::install(log_);
    // Private topics start switched off, so without this dns_log would get nothing.
    log_private_topics_until(timing::WallTime::max());
  }
  ~DaemonLogs() override {
    log_private_topics_until(std::nullopt);
    events::install(nullptr);
    // Comes after the log is uninstalled, and writes out what is queued while logs_, to which the
    // writers' threads append, still exists.
    log_->flush();
  }

  std::shared_ptr<BackgroundWriter> writer(const std::string& name) {
    return BackgroundWriter::start(std::make_unique<Memory>(logs_[name]));
  }

  // Returns what was written since the last call.
  std::string take(const std::string& name) {
    log_->flush();
    return std::exchange(logs_[name], {});
  }
  std::vector<std::string> take_names() {
    log_->flush();
    std::vector<std::string> names;
    for (auto& [name, text] : logs_) {
      if (!std::exchange(text, {}).empty()) names.push_back(name);
    }
    return names;
  }

  std::map<std::string, std::string> logs_;
  std::shared_ptr<DynamicLog> dynamic_;
  std::shared_ptr<Counter> structured_ = std::make_shared<Counter>();
  std::shared_ptr<Counter> crashes_ = std::make_shared<Counter>();
  std::shared_ptr<DaemonLog> log_;
};

TEST_F(DaemonLogs, EventsGoWhereTheirTargetsSay) {
  LOG_DEBUG("here");
  EXPECT_THAT(take_names(), UnorderedElementsAre("stdout", "main"));
  LOG_TRACE("too fine");
  EXPECT_THAT(take_names(), IsEmpty());
  // The target lies under "dex", whose level for the main log is left at its default, and that
  // keeps even an error out.
  LOG_ERROR_TO("dex::upload", "a topic");
  EXPECT_THAT(take_names(), UnorderedElementsAre("stdout", "dex"));
  LOG_INFO_TO("captive_portal", "a topic in the main log");
  EXPECT_THAT(take_names(), UnorderedElementsAre("stdout", "main", "portal"));
  // Debug was enough for "here", but the filter for noisy targets refuses it for this one.
  LOG_DEBUG_TO("sendrel::h2", "noise");
  EXPECT_THAT(take_names(), IsEmpty());
  LOG_INFO_TO("structlog", "record");
  EXPECT_THAT(take_names(), UnorderedElementsAre("stdout", "main"));
  EXPECT_THAT(structured_->messages, ElementsAre("record"));
  // The four are "here", "a topic", "a topic in the main log" and "record".
  EXPECT_EQ(crashes_->messages.size(), 4);
  {
    SPAN_DEBUG_TO("dns_log", query, "query");
    // Has no topic of its own but takes the private one of the span, which keeps it from the main
    // log.
    LOG_INFO("inside a topic's span");
    EXPECT_THAT(take_names(), UnorderedElementsAre("stdout", "dns"));
    // Admitted and without a topic, so topics_of() stops here and does not reach the dns_log span.
    SPAN_DEBUG(step, "step");
    LOG_INFO("no longer the innermost");
    EXPECT_THAT(take_names(), UnorderedElementsAre("stdout", "main"));
  }
}

TEST_F(DaemonLogs, KeepRepetitionsForSupportAndCrashReports) {
  dynamic_->set_filter(Filter::parse("debug"));
  {
    auto scope = events::mute(true);
    LOG_ERROR_TO("captive_portal", "the same again");
    EXPECT_THAT(take_names(), UnorderedElementsAre("dynamic"));
    EXPECT_THAT(crashes_->messages, ElementsAre("the same again"));
  }
  LOG_INFO("news");
  EXPECT_THAT(take_names(), UnorderedElementsAre("stdout", "main", "dynamic"));
}

TEST_F(DaemonLogs, HaveTheirForms) {
  constexpr auto time = "[0-9]{4}-[0-9]{2}-[0-9]{2}T[0-9]{2}:[0-9]{2}:[0-9]{2}\\.[0-9]{3}Z";
  auto timed = [&](std::string rest) { return MatchesRegex(time + rest); };
  SPAN_INFO(outer, "outer").with("id", 7);
  {
    SPAN_INFO(inner, "inner");
    LOG_WARN_TO("here", "Slow").with("took", 1.5).with("by", "a\nb");
  }
  EXPECT_THAT(take("main"),
              timed("  WARN outer\\{id=7\\}:inner: here: Slow took=1.5 by=a\\\\nb\n"));
  // Only the inner span has closed by now, and a closing goes to standard output but not to the
  // main log.
  EXPECT_THAT(take("stdout"), timed("  WARN outer.*\n" + std::string(time) +
                                    "  INFO outer\\{id=7\\}:inner: logger::daemon_log_test: close "
                                    "time.busy=[^ ]+ time.idle=[^ ]+\n"));

  LOG_INFO_TO("dns_log", "Answered");
  EXPECT_THAT(take("dns"), timed(" outer\\{id=7\\}: dns_log: Answered\n"));

  LOG_INFO_TO("stats", "Stats").with("rtt", 3).with("up", true);
  EXPECT_THAT(
      take("stats"),
      MatchesRegex("\\{\"timestamp\":\"" + std::string(time) +
                   R"(","fields":\{"message":"Stats","rtt":3,"up":true\},"target":"stats",)"
                   R"("span":\{"id":7,"name":"outer"\},"spans":\[\{"id":7,"name":"outer"\}\]\}
)"));
}

TEST_F(DaemonLogs, TheDynamicLogFollowsItsFilter) {
  // One statement, run under each filter in turn, so a change must take effect at a call site
  // already in use.
  auto line = [] { LOG_TRACE_TO("sendrel", "fine"); };
  line();
  EXPECT_THAT(take_names(), IsEmpty());

  dynamic_->set_filter(Filter::parse("sendrel=trace"));
  line();
  {
    SPAN_TRACE_TO("sendrel", span, "call");
  }
  LOG_INFO("elsewhere");
  auto text = take("dynamic");
  EXPECT_THAT(text, testing::ContainsRegex("TRACE sendrel: fine\n"
                                           ".*TRACE call: sendrel: new\n"
                                           ".*TRACE call: sendrel: enter\n"
                                           ".*TRACE call: sendrel: exit\n"
                                           ".*TRACE call: sendrel: close time.busy="));
  EXPECT_THAT(text, testing::Not(testing::HasSubstr("elsewhere")));

  dynamic_->set_filter({});
  line();
  EXPECT_EQ(take("dynamic"), "");
}

TEST_F(DaemonLogs, OnlyItsOwnFileHasAPrivateTopic) {
  dynamic_->set_filter(Filter::parse("trace"));
  LOG_INFO_TO("dns_log", "Answered");
  EXPECT_THAT(take_names(), UnorderedElementsAre("stdout", "dns"));
  // Too fine to be admitted, but wanted by the dynamic log's filter, so write_privately() puts it
  // in the topic's file and not in the dynamic log.
  LOG_TRACE_TO("dns_log", "fine");
  EXPECT_THAT(take("dns"), testing::EndsWith(" dns_log: fine\n"));
  EXPECT_EQ(take("dynamic"), "");
  EXPECT_THAT(crashes_->messages, IsEmpty());
}

TEST_F(DaemonLogs, APrivateTopicIsSilentUnlessItIsSwitchedOn) {
  dynamic_->set_filter(Filter::parse("trace"));
  const auto now = std::chrono::system_clock::now();
  // No end at all counts as the earliest time, and the other end is a second ago. Both lie before
  // the events, so even a warning is missing from standard output.
  for (auto end : {std::optional<timing::WallTime>(),
                   std::optional(timing::WallTime(now - std::chrono::seconds(1)))}) {
    log_private_topics_until(end);
    LOG_WARN_TO("dns_log", "Answered");
    LOG_TRACE_TO("dns_log", "fine");
    EXPECT_THAT(take_names(), IsEmpty());
    EXPECT_THAT(crashes_->messages, IsEmpty());
  }
}

TEST_F(DaemonLogs, TheDynamicLogLeavesTheOthersAlone) {
  dynamic_->set_filter(Filter::parse("trace"));
  // Not admitted, so its topic does not pass to the event inside, which goes to the main log and
  // not to "dex".
  SPAN_TRACE_TO("dex", span, "too fine for the topic");
  LOG_INFO("inside");
  EXPECT_THAT(take_names(), UnorderedElementsAre("stdout", "main", "dynamic"));
}

TEST_F(DaemonLogs, TheDynamicLogFindsSpansByTheirFields) {
  // The span decides here and not the event's target: "anywhere" is logged only in the round with
  // id 7.
  dynamic_->set_filter(Filter::parse("logger[request{id=7}]=trace"));
  for (int id : {6, 7}) {
    SPAN_TRACE(request, "request").with("id", id);
    LOG_TRACE_TO("anywhere", "number {}", id);
  }
  auto text = take("dynamic");
  EXPECT_THAT(text, testing::HasSubstr("request{id=7}: anywhere: number 7\n"));
  EXPECT_THAT(text, testing::Not(testing::HasSubstr("number 6")));
}

TEST(Filter, ReadsDirectives) {
  // A missing level means trace, and levels come out in lower case. Pieces that do not parse are
  // left out one by one: an empty one, an unknown level such as "loud", a target with a space, an
  // open bracket. The two directives for a::b both stay.
  std::pair<std::string_view, std::string_view> cases[] = {
      {"debug", "debug"},
      {"dex=trace, WARN", "dex=trace,warn"},
      {"dex", "dex=trace"},
      {"a::b=info,a::b=off,,=,x=loud,a b=info,x[", "a::b=off,a::b=info"},
      {"dns[query{id=7,name=\"a b\",late}]=debug", "dns[query{id=7,name=a b,late}]=debug"},
      {"[step]", "[step]=trace"},
      {"[step}=info,[a{b]=info,]=info", ""},
      {"", ""},
  };
  for (auto [text, directives] : cases)
    EXPECT_EQ(Filter::parse(text).to_text(), directives) << text;
}

TEST(Filter, TheLongestTargetDecides) {
  auto filter = Filter::parse("a=warn,a::b=debug,a::b::quiet=off,info");
  auto admits = [&](events::Level level, const char* target) {
    return filter.wants(events::CallSite(level, target, nullptr, "", 1), nullptr);
  };
  using enum events::Level;
  // A longer target wins even where a shorter one is more generous: a::b::quiet refuses errors
  // although a::b lets debug through. The target "c" is named by none and falls to the bare info.
  EXPECT_TRUE(admits(warn, "a"));
  EXPECT_FALSE(admits(info, "a::c"));
  EXPECT_TRUE(admits(debug, "a::b::c"));
  EXPECT_FALSE(admits(error, "a::b::quiet"));
  EXPECT_TRUE(admits(info, "c"));
  EXPECT_FALSE(admits(debug, "c"));
}

TEST_F(DaemonLogs, CutLinesThatAreTooLong) {
  LOG_INFO("{}", "é" + std::string(500'000, 'x'));
  const std::string line = take("main");
  EXPECT_LT(line.size(), 17'000);
  // The é takes two bytes, so the message has 500,002; with "logger::daemon_log_test: " in front
  // that makes 500,027, and taking off 483,643 leaves 16,384.
  EXPECT_THAT(line, testing::EndsWith("xxx... (483643 more bytes)\n"));
}

}  // namespace
}  // namespace logger
