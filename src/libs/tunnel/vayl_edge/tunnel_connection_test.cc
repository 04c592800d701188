/*
 * Checks when a failed inner connection is replaced in place and when the error ends the tunnel
 * instead, using a fake edge. Connected makes the first connection through EdgeConnector;
 * fail_after() lets time pass and then reports an error, so each test controls the age that the
 * reconnect conditions look at.
 */
#include "vayl_edge/tunnel_connection.h"

#include <gmock/gmock.h>

#include "async/testing.h"
#include "stats/recorder.h"
#include "vayl_edge/fake_dialer.h"

namespace vayl_edge {
namespace {

using namespace std::chrono_literals;
using Failure = tunnel_protocol::TunnelConnectionError;

struct Connected {
  // Declared before the connection so that it outlives it: the connection keeps a reference to its
  // dialer.
  FakeDialer edge;
  ConnectorInputs inputs = FakeDialer::inputs(2);
  std::unique_ptr<TunnelConnection> connection;

  async::Task<> connect() {
    edge.answers = {{"v6:2", {}}};
    EdgeConnector connector({&edge}, inputs);
    std::ignore = co_await connector.run({});
    connection = connector.take_outcome().value();
    // Leaves only the handshakes of reconnects to be counted.
    edge.handshakes.clear();
  }

  // "reconnected", or the error that ends the tunnel.
  async::Task<std::string> fail_after(async::Duration age,
                                      std::optional<Failure> seen = Failure{Failure::SocketRecv}) {
    co_await async::sleep(age);
    auto outcome = co_await connection->maybe_reconnect_inner(seen);
    co_return outcome ? "reconnected" : outcome.error().to_debug();
  }
};

ASYNC_TEST(InnerReconnect, GoesToTheSameAddressSixTimesAfterFiveMinutesEach) {
  Connected tunnel;
  int told = 0;
  tunnel.inputs.parameters.update_source_address = [&](auto) {
    return ++told, error::IoResult<>();
  };
  co_await tunnel.connect();

  for (int round = 0; round < 6; ++round) {
    // A refusal leaves the connection's start as it is, so 299 s and 1 s more add up to the 300 s
    // that suffice.
    EXPECT_EQ(co_await tunnel.fail_after(299s), "SocketRecv");
    EXPECT_EQ(co_await tunnel.fail_after(1s), "reconnected");
    // The zero timeout shows that the notification was already waiting when the reconnect
    // returned.
    EXPECT_TRUE(
        co_await async::timeout(0s, tunnel.inputs.parameters.connection_changed->notified()));
  }
  // Old enough again, so it is the count that refuses the seventh.
  EXPECT_EQ(co_await tunnel.fail_after(300s), "SocketRecv");
  EXPECT_EQ(told, 6);
  EXPECT_THAT(tunnel.edge.handshakes, testing::Each(testing::StartsWith("v6:2")));
}

ASYNC_TEST(InnerReconnect, FollowsTheEndOfTheDriver) {
  Connected tunnel;
  co_await tunnel.connect();
  // Also ages the connection to 300 s, so that the failure below needs no wait.
  EXPECT_FALSE(co_await async::timeout(300s, tunnel.connection->driver_finished()));
  tunnel.edge.last_driver->send({});
  co_await tunnel.connection->driver_finished();
  EXPECT_EQ(co_await tunnel.fail_after(0s, std::nullopt), "reconnected");

  EXPECT_FALSE(co_await async::timeout(300s, tunnel.connection->driver_finished()));
  tunnel.edge.last_driver->send(std::unexpected(Failure{Failure::VnetRejected}));
  EXPECT_EQ(co_await tunnel.fail_after(1s), "VnetRejected") << "whatever the loop has seen";
  // The one handshake is that of the reconnect above; a rejection is refused before any dialing.
  EXPECT_EQ(tunnel.edge.handshakes.size(), 1u);
}

ASYNC_TEST(InnerReconnect, EndsTheTunnelWhereItCannotGoOnAsBefore) {
  Connected tunnel;
  co_await tunnel.connect();
  tunnel.edge.metal = "2f2";
  EXPECT_EQ(co_await tunnel.fail_after(300s), "SocketRecv");
  EXPECT_EQ(tunnel.connection->protocol().metal_info()->metal, "1f1");
  tunnel.edge.answers.clear();
  // No wait is needed: the abandoned attempt did not restart the connection's age.
  EXPECT_EQ(co_await tunnel.fail_after(0s), "HappyEyeballs(TimedOut)");

  Connected proxy;
  proxy.inputs.parameters.settings.tunnel_usage = edge_dialer::TunnelUsage::L4Proxy;
  co_await proxy.connect();
  EXPECT_EQ(co_await proxy.fail_after(300s), "SocketRecv");
}

ASYNC_TEST(TunnelConnection, RecordsEachInnerConnectionWhenItEnds) {
  auto recorder = std::make_shared<stats::StatisticsRecorder>();
  CO_ASSERT(stats::install(recorder));
  Connected tunnel;
  tunnel.inputs.parameters.settings.pmtud.emplace();
  co_await tunnel.connect();
  // Each value is compared with 1280: the first is no change, the others are an increase, a
  // decrease and an increase. Their sum is 1350 + 1200 + 1300 = 3850.
  for (int to : {1280, 1350, 1200, 1300})
    tunnel.connection->record_mtu_change(1280, std::uint16_t(to));
  EXPECT_EQ(co_await tunnel.fail_after(400s), "reconnected");
  co_await async::sleep(7s);
  tunnel.connection.reset();

  std::vector<std::string> recorded;
  for (const auto& each : recorder->export_statistics().statistics) {
    std::string name = each.name() + " " + each.labels().back().value + ": ";
    if (auto* counter = std::get_if<stats::CounterStat>(&each))
      recorded.push_back(name + std::to_string(counter->value));
    if (auto* samples = std::get_if<stats::HistogramStat>(&each))
      recorded.push_back(name + std::to_string(int(samples->sum)));
  }
  // The second inner connection saw no change, so it adds 0 to the histogram and lands in bucket
  // 0. Gauges are passed over above.
  EXPECT_THAT(recorded,
              testing::UnorderedElementsAre(
                  "conn_duration_s 0: 400", "conn_duration_s 1: 7",
                  "tunnel_mtu_changes increase: 2", "tunnel_mtu_changes decrease: 1",
                  "tunnel_mtu_values pmtu: 3850", "tunnel_mtu_changes_per_conn_hist pmtu: 3",
                  "inner_connections_by_tunnel_mtu_changes 3-4: 1",
                  "inner_connections_by_tunnel_mtu_changes 0: 1"));
}

}  // namespace
}  // namespace vayl_edge
