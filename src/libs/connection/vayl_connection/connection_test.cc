/*
 * Drives a VaylConnection in tunnel-only mode with a scripted tunnel in place of a real one, and
 * checks the outcome of a start together with the order in which the tunnel was called. A test
 * sets fields of TunnelOnly, which is the surroundings and the script in one, awaits start() and
 * then compares calls. The tunnel writes into that script through a reference, so the record
 * outlives the tunnel. The last test needs no connection and puts networks directly to
 * check_network().
 */
#include "vayl_connection/connection.h"

#include <gmock/gmock.h>

#include "async/testing.h"
#include "connection_config/test_surroundings.h"
#include "stats/recording.h"
#include "vayl_connection/components.h"

namespace vayl_connection {
namespace {

using namespace std::chrono_literals;
using async::Task;
using connection_config::TestSurroundings;
using connection_errors::VaylRuntimeError;
using connection_errors::VaylStartupError;
using settings::OperationMode;
using testing::ElementsAre;
using testing::HasSubstr;

// What the tunnel is to do, and what it was asked to do. Without breaks_after its task runs for 24
// hours, which for these tests means that it does not end by itself.
struct Script {
  std::optional<async::Duration> breaks_after = {};  // it has connected
  bool passes_check = true;
  std::vector<std::string> calls = {};
};

// The error returned here is the one that the connection hands out from get_next_task_map_error(),
// so a test can recognise GlissadeTimer as coming from this task.
Task<VaylRuntimeError> break_after(async::Duration delay) {
  co_await async::sleep(delay);
  co_return VaylRuntimeError{VaylRuntimeError::GlissadeTimer};
}

class ScriptedTunnel final : public tunnel_data_plane::TunnelDataPlane {
 public:
  // Keeps a reference, so the script has to outlive the tunnel. TunnelOnly ensures this: its
  // member connection is destroyed before its base Script.
  explicit ScriptedTunnel(Script& script) : script_(script) {}

  Task<StartupResult<tunnel_data_plane::TunnelConnectionInfo>> connect(
      tunnel_data_plane::ConnectParameters parameters) override {
    // The MTU becomes part of the record, so "connect 1280" also checks the value that the
    // connection passes on.
    script_.calls.push_back("connect " + std::to_string(parameters.mtu));
    // Spawned before the second that connecting takes, so the delay counts from the beginning of
    // connect(). With 0s the task has ended by the time connect() returns; with 1min it has about
    // 59 seconds left.
    tasks_.spawn("loop", break_after(script_.breaks_after.value_or(24h)));
    // Leaves a window in which a start can be cancelled; the cancellation test does so after
    // 500ms.
    co_await async::sleep(1s);
    co_return {};
  }
  Task<StartupResult<>> run_connectivity_postcheck() override {
    script_.calls.push_back("check");
    if (script_.passes_check) co_return {};
    co_return std::unexpected(
        VaylStartupError{VaylStartupError::FailedConnectivityCheck,
                         daemon_status::ConnectivityCheckFailureReason::HostUnreachable});
  }
  connection_config::ComponentTasks& component_task_map() override { return tasks_; }
  // Not a coroutine, so "stop" is recorded at the call itself, before the returned task is
  // awaited.
  Task<> stop() override {
    script_.calls.push_back("stop");
    return tasks_.logging_shutdown("Tunnel");
  }

  Task<std::optional<vayl_stats::VaylStats>> vayl_stats() override { co_return {}; }
  std::optional<edge::MetalInfo> metal_info() const override { return {}; }
  std::optional<ip::SocketAddress> connected_peer() const override { return {}; }
  std::optional<ip::Address> current_local_endpoint() const override { return {}; }
  std::optional<std::string> tunnel_name() const override { return {}; }
  std::vector<ip::Network> exclude_addrs() const override { return {}; }
  Task<std::optional<ConnectionLogState>> set_connection_log(ConnectionLogState) override {
    co_return {};
  }
  Task<std::optional<bool>> flush_connection_log() override { co_return {}; }
  Task<bool> set_frequent_connection_stats(bool) override { co_return false; }

 private:
  Script& script_;
  connection_config::ComponentTasks tasks_;
};

// A start uses the settings, token and context as they are at that moment, so tests change them
// first. The connection is declared last and is therefore destroyed first, while the script and
// the surroundings still exist.
struct TunnelOnly : TestSurroundings, Script {
  // Makes a new connection with a new tunnel on each call, replacing the previous one. The script
  // is kept, so calls goes on growing over several starts.
  Task<VaylConnectionStart> start() {
    settings.operation_mode = OperationMode::TunnelOnly;
    connection.emplace(config(), Components{.tunnel = std::make_unique<ScriptedTunnel>(*this)});
    return connection->start({.registration = std::make_shared<registration::Registration>(),
                              .captive_portal_fw_until = {},
                              .dns_log_sender = async::BroadcastSender<dns_log::DnsLogEntry>(1),
                              .attempt_context = context},
                             token);
  }

  async::CancellationToken token;
  connect_attempt::ConnectionAttemptContext context;
  std::optional<VaylConnection> connection;
};

// The loop task ends one minute after connecting began. The first wait gives up after 1s and finds
// nothing; the second still gets the error, so an abandoned wait does not lose it. After stop() no
// task is left, which is reported as EmptyTaskMap instead of waiting for good.
ASYNC_TEST(Connection, RunsUntilATaskOfAComponentEnds) {
  TunnelOnly mac;
  mac.breaks_after = 1min;
  EXPECT_TRUE(std::holds_alternative<Started>(co_await mac.start()));
  EXPECT_FALSE(co_await async::timeout(1s, mac.connection->get_next_task_map_error()));
  EXPECT_EQ((co_await mac.connection->get_next_task_map_error()).kind,
            VaylRuntimeError::GlissadeTimer);
  co_await mac.connection->stop();
  EXPECT_THAT(mac.calls, ElementsAre("connect 1280", "check", "stop"));
  EXPECT_EQ((co_await mac.connection->get_next_task_map_error()).kind,
            VaylRuntimeError::EmptyTaskMap);
}

// The loop task ends during the second of connecting. With the check disabled, start() itself has
// to notice this, and it stops the tunnel before it returns the error: the test does not call
// stop().
ASYNC_TEST(Connection, DoesNotStartWithAComponentThatHasEndedMeanwhile) {
  TunnelOnly mac;
  mac.breaks_after = 0s;
  mac.settings.disable_connectivity_checks = true;
  EXPECT_EQ(std::get<VaylStartupError>(co_await mac.start()).kind, VaylStartupError::IoError);
  EXPECT_THAT(mac.calls, ElementsAre("connect 1280", "stop"));
}

// The first start is cancelled halfway through connecting and leaves "connect 1280" and "stop".
// The token stays cancelled, so the second start does not get as far as connecting, yet it still
// stops its tunnel, which gives the second "stop".
ASYNC_TEST(Connection, IsStoppedWhenItsStartIsCancelled) {
  TunnelOnly mac;
  auto starting = async::spawn("start", mac.start());
  co_await async::sleep(500ms);
  mac.token.cancel();
  EXPECT_TRUE(std::holds_alternative<Cancelled>((co_await starting.wait()).value()));
  EXPECT_TRUE(std::holds_alternative<Cancelled>(co_await mac.start()));
  EXPECT_THAT(mac.calls, ElementsAre("connect 1280", "stop", "stop"));
}

ASYNC_TEST(Connection, HasTheNetworksNewResolversReachedOnTheirLink) {
  TunnelOnly mac;
  co_await mac.start();
  network_info::NetworkInfo renewed = mac.network.value();
  renewed.v4_ifaces[0].network = {{192, 168, 1, 0}, 24};
  renewed.dns_servers = {{{192, 168, 1, 53}, 53}, {{192, 0, 2, 1}, 53}};
  // Gives the firewall a policy that denies by default, on top of which the resolver's rule can
  // appear. Neither this nor the reapplying is awaited, hence the wait for settled() before the
  // rules are read.
  firewall::FirewallTransactionBuilder()
      .start({}, firewall::CatchAllPolicy::Deny)
      .fire_and_forget(mac.firewall.commander());
  mac.connection->reapply_dns_and_fallbacks(
      network_info::classify_changes(mac.network.value(), renewed));
  co_await mac.firewall.settled();
  EXPECT_THAT(mac.firewall.filter().rules(),
              AllOf(HasSubstr("192.168.1.53 port = 53"), testing::Not(HasSubstr("192.0.2.1"))));
}

ASYNC_TEST(Connection, CountsAFailedCheckBehindAPortal) {
  using connect_attempt::AttemptFacts;
  using Stage = connect_attempt::ConnectAttemptStage;
  stats::Recording recording;
  TunnelOnly mac;
  mac.passes_check = false;
  // The label "failed-component" is written only if this fact is known.
  mac.context.set(&AttemptFacts::last_attempted_component,
                  connect_attempt::AttemptedComponent::Tunnel);
  // At this stage no portal has been met, so record_stats() returns before it counts the failure.
  mac.context.set(&AttemptFacts::last_stage, Stage{Stage::NoCaptivePortalDetected});
  EXPECT_EQ(std::get<VaylStartupError>(co_await mac.start()).kind,
            VaylStartupError::FailedConnectivityCheck);
  EXPECT_THAT(recording.text(), testing::Not(HasSubstr("conn_failure")));

  mac.context.set(&AttemptFacts::last_stage, Stage{Stage::DetectedCaptivePortal, 1});
  co_await mac.start();
  for (auto word : {"conn_failure", "tunnel_only", "detected", "failed-component"})
    EXPECT_THAT(recording.text(), HasSubstr(word));

  // passes_check is still false, so this start succeeds only because the check is not run.
  mac.settings.disable_connectivity_checks = true;
  EXPECT_TRUE(std::holds_alternative<Started>(co_await mac.start()));
}

TEST(CheckNetwork, RefusesWhatTheSettingsRuleOutExceptForTheProxy) {
  settings::GlobalConfiguration settings;
  // Gives the kind of the refusal, or nullopt if the network is accepted.
  auto refusal = [&](const network_info::NetworkInfo& network) {
    auto checked = check_network(network, settings);
    return checked ? std::nullopt : std::optional(checked.error().kind);
  };
  // The default network has no interfaces; captive differs from it just by its flag, and that is
  // enough to be accepted. The network both is the Wi-Fi network with an Ethernet interface added.
  network_info::NetworkInfo none, captive, home = TestSurroundings::wifi("Home"), both = home;
  captive.captive_network = true;
  both.v6_ifaces.emplace_back().kind = machine::Ethernet{};

  EXPECT_EQ(refusal(none), VaylStartupError::NoNetwork);
  EXPECT_EQ(refusal(captive), std::nullopt);
  settings.disable_for_ethernet = true;
  EXPECT_EQ(refusal(both), VaylStartupError::DisabledForEthernet);
  EXPECT_EQ(refusal(home), std::nullopt);
  settings.disable_for_networks = {"Home"};
  EXPECT_EQ(refusal(home), VaylStartupError::DisabledForNetwork);
  // The network is now ruled out by its name and by its kind, and the kind is what gets reported.
  settings.disable_for_wifi = true;
  EXPECT_EQ(refusal(home), VaylStartupError::DisabledForWiFi);
  // Proxy mode lifts the three settings made above, though a missing network is still refused.
  settings.operation_mode = OperationMode::VaylProxy;
  EXPECT_EQ(refusal(both), std::nullopt);
  EXPECT_EQ(refusal(none), VaylStartupError::NoNetwork);
}

}  // namespace
}  // namespace vayl_connection
