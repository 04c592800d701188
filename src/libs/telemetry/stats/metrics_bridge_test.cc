/*
 * Drives the bridge through the global recorder and checks the result in the text report. The
 * tests depend on their order: the first installs the recorder, and the second clears it and goes
 * on using it. The first also sleeps to just before and just after the bridge's interval.
 */
#include "stats/metrics_bridge.h"

#include <gmock/gmock.h>

#include "async/testing.h"
#include "events/capture.h"
#include "metrics/registry.h"
#include "stats/formatter.h"
#include "stats/recorder.h"

namespace stats {
namespace {

using namespace std::chrono_literals;

// The first test installs this recorder, as the daemon does it.
auto recorder = std::make_shared<StatisticsRecorder>();

std::string report() { return format(StatisticsFormatter::Text, recorder->export_statistics()); }

ASYNC_TEST(PrometheusBridge, CopiesTheMetricsOfTheStacks) {
  auto& quic = metrics::registry("quic");
  auto& accepted = quic.counter("accepted_count", "Accepted packets");
  // The drop count, the loss histogram and the "other" registry must all be absent from the report
  // below.
  quic.counter("udp_drop_count", "Dropped packets").increment();
  quic.counters("rejected", "Rejected packets", {"reason", "peer"})
      .with({"wrong type", "::1"})
      .increment(2);
  quic.histogram("loss", "Loss", {1, 2}).observe(1);
  metrics::registry("sendrel").gauge("streams", "Open streams").set(2.5);
  metrics::registry("other").gauge("streams", "Open streams").set(2.5);
  accepted.increment(5);

  EXPECT_TRUE(set_global_recorder(recorder));
  EXPECT_FALSE(set_global_recorder(std::make_shared<StatisticsRecorder>()));
  // 9 seconds end before the first copy at 10, 2 more pass it, and the last 10 pass the second
  // copy at 20.
  co_await async::sleep(9s);
  EXPECT_EQ(report(), "");
  co_await async::sleep(2s);
  // The labels were declared as reason, peer and come out sorted by key.
  EXPECT_EQ(report(),
            "quic:\n"
            "\tquic_accepted_count (count = 5)\n"
            "quic (peer=::1,reason=wrong type):\n"
            "\tquic_rejected (count = 2)\n"
            "sendrel:\n"
            "\tsendrel_streams (value = 2.5000)\n");

  accepted.increment();
  co_await async::sleep(10s);
  EXPECT_THAT(report(), testing::HasSubstr("quic_accepted_count (count = 6)"));
}

TEST(PrometheusBridge, TakesOnlyWhatCanBeCounted) {
  recorder->reset();
  // 2^64 is lowered to the largest 64-bit value, while the next double above it, 4096 more, is
  // left out.
  PrometheusBridge::copy(R"(# TYPE quic_a counter
quic_a{case="fraction"} 1.9
quic_a{case="negative"} -1
quic_a{case="infinite"} +Inf
quic_a{case="none"} NaN
quic_a{case="most"} 18446744073709551616
quic_a{case="too much"} 18446744073709555712
# TYPE quicker_a counter
quicker_a 1
# TYPE QUIC_a counter
QUIC_a 1
# TYPE quic_s summary
quic_s{quantile="0.5"} 1
quic_s_sum 1
quic_untyped 1
)");
  // A smaller total must leave the count at 1.
  PrometheusBridge::copy("# TYPE quic_a counter\nquic_a{case=\"fraction\"} 0\n");
  EXPECT_EQ(report(),
            "quic (case=fraction):\n\tquic_a (count = 1)\n"
            "quic (case=most):\n\tquic_a (count = 18446744073709551615)\n");
}

TEST(PrometheusBridge, TellsWhenItCannotRead) {
  events::Capture log("utilities::statistics");
  PrometheusBridge::copy("quic_a one");
  EXPECT_THAT(
      log.lines(),
      testing::ElementsAre(
          "WARN utilities::statistics::prometheus_compat: Failed to parse the metrics of the "
          "protocol stacks err=no value at line 1"));
}

}  // namespace
}  // namespace stats
