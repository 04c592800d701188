/*
 * Feeds the monitor made-up counters and statuses and checks which verdicts it returns and which
 * spans it logs. The counters are running totals, so each expected verdict follows from the
 * difference between two neighbouring calls. The limits at work are the defaults, which the cases
 * place at 5 % loss and 250 ms.
 */
#include "actor_network_monitor/health_monitor.h"

#include <gmock/gmock.h>

#include "async/testing.h"
#include "events/capture.h"

namespace actor_network_monitor {
namespace {

using namespace std::chrono_literals;
using namespace daemon_status;
using vayl_stats::MasqueTunnelStats;
using vayl_stats::TunnelConnectionProtocol;

// An empty string means that the monitor had nothing new to tell.
std::string shown(const std::optional<NetworkHealthMonitor::Verdict>& verdict) {
  if (!verdict) return "";
  return std::holds_alternative<NetworkHealthy>(*verdict) ? "healthy" : "degraded";
}

// Counters of a connection that has sent so much and lost so much of it.
MasqueTunnelStats counted(std::uint64_t sent, std::uint64_t lost, std::int64_t rtt_us = 20'000) {
  return {.upstream = {.rtt_us = rtt_us, .bytes_sent = sent, .bytes_lost = lost}};
}

ASYNC_TEST(NetworkHealth, IsToldOnceUntilItTurns) {
  NetworkHealthMonitor monitor;
  monitor.on_status(Connected{});
  EXPECT_EQ(shown(monitor.on_masque_stats(counted(1000, 0))), "healthy");
  EXPECT_EQ(shown(monitor.on_masque_stats(counted(2000, 49))), "");
  // 99 - 49 lost of 3000 - 2000 sent is exactly 5 %, which is already degraded; the 4.9 % before
  // it was not.
  EXPECT_EQ(shown(monitor.on_masque_stats(counted(3000, 99))), "degraded");
  // The verdict itself comes back with the status.
  monitor.on_status(Connected{NetworkDegraded{5, 20}, std::nullopt});
  EXPECT_EQ(shown(monitor.on_masque_stats(counted(4000, 399))), "");
  EXPECT_EQ(shown(monitor.on_masque_stats(counted(5000, 399))), "healthy");
  EXPECT_EQ(shown(monitor.on_masque_stats(counted(6000, 399, 250'000))), "degraded");
  // Nothing was sent since the last sample, so the loss is not a number and only the 249 ms count.
  // The next round trip is 2^32 ms, one more than fits, and is taken as 0.
  EXPECT_EQ(shown(monitor.on_masque_stats(counted(6000, 399, 249'999))), "healthy");
  EXPECT_EQ(shown(monitor.on_masque_stats(counted(6000, 399, 4294967296000))), "");

  // A new connection is judged anew.
  monitor.on_status(Connecting{});
  monitor.on_status(Connected{});
  // Healthy was also the last verdict of the old connection; it is told again because the new one
  // cleared it.
  EXPECT_EQ(shown(monitor.on_masque_stats(counted(10, 0))), "healthy");
  monitor.on_status(Disconnected{});
  EXPECT_EQ(shown(monitor.on_masque_stats(counted(10, 9))), "");
  co_return;
}

ASYNC_TEST(NetworkHealth, TakesTheOtherProtocolsFromTheirConnection) {
  NetworkHealthMonitor monitor;
  using P = TunnelConnectionProtocol;
  auto tell = [&](P protocol, std::optional<float> loss, std::optional<std::uint32_t> latency) {
    return shown(monitor.on_connection_stats(
        {.protocol = protocol, .estimated_loss = loss, .estimated_latency_ms = latency}));
  };
  EXPECT_EQ(tell(P::Http3, 1, 1000), "");
  EXPECT_EQ(tell(P::Wireguard, std::nullopt, std::nullopt), "healthy");
  EXPECT_EQ(tell(P::Http2, 0.05, 1), "degraded");
  // Still degraded, now by latency instead of loss, so there is nothing to tell.
  EXPECT_EQ(tell(P::Http2, 0, 250), "");
  EXPECT_EQ(tell(P::Wireguard, 0.049, 249), "healthy");
  co_return;
}

ASYNC_TEST(NetworkHealth, IsLoggedForFourSpansOfTime) {
  NetworkHealthMonitor monitor;
  auto logged = [&](std::uint64_t sent) {
    events::Capture log("vayl-network-health-stats");
    monitor.on_masque_stats(counted(sent, sent / 10));
    return log.lines().at(0);
  };
  // A single sample is logged under 15s by its totals. Three seconds later there are two, but the
  // older is too young for the tolerance of any span, so the list is empty.
  EXPECT_THAT(logged(0), testing::HasSubstr("15s"));
  co_await async::sleep(3s);
  EXPECT_THAT(logged(10), testing::HasSubstr("interval_stats=[]"));
  // 400 samples a second apart reach back beyond five minutes, so each span finds one to compare
  // with.
  for (std::uint64_t sent = 10; sent <= 4000; sent += 10) {
    co_await async::sleep(1s);
    logged(sent);
  }
  EXPECT_THAT(logged(5000), testing::ContainsRegex("15s.*1m.*2m.*5m"));
}

}  // namespace
}  // namespace actor_network_monitor
