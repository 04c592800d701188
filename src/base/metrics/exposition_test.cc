/*
 * Tests the writing and the reading of the exposition format against each other. The first test
 * registers metrics, compares the whole text and parses it back into samples. The others give the
 * parser text written by hand, both valid and broken.
 */
#include "metrics/exposition.h"

#include <gmock/gmock.h>

#include "metrics/registry.h"

namespace metrics {
namespace {

using testing::ElementsAre;

// Matches a sample field by field, so that a failure names the field that differs. Labels must
// agree in order too.
auto is_sample(std::string name, Kind kind, double value,
               std::vector<std::pair<std::string, std::string>> labels = {}) {
  return testing::AllOf(testing::Field("name", &Sample::name, name),
                        testing::Field("kind", &Sample::kind, kind),
                        testing::Field("value", &Sample::value, value),
                        testing::Field("labels", &Sample::labels, labels));
}

TEST(Exposition, TellsWhatIsRegistered) {
  // The registries belong to the process, and the comparison below covers all of the main ones.
  // Another test that registers a metric there in the same process would change the text.
  auto& quic = registry("quic");
  quic.counter("skipped_flushes", "Flushes\nskipped").increment(3);
  quic.gauge("bandwidth", "Of all").set(0.25);
  auto& errors = quic.counters("write_errors", "Failed writes", {"reason", "peer"});
  errors.with({"a \"b\"\\\n", "::1"}).increment();
  // The same label values lead to the same counter, so the text shows one line with 2. The value
  // holds a quote, a backslash and a line break, which all need escaping.
  errors.with({"a \"b\"\\\n", "::1"}).increment();
  auto& stages = quic.histograms("stage_s", "Duration", {"stage"}, {0.001, 5});
  // A bound belongs to its own range, so 0.001 falls into the first, 0.002 into the second and 7
  // beyond the last bound. The buckets add up as 1, 2 and 3, and the sum is 7.003.
  for (double value : {0.001, 0.002, 7.0}) stages.with({"tls"}).observe(value);
  // Goes to the optional registry and so must not show up in the text.
  optional_registry("quic").counter("costly", "Costly").increment();

  auto text = exposition();
  EXPECT_EQ(text, R"(# HELP quic_skipped_flushes Flushes\nskipped
# TYPE quic_skipped_flushes counter
quic_skipped_flushes 3
# HELP quic_bandwidth Of all
# TYPE quic_bandwidth gauge
quic_bandwidth 0.25
# HELP quic_write_errors Failed writes
# TYPE quic_write_errors counter
quic_write_errors{reason="a \"b\"\\\n",peer="::1"} 2
# HELP quic_stage_s Duration
# TYPE quic_stage_s histogram
quic_stage_s_bucket{stage="tls",le="0.001"} 1
quic_stage_s_bucket{stage="tls",le="5"} 2
quic_stage_s_bucket{stage="tls",le="+Inf"} 3
quic_stage_s_sum{stage="tls"} 7.003
quic_stage_s_count{stage="tls"} 3
)");

  // Escapes must turn back into the same label values, and the suffixed names must get the kind of
  // quic_stage_s.
  auto samples = parse_exposition(text);
  ASSERT_TRUE(samples);
  EXPECT_THAT(
      *samples,
      ElementsAre(
          is_sample("quic_skipped_flushes", Kind::counter, 3),
          is_sample("quic_bandwidth", Kind::gauge, 0.25),
          is_sample("quic_write_errors", Kind::counter, 2,
                    {{"reason", "a \"b\"\\\n"}, {"peer", "::1"}}),
          is_sample("quic_stage_s_bucket", Kind::histogram, 1, {{"stage", "tls"}, {"le", "0.001"}}),
          is_sample("quic_stage_s_bucket", Kind::histogram, 2, {{"stage", "tls"}, {"le", "5"}}),
          is_sample("quic_stage_s_bucket", Kind::histogram, 3, {{"stage", "tls"}, {"le", "+Inf"}}),
          is_sample("quic_stage_s_sum", Kind::histogram, 7.003, {{"stage", "tls"}}),
          is_sample("quic_stage_s_count", Kind::histogram, 3, {{"stage", "tls"}})));
}

TEST(Exposition, ReadsWhatOthersWrite) {
  // Holds a carriage return, an empty line, blanks around a label, a comma after the last one, a
  // timestamp that is dropped and a last line without a break.
  auto samples = parse_exposition(
      "# a remark\r\n"
      "\n"
      "# TYPE rpc summary\n"
      "rpc{ quantile = \"0.5\" , } 4.2e3 1714571109000\n"
      "up +Inf");
  ASSERT_TRUE(samples);
  EXPECT_THAT(*samples, ElementsAre(is_sample("rpc", Kind::summary, 4200, {{"quantile", "0.5"}}),
                                    is_sample("up", Kind::untyped, INFINITY)));
}

TEST(Exposition, SaysWhereTextIsBroken) {
  // Each text fails at a different point of a line. The first has a good line before the bad one,
  // to show that lines are counted from 1 and that one error spoils the whole result.
  for (auto [text, error] : {std::pair{"up 1\nup\n", "no value at line 2"},
                             {"up one", "no value at line 1"},
                             {"up 1 2 3", "text after the sample at line 1"},
                             {"{a=\"b\"} 1", "no metric name at line 1"},
                             {"up{a=\"b} 1", "no label value at line 1"},
                             {"up{a=\"b\" c=\"d\"} 1", "labels without an end at line 1"},
                             {"up{a=\"b\"", "labels without an end at line 1"},
                             {"up{a=\"b\",", "no label name at line 1"}}) {
    auto samples = parse_exposition(text);
    ASSERT_FALSE(samples) << text;
    EXPECT_EQ(samples.error().to_text(), error) << text;
  }
}

}  // namespace
}  // namespace metrics
