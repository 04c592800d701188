/*
 * Runs the actor on a test bus and looks at its effect on the timeouts of the process, not at the
 * actor itself. The tests send the messages that other actors would send, then sleep for a
 * millisecond so that the actor can handle them; longer sleeps let rounds of probes go by. Daemon
 * holds the bus, the actor and the outcome that the probes report.
 */
#include "actor_dynamic_timeouts/dynamic_timeouts_actor.h"

#include <gmock/gmock.h>

#include "async/testing.h"
#include "async/watch.h"
#include "bus/send.h"
#include "bus/testing.h"
#include "dynamic_timeouts/dynamic_timeouts.h"
#include "settings/global_configuration.h"

namespace actor_dynamic_timeouts {
namespace {

using namespace std::chrono_literals;
using async::Task;
using dynamic_timeouts::is_high_timeouts_enabled;
using dynamic_timeouts::TimeoutKind;
using network_info::NetworkChangeDisposition;

// The two excluded addresses become the targets of the probes. Of the overrides the first is
// expected to give 5 s, from 5000 milliseconds; the second, in capitals, is no known name and has
// to be ignored.
settings::SharedConfiguration configured(bool high) {
  settings::GlobalConfiguration configuration;
  configuration.organization = settings::Organization{"acme"};
  configuration.anycast_split_ips.always_exclude = {ip::Address(192, 0, 2, 1),
                                                    ip::Address(192, 0, 2, 2)};
  configuration.high_timeouts_enabled = high;
  configuration.dynamic_timeout_overrides = {{"api_request", {5000, std::nullopt}},
                                             {"API_REQUEST", {1, 1}}};
  return std::make_shared<settings::GlobalConfiguration>(std::move(configuration));
}

Task<> change_network(std::vector<NetworkChangeDisposition> dispositions) {
  co_await bus::send_update(network_info::NetworkInfoChanged{{std::move(dispositions), {}, {}}});
  co_await async::sleep(1ms);
}

Task<> show(daemon_status::DaemonStatus status) {
  co_await bus::send_update(daemon_status::StatusChanged{std::move(status)});
  co_await async::sleep(1ms);
}

struct Daemon {
  // The second target never answers.
  static Task<LatencyWatch::Outcome> probe(ip::SocketAddress target,
                                           const LatencyWatch::Outcome* result) {
    // So each round has one failed probe, and is judged by the other alone.
    if (target.address == ip::Address(192, 0, 2, 2)) co_return std::nullopt;
    co_return *result;
  }

  Daemon() {
    bus.add<DynamicTimeoutsActor>(
        async::watch(configured(false)).receiver,
        [this](ip::SocketAddress target) { return probe(target, &result); });
    bus.start();
  }

  // The probes read this through a pointer when they run, so a test can change it between rounds.
  // It stands before the bus in order to outlive it, and with it the actor.
  LatencyWatch::Outcome result;
  bus::TestBus bus;
};

ASYNC_TEST(DynamicTimeouts, AreHighUntilTheMacIsOnAnotherNetwork) {
  Daemon daemon;
  co_await async::sleep(1ms);
  EXPECT_FALSE(is_high_timeouts_enabled());
  EXPECT_EQ(dynamic_timeouts::get(TimeoutKind::api_request), 5s);

  using namespace daemon_status;
  co_await bus::send_update(NetworkHealthChanged{NetworkDegraded{9, 300}});
  // A healthy network must not take back what the degraded one has caused.
  co_await bus::send_update(NetworkHealthChanged{NetworkHealthy{}});
  co_await async::sleep(1ms);
  EXPECT_TRUE(is_high_timeouts_enabled());
  // A change of the IPv4 interface alone does not count as another network.
  co_await change_network({NetworkChangeDisposition::Ipv4PrimaryInterfaceChanged});
  EXPECT_TRUE(is_high_timeouts_enabled());
  co_await change_network({NetworkChangeDisposition::PrimaryInterfacesChanged});
  EXPECT_FALSE(is_high_timeouts_enabled());

  co_await bus::send(CaptivePortalDetected{});
  co_await async::sleep(1ms);
  EXPECT_TRUE(is_high_timeouts_enabled());
  // Both in one update: the change of network wins over the portal.
  co_await change_network({NetworkChangeDisposition::CaptiveNetworkDetected,
                           NetworkChangeDisposition::PrimaryInterfacesChanged});
  EXPECT_FALSE(is_high_timeouts_enabled());

  // What the settings ask for has to survive a change of network.
  co_await bus::send_update(settings_manager::SettingsChanged{configured(true)});
  co_await change_network({NetworkChangeDisposition::PrimaryInterfacesChanged});
  EXPECT_TRUE(is_high_timeouts_enabled());
}

// The checks of a start are over before the health of its connection is measured.
ASYNC_TEST(DynamicTimeouts, AreHighAfterTwoStartsThatMayHaveBeenTooSlowUntilOneSucceeds) {
  using namespace daemon_status;
  using Reason = ConnectivityCheckFailureReason;
  Daemon daemon;
  // A wrong date does not count, so after the next failure the count is one and not two.
  co_await show(Unable{ConnectivityCheckFailed{Reason::WrongDate}});
  co_await show(Unable{ConnectivityCheckFailed{Reason::Unknown}});
  EXPECT_FALSE(is_high_timeouts_enabled());
  // A new attempt in between does not break the run of failures.
  co_await show(Connecting{});
  co_await show(Unable{ConnectivityCheckFailed{Reason::Unknown}});
  EXPECT_TRUE(is_high_timeouts_enabled());
  // Neither a disconnect nor another attempt ends the high timeouts; only the connection does.
  co_await show(Disconnected{Manual{}});
  co_await show(Connecting{});
  EXPECT_TRUE(is_high_timeouts_enabled());
  co_await show(Connected{});
  EXPECT_FALSE(is_high_timeouts_enabled());

  for (int i = 0; i < 2; ++i)
    co_await show(Unable{ConnectivityCheckFailed{Reason::HostUnreachable}});
  co_await change_network({NetworkChangeDisposition::PrimaryInterfacesChanged});
  EXPECT_FALSE(is_high_timeouts_enabled());
}

ASYNC_TEST(DynamicTimeouts, AreHighWhileTheServiceIsFarAway) {
  Daemon daemon;
  // The round trip is one microsecond over its limit while the handshake is quick: one of the two
  // is enough to be slow.
  daemon.result = {300'001, 10};
  // Rounds run at 120 and 240 seconds, which makes two slow ones, one fewer than needed.
  co_await async::sleep(241s);
  EXPECT_FALSE(is_high_timeouts_enabled());
  daemon.result = std::nullopt;  // a round without a result says nothing
  co_await async::sleep(120s);
  EXPECT_FALSE(is_high_timeouts_enabled());
  // No round trip this time, and a handshake one microsecond over. The round at 480 seconds is the
  // third slow one, as the empty round at 360 has kept the streak; the deadline is then 1020.
  daemon.result = {std::nullopt, 400'001};
  co_await async::sleep(120s);
  EXPECT_TRUE(is_high_timeouts_enabled());
  // Exactly at both limits is still fast. Fast rounds end the streak but not the high timeouts, so
  // these last at 1011 seconds and are over at 1021.
  daemon.result = {300'000, 400'000};
  co_await async::sleep(530s);
  EXPECT_TRUE(is_high_timeouts_enabled());
  co_await async::sleep(10s);
  EXPECT_FALSE(is_high_timeouts_enabled());
}

}  // namespace
}  // namespace actor_dynamic_timeouts
