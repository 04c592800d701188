#include "dns_proxy/health.h"

#include <gmock/gmock.h>

#include "async/testing.h"
#include "stats/recording.h"

namespace dns_proxy {
namespace {

using namespace std::chrono_literals;

TEST(DohHealthTracker, IsDegradedWhenMostOutcomesAreTimeoutsOfConnecting) {
  for (auto [connecting, asking, answered, verdict] :
       std::initializer_list<std::tuple<int, int, int, const char*>>{
           {0, 0, 0, "Healthy"},
           {4, 0, 1, "Degraded(HighL4TimeoutRatio(0.8))"},
           {3, 0, 1, "Healthy"},
           {3, 1, 0, "Healthy"},
           {1, 0, 0, "Degraded(HighL4TimeoutRatio(1.0))"}}) {
    DohHealthTracker tracker;
    while (connecting--) tracker.record_timeout(ErrorSource::Establishment);
    while (asking--) tracker.record_timeout(ErrorSource::Query);
    while (answered--) tracker.record_success();
    EXPECT_EQ(tracker.health_status().to_debug(), verdict);
  }
}

async::Task<error::Result<>> probe(bool works) {
  co_return works ? error::Result<>() : std::unexpected("no answer");
}

async::Task<> fail_for(DohHealthTracker tracker, int minutes) {
  while (minutes--) {
    tracker.record_timeout(ErrorSource::Establishment);
    co_await async::sleep(60s);
  }
  co_await async::sleep(60s);
}

// The number of periods, and their seconds in all.
std::pair<std::uint64_t, double> periods(const stats::Recording& recording) {
  for (const auto& statistic : recording.recorder().export_statistics().statistics) {
    if (auto* histogram = std::get_if<stats::HistogramStat>(&statistic))
      return {histogram->count, histogram->sum};
  }
  return {};
}

ASYNC_TEST(HealthMonitor, MeasuresFromTheFirstFailedProbeInPiecesOfTenMinutes) {
  stats::Recording recording;
  DohHealthTracker tracker;
  bool works = true;
  auto monitor = async::spawn(
      "monitor", monitor_proxy_health(600s, 60s, tracker, settings::DnsMode::DnsOverHttps,
                                      [&] { return probe(works); }));
  co_await async::sleep(30s);

  co_await fail_for(tracker, 3);
  EXPECT_THAT(periods(recording), testing::Pair(0, 0));
  works = false;
  co_await fail_for(tracker, 4);
  EXPECT_THAT(periods(recording), testing::Pair(1, 240));
  co_await fail_for(tracker, 13);
  EXPECT_THAT(periods(recording), testing::Pair(3, 240 + 600 + 120));
}

}  // namespace
}  // namespace dns_proxy
