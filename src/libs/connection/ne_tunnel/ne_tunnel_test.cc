// The parts of the tunnel, with the test in the actor's place. The whole is in the scenarios.

#include "ne_tunnel/ne_tunnel.h"
#include "async/testing.h"
#include "bus/testing.h"
#include "connection_config/test_surroundings.h"
#include "connection_errors/dns_only_failure.h"
#include "ne_tunnel/dns_writers.h"
#include "ne_tunnel/ne_connect.h"
#include "ne_tunnel/route_updater.h"

namespace ne_tunnel {
namespace {

using namespace std::chrono_literals;
using namespace extension_commands;
using namespace packet_tunnel_types;
using async::Task;
using connection_errors::VaylRuntimeError;
using Error = NetworkExtensionConnectError;
using Result = NetworkExtensionRequestResult;
using Status = PacketTunnelStartStatus;

// Plays the actor for one attempt. begin() returns once the attempt has sent its StartTunnel, so
// whatever a test reports next falls within that run.
struct Attempting {
  Attempting() { bus.start(); }

  Task<> begin() {
    running = async::spawn("attempt", attempt.run({}));
    co_await starts.receive();
  }
  void report(ProviderState state) { cycle.senders().report_state(cycle.id(), state); }

  // Registered while the members are initialised, and so before the constructor's body starts the
  // bus. The order of bus, starts, cycle and attempt has to stay, as each uses one before it.
  bus::TestBus bus;
  async::Receiver<StartTunnel> starts = bus.listen<StartTunnel>();
  ProviderCycle cycle;
  // The channel's receiver dies with the temporary, so the stages passed on are heard by nobody.
  NeConnectAttempt attempt{cycle,
                           {},
                           daemon_status::ConnectingStatusUpdater(
                               async::unbounded_channel<daemon_status::ConnectionStatus>().sender),
                           {}};
  async::TaskHandle<std::expected<void, connect_attempt::AttemptFailure>> running;
};

ASYNC_TEST(NeConnectAttempt, HasThirtySecondsFromTheLastStartOfTheConfiguration) {
  Attempting test;
  async::Instant began = async::now();
  co_await test.begin();
  test.cycle.senders().report_start_status({Status::Started});
  co_await async::sleep(20s);
  // Starting takes back the 20 seconds counted so far. The next Started comes at 20 + 100 = 120
  // seconds and gets a full 30, which makes 150.
  test.cycle.senders().report_start_status({Status::Starting});
  co_await async::sleep(100s);
  test.cycle.senders().report_start_status({Status::Started});
  co_await test.running.wait();
  EXPECT_EQ(async::now() - began, 150s);
  EXPECT_EQ(test.attempt.outcome().error().kind, Error::DeadlineElapsed);

  // The start status is still Started, but now the extension reports Connecting, so running out of
  // time is blamed on the edge and not on the start.
  co_await test.begin();
  test.report(Connecting{});
  co_await test.running.wait();
  EXPECT_EQ(test.attempt.outcome().error().kind, Error::EdgeConnectTimedOut);
}

ASYNC_TEST(NeConnectAttempt, GivesUpAnExtensionThatTwiceDoesNotBeginToConnect) {
  Attempting test;
  test.cycle.senders().report_start_status({Status::Started});
  // Started is reported once, before both runs, and no state follows. The first timeout may be
  // retried; the second in a row is unrecoverable.
  for (bool is_last : {false, true}) {
    co_await test.begin();
    auto failure = (co_await test.running.wait()).value().error();
    EXPECT_TRUE(failure.is_timeout);
    EXPECT_EQ(failure.is_unrecoverable, is_last);
  }
}

ASYNC_TEST(NeConnectAttempt, IsNotEndedByTheFailureOfTheRunBefore) {
  Attempting test;
  co_await test.begin();
  test.report(Failed{PacketTunnelFailureReason::ConnectFailed});
  co_await test.running.wait();
  EXPECT_EQ(test.attempt.outcome().error().kind, Error::EdgeConnectFailed);

  // Failed is still the latest state when this run begins, and must not count against it.
  co_await test.begin();
  // Text that cannot be decoded must not end the run either. The pause gives a run that ends
  // wrongly the time to do so before Connected arrives.
  test.cycle.senders().report_connection_status(test.cycle.id(), "no JSON");
  co_await async::sleep(1s);
  test.report(Connected{});
  co_await test.running.wait();
  EXPECT_TRUE(test.attempt.outcome());

  // Once connected, a further run succeeds without another StartTunnel; the timeout shows that
  // none was sent.
  EXPECT_TRUE(co_await test.attempt.run({}));
  EXPECT_FALSE(co_await async::timeout(1s, test.starts.receive()));
}

ASYNC_TEST(NeTunnel, IsStartedAgainByTheSystemAlsoWhereTheSwitchIsLockedAndWasNeverSet) {
  bus::TestBus bus;
  auto cycles = bus.listen<BeginConnectCycle>();
  bus.start();
  connection_config::TestSurroundings around;
  // Only the lock is set and the switch itself is left alone, yet on_demand has to be true.
  around.settings.switch_locked = true;
  NeTunnel tunnel(around.config(), around.registration);
  auto registration = std::make_shared<registration::Registration>(around.registration);
  // Left unfinished, since the first message is all that the test needs. The handle is declared
  // after the tunnel and is therefore destroyed before it.
  auto connecting = async::spawn_local("connect", tunnel.connect({registration, {}}));
  EXPECT_TRUE((co_await cycles.receive())->configuration.on_demand);
}

ASYNC_TEST(ProviderLoss, KeepsTheReasonsThatTheControllerActsOn) {
  ProviderCycle cycle;
  // Reports first and subscribes afterwards, so the state is there from the start. An empty result
  // means that a second went by without a loss.
  auto loss = [&](ProviderState state) {
    cycle.senders().report_state(cycle.id(), state);
    return async::timeout(1s, provider_loss(cycle.senders().subscribe_state(),
                                            cycle.senders().subscribe_connection_status()));
  };
  // Connecting is no loss. Of the failures, VnetRejected keeps a kind of its own, while Timeout
  // becomes a plain disconnect.
  EXPECT_FALSE(co_await loss(Connecting{}));
  EXPECT_EQ((co_await loss(Failed{PacketTunnelFailureReason::VnetRejected}))->kind,
            VaylRuntimeError::TunnelError);
  EXPECT_EQ((co_await loss(Failed{PacketTunnelFailureReason::Timeout}))->kind,
            VaylRuntimeError::NetworkExtensionDisconnected);
}

// The extension takes a second for each document.
struct Updating {
  Updating() {
    bus.fake(std::function<Task<Result>(UpdateNetworkExtensionSettings)>(
        std::bind_front(&Updating::take, this)));
    bus.start();
  }
  // The answer is read after the second has passed, so a test can still change it while an update
  // is under way.
  Task<Result> take(UpdateNetworkExtensionSettings update) {
    documents.emplace_back(update.registration.reveal());
    co_await async::sleep(1s);
    co_return answer;
  }

  Result answer = Result::Succeeded;
  std::vector<std::string> documents;
  bus::TestBus bus;
  async::UnboundedChannel<SettingsWrite> writes = async::unbounded_channel<SettingsWrite>();
  PacketTunnelSettingsUpdater updater{writes.sender};
  // Comes last because it moves the receiver out of writes, after the updater has taken the
  // sender.
  async::TaskHandle<VaylRuntimeError> writer =
      async::spawn("writer", apply_writes({}, std::move(writes.receiver), {}));
};

ASYNC_TEST(SettingsUpdater, SendsOnlyNewsAndForgetsWhatWasRefused) {
  Updating test;
  const std::vector<std::string> corp = {"corp.example"};
  test.answer = Result::Failed;
  EXPECT_FALSE(co_await test.updater.replace_dns({}, corp));
  // Equals what the extension already has, as the update before was refused. It succeeds without
  // being sent, hence still one document.
  EXPECT_TRUE(co_await test.updater.replace_dns({}, {}));
  EXPECT_EQ(test.documents.size(), 1u);

  test.answer = Result::Succeeded;
  EXPECT_TRUE(co_await test.updater.replace_split_routes(ExcludeRoutes{}));
  // The refused domain must not slip in with an update of the routes.
  EXPECT_FALSE(test.documents.back().contains("corp.example"));
  EXPECT_TRUE(co_await test.updater.replace_dns({}, corp));
  // The DNS update carries the routes accepted before it, since each update holds the whole
  // document.
  EXPECT_TRUE(test.documents.back().contains("\"exclude\""));

  // Drops the writer's task. A write must then fail instead of waiting for an answer that cannot
  // come.
  test.writer = {};
  EXPECT_FALSE(co_await test.updater.replace_dns({}, {}));
}

ASYNC_TEST(RouteUpdater, FoldsAddressesIntoOneUpdateAndTellsThoseWhoWaitOfAFailure) {
  Updating test;
  split_tunnel::TunnelRouting routing;
  routing.mode = decltype(routing.mode)::Include;
  NeRouteUpdater updater({}, routing, ip::Address(192, 0, 2, 1), test.updater,
                         async::watch(split_tunnel::IpRange()).sender);
  // Fetched before the updater is moved into its task; the test acts through it from here on.
  auto routes = updater.route_manager();
  auto following =
      async::spawn("routes", NeRouteUpdater::follow_resolved_hosts(std::move(updater)));

  // The first document leaves with .10 and takes a second. The other three addresses come 100, 200
  // and 300 ms later, while it is under way, and share the second document.
  for (std::uint8_t host : {10, 20, 30, 40}) {
    EXPECT_TRUE(routes->include_in_tunnel(ip::Address(198, 51, 100, host)));
    co_await async::sleep(100ms);
  }
  EXPECT_TRUE(co_await routes->route_update_barrier());
  EXPECT_EQ(test.documents.size(), 2u);
  EXPECT_TRUE(test.documents.back().contains("198.51.100.40"));

  test.answer = Result::Unanswered;
  // Accepting an address says nothing of its delivery, so this is still true. The failure shows at
  // the barrier, and it also ends the following task with an error.
  EXPECT_TRUE(routes->include_in_tunnel(ip::Address(198, 51, 100, 50)));
  auto waited = co_await routes->route_update_barrier();
  EXPECT_TRUE(!waited && waited.error().to_text().contains("route update failed"));
  EXPECT_EQ((co_await following.wait())->kind,
            VaylRuntimeError::NetworkExtensionSettingsUpdateFailed);
}

struct Installing {
  Installing() { bus.start(); }

  // Returns the senders from the message that opens the cycle, with which the test reports as the
  // extension would.
  Task<NeConnectSenders> begin() {
    running = async::spawn("install", session.install({}, {}));
    co_return (co_await cycles.receive())->senders;
  }

  bus::TestBus bus;
  async::Receiver<BeginConnectCycle> cycles = bus.listen<BeginConnectCycle>();
  DnsOnlySession session{ip::Address(172, 16, 0, 2), ip::Address(0xfd00, 0, 0, 0, 0, 0, 0, 2),
                         true};
  async::TaskHandle<error::Result<>> running;
};

ASYNC_TEST(DnsOnlySession, HearsAtOnceThatTheExtensionHasFailed) {
  for (ProviderState state : {ProviderState(Failed{PacketTunnelFailureReason::SetupFailed}),
                              ProviderState(Disconnected{})}) {
    Installing test;
    NeConnectSenders senders = co_await test.begin();
    senders.report_start_status({Status::Started});
    senders.report_state(senders.connect_cycle_id(), state);
    // One second is far below the 30 that a started configuration is given, so a result in time
    // must come from the reported state.
    auto installed = co_await async::timeout(1s, test.running.wait());
    CO_ASSERT(installed && *installed);
    const auto* failure = (*installed)->error().as<connection_errors::DnsOnlySessionFailure>();
    EXPECT_TRUE(failure && !failure->error.connect.is_timeout());
  }
}

ASYNC_TEST(DnsOnlySession, TellsWhyItCannotStartAndIsNotLostOnceWithdrawn) {
  Installing test;
  NeConnectSenders senders = co_await test.begin();
  // The configuration's own failure ends the installation, with no state reported at all.
  senders.report_start_status({Status::Failed});
  auto installed = (co_await test.running.wait()).value();
  const auto* failure = installed.error().as<connection_errors::DnsOnlySessionFailure>();
  EXPECT_TRUE(failure && failure->error.connect.kind == Error::PacketTunnelCannotStart);

  senders.report_state(senders.connect_cycle_id(), Disconnected{});
  EXPECT_TRUE(co_await async::timeout(1s, test.session.loss()));
  co_await test.session.withdraw();
  // The state is still Disconnected, but after withdraw() it no longer counts as a loss.
  EXPECT_FALSE(co_await async::timeout(1s, test.session.loss()));
}

}  // namespace
}  // namespace ne_tunnel
