/*
 * Tests the launch modes, the lifecycle operations, the teardown and the built program against a
 * simulated system. change_system edits the state of that system from outside, the hooks of
 * TestSystem make its calls fail or hang, and Mac ties both to the code under test. A test puts
 * the system into some state, runs an operation to its end, and then compares the outcome, the
 * state that is left and, in places, the log. A fresh Mac already has one tunnel and its
 * extension.
 */
#include <gmock/gmock.h>
#include <sys/socket.h>
#include <unistd.h>

#include <fstream>

#include "async/child.h"
#include "async/testing.h"
#include "platform/code_signature.h"
#include "platform/paths.h"
#include "vayl_app/launch_mode.h"
#include "vayl_app/lifecycle.h"
#include "vpn_lifecycle/operation_lock.h"
#include "vpn_lifecycle/test_system.h"

namespace vayl_app {
namespace {

using network_extension::change_system;
using network_extension::VpnStatus;
using packet_tunnel_types::LifecycleOperation;
using testing::HasSubstr;
using vpn_lifecycle::TestSystem;
using Outcome = packet_tunnel_types::PacketTunnelLifecycleOutcome;

// The second member is enforce_routes. stop leaves it out, just as its command line has no word
// for routes.
constexpr LifecycleOperation arm = {LifecycleOperation::startAndArmOnDemand, true};
constexpr LifecycleOperation stop = {LifecycleOperation::stopAndDisarmOnDemand};

// Passes itself as the VPN manager, so hooks set on a Mac, such as before_save or stop_hangs, act
// inside the operation under test.
struct Mac : TestSystem {
  auto execute(LifecycleOperation operation) {
    return execute_lifecycle_operation(operation, &extensions, this, cancellation);
  }
  static std::string log() {
    std::ifstream file(platform::resolve("/var/log/system.log"));
    return {std::istreambuf_iterator<char>(file), {}};
  }
  // execute() hands over a copy that shares its state, so a hook can cancel an operation that is
  // already running.
  async::CancellationToken cancellation;
};

TEST(LaunchMode, TakesAFlagOnlyWithExactlyItsWords) {
  const std::string flag = "--packet-tunnel-lifecycle";
  // Flags are matched with their case, so "--Uninstall-Teardown" is just an unknown word and opens
  // the windows. A flag in the place of the program's path still counts as a flag, which makes
  // {flag} invalid instead of a normal start.
  const std::pair<std::vector<std::string>, HostLaunchMode> cases[] = {
      {{"app", "-psn_0_1", "--Uninstall-Teardown"}, GuiApplication()},
      {{"app", "--downgrade-teardown"}, TeardownReason::downgrade},
      {{"app", flag, "stop-and-disarm-on-demand"}, stop},
      {{"app", flag, "start-and-arm-on-demand", "routes-enforced"}, arm},
      {{"app", flag}, InvalidArguments()},
      {{flag}, InvalidArguments()},
      {{"app", flag, "start-and-arm-on-demand"}, InvalidArguments()},
      {{"app", flag, "stop-and-disarm-on-demand", "routes-enforced"}, InvalidArguments()},
      {{"app", "--uninstall-teardown", "--uninstall-teardown"}, InvalidArguments()},
      {{"app", "extra", "--uninstall-teardown"}, InvalidArguments()},
  };
  for (const auto& [words, mode] : cases)
    EXPECT_EQ(launch_mode(words), mode) << testing::PrintToString(words);
}

ASYNC_TEST(Lifecycle, ArmsStartsStopsAndTidiesUp) {
  Mac mac;
  // The tunnel of the fresh Mac has id 1, and these two get 2 and 3. Number 2 belongs to another
  // provider and must survive; number 3 is taken into use, and number 1 is removed as superfluous.
  change_system([](auto& state) {
    state.add({.provider_bundle_identifier = "another", .app_installed = true});
    state.add({});  // somebody else has made it for the app, so it wins
  });
  EXPECT_EQ(co_await mac.execute(arm), Outcome::completed);
  auto state = mac.state();
  CO_ASSERT(!state.find(1) && state.find(2) && state.find(3));
  EXPECT_TRUE(is_armed_to_connect(state.find(3)->configuration) &&
              state.find(3)->configuration.enforce_routes);
  // completed means that the start was accepted. The operation does not wait for the tunnel to be
  // connected.
  EXPECT_EQ(state.find(3)->status, VpnStatus::connecting);

  EXPECT_EQ(co_await mac.execute(stop), Outcome::completed);
  state = mac.state();
  // Routes are still enforced after the stop, because a stop passes no route setting.
  EXPECT_TRUE(!is_armed_to_connect(state.find(3)->configuration) &&
              state.find(3)->configuration.enforce_routes);
  EXPECT_EQ(state.find(3)->status, VpnStatus::disconnected);
}

ASYNC_TEST(Lifecycle, InstallsAndReplacesTheExtensionUnlessTheSystemAsksTheUser) {
  auto is_installed = [](Mac& mac, const std::string& build) {
    auto installed = mac.state().extensions[mac.extension];
    return installed.is_enabled && installed.bundle_version == build;
  };
  // Swaps in a whole new state, so the extension is gone, but carries over the tunnels and the
  // last id. What follows is then about the extension alone and not about a missing configuration.
  auto uninstall = [](network_extension::SystemState answer) {
    change_system([&](auto& state) {
      answer.last_id = state.last_id;
      answer.tunnels = state.tunnels;
      state = answer;
    });
  };
  Mac mac;
  EXPECT_EQ(co_await mac.execute(arm), Outcome::completed);
  // The app now comes with build 2 while the earlier one is installed, so the next start has to
  // replace it.
  network_extension::install_test_extension(mac.extension, "2");
  EXPECT_EQ(co_await mac.execute(arm), Outcome::completed);
  EXPECT_TRUE(is_installed(mac, "2"));

  // With no policy either way the system would have to ask the user. The second round shows that
  // an earlier, unanswered attempt leads to the same outcome.
  uninstall({});
  for (int i = 0; i < 2; ++i)
    EXPECT_EQ(co_await mac.execute(arm), Outcome::systemExtensionActivationRequired);
  uninstall({.policy_blocks = true});
  EXPECT_EQ(co_await mac.execute(arm), Outcome::blockedBySystemPolicy);
  uninstall({.policy_allows = true});
  EXPECT_EQ(co_await mac.execute(arm), Outcome::completed);
  EXPECT_TRUE(is_installed(mac, "2"));
}

// The system would start the tunnel again at once, and the client cannot change that.
ASYNC_TEST(Lifecycle, DoesWhatItCanUnderAnAdministratorsConfiguration) {
  Mac mac;
  EXPECT_EQ(co_await mac.execute(arm), Outcome::completed);
  // Managed from here on, after arm has stored its settings. The configuration needs no change, so
  // replacing the extension and starting still succeed.
  change_system([](auto& state) { state.tunnels[0].is_managed = true; });
  network_extension::install_test_extension(mac.extension, "2");
  EXPECT_EQ(co_await mac.execute(arm), Outcome::completed);
  EXPECT_EQ(mac.state().extensions[mac.extension].bundle_version, "2");

  change_system([](auto& state) { state.tunnels[0].status = VpnStatus::connected; });
  EXPECT_EQ(co_await mac.execute(stop), Outcome::completed);
  EXPECT_EQ(mac.state().tunnels[0].status, VpnStatus::disconnected);
  // The stop counts as completed although the configuration is still armed, as only its
  // administrator can change it.
  EXPECT_TRUE(is_armed_to_connect(mac.state().tunnels[0].configuration));
}

ASYNC_TEST(Lifecycle, RestartsATunnelThatRunsWithAnotherConfiguration) {
  Mac mac;
  EXPECT_EQ(co_await mac.execute(arm), Outcome::completed);
  // The status is set by hand to tell the two cases apart: still connected means that the tunnel
  // was left alone, connecting means that it was started anew. The same settings leave it alone,
  // and a changed enforce_routes restarts it.
  change_system([](auto& state) { state.tunnels[0].status = VpnStatus::connected; });
  EXPECT_EQ(co_await mac.execute(arm), Outcome::completed);
  EXPECT_EQ(mac.state().tunnels[0].status, VpnStatus::connected);
  constexpr LifecycleOperation unenforced = {LifecycleOperation::startAndArmOnDemand, false};
  EXPECT_EQ(co_await mac.execute(unenforced), Outcome::completed);
  EXPECT_EQ(mac.state().tunnels[0].status, VpnStatus::connecting);
}

ASYNC_TEST(Lifecycle, HasAnOutcomeForWhateverGoesWrong) {
  // A higher generation makes the copy that the operation has loaded out of date, so its next save
  // is refused.
  auto make_stale = [] {
    change_system([](auto& state) { ++state.tunnels[0].configuration.generation; });
  };
  // Here the configuration is managed before arm has ever stored its settings. It would have to be
  // changed, which is refused, unlike in the administrator's test above.
  auto manage = [] {
    change_system([](auto& state) {
      auto& [configuration, status, is_managed] = state.tunnels[0];
      configuration.provider_bundle_identifier = product::packet_tunnel_identifier;
      is_managed = configuration.is_enabled = configuration.is_on_demand_enabled = true;
    });
  };
  // An empty logged also demands that the log holds no error, so a case without text checks for
  // silence.
  struct {
    LifecycleOperation operation;
    std::function<void(Mac&)> prepare;
    Outcome outcome;
    std::string logged = {};
  } cases[] = {
      {arm, [](Mac&) { change_system([](auto& state) { state.tunnels.clear(); }); },
       Outcome::vpnConfigurationApprovalRequired},
      {arm, [&](Mac&) { manage(); }, Outcome::failed,
       "Existing VPN configuration cannot be modified."},
      {arm,
       [&](Mac& mac) {
         // Only the first save meets a stale copy, so the retry goes through. The next case makes
         // every save stale and uses the retry up.
         mac.before_save = [&, once = true]() mutable {
           if (std::exchange(once, false)) make_stale();
         };
       },
       Outcome::completed},
      {arm, [&](Mac& mac) { mac.before_save = make_stale; }, Outcome::failed,
       "configurationStaleAfterRetry"},
      {arm, [](Mac& mac) { mac.cancellation.cancel(); }, Outcome::failed},
      {arm, [](Mac& mac) { mac.before_save = [&] { mac.cancellation.cancel(); }; },
       Outcome::indeterminate, "saving VPN preferences was interrupted"},
      {arm, [](Mac& mac) { mac.reload_hangs = true; }, Outcome::indeterminate,
       "reloading VPN preferences: timeout safety net fired"},
      {stop,
       [&](Mac& mac) {
         // Armed beforehand, so that the stop has something to save and before_save gets its turn.
         change_system(
             [](auto& state) { state.tunnels[0].configuration.is_on_demand_enabled = true; });
         mac.before_save = make_stale;
       },
       Outcome::failed, "stop and disarm tunnel on-demand failed: "},
      {stop,
       [](Mac& mac) {
         // The disarming is saved, but the tunnel never reports that it is down, which is the
         // difference from failed.
         mac.stop_hangs = true;
         change_system([](auto& state) { state.tunnels[0].status = VpnStatus::connected; });
       },
       Outcome::disarmPersistedButDisconnectUnconfirmed, "await VPN disconnect"},
  };
  for (const auto& [operation, prepare, outcome, logged] : cases) {
    // A new Mac for each case, so that hooks, cancellation and tunnels do not leak into the next.
    Mac mac;
    prepare(mac);
    EXPECT_EQ(co_await mac.execute(operation), outcome) << mac.log();
    EXPECT_THAT(mac.log(), HasSubstr(logged));
    if (logged.empty()) EXPECT_THAT(mac.log(), Not(HasSubstr(" Error ")));
  }

  Mac mac;
  // Held by the test itself until it ends, so the operation runs into the deadline of the lock.
  auto held = co_await vpn_lifecycle::acquire_vpn_operation_lock();
  EXPECT_EQ(co_await mac.execute(arm), Outcome::failed);
  EXPECT_THAT(
      mac.log(),
      HasSubstr("Another VPN operation did not finish before the lock acquisition deadline."));
}

ASYNC_TEST(Teardown, IsDoneForTheSignedUpdaterOnly) {
  if (::getuid() != 0) {
    // GTEST_SKIP contains a plain return, which a coroutine may not have. The lambda takes that
    // return, and co_return then leaves the test.
    [] { GTEST_SKIP() << "the updater is root"; }();
    co_return;
  }
  Mac mac;
  change_system([](auto& state) { state.add({}); });
  int ends[2];
  // Both ends belong to this process, so the peer that run_teardown examines is the test program,
  // which is signed below to pass for the updater.
  CO_ASSERT(::socketpair(AF_UNIX, SOCK_STREAM, 0, ends) == 0);
  platform::Descriptor updater(ends[0]), app(ends[1]);
  auto tear_down = [&](TeardownReason reason) {
    return run_teardown(reason, app.get(), &mac.extensions, &mac);
  };

  // The right name with the wrong team is refused, and both tunnels are still there.
  CO_ASSERT(platform::sign_file("/proc/self/exe", "vayl-updater", "ANOTHER"));
  EXPECT_EQ(co_await tear_down(TeardownReason::uninstall), TeardownResult::explicit_failure);
  EXPECT_EQ(mac.state().tunnels.size(), 2U);

  CO_ASSERT(platform::sign_file("/proc/self/exe", "vayl-updater", "T3AMQX0Z9K"));
  change_system([](auto& state) { state.tunnels[0].is_managed = true; });
  // The managed tunnel cannot be removed while the extension stays, so the downgrade is
  // indeterminate.
  EXPECT_EQ(co_await tear_down(TeardownReason::downgrade), TeardownResult::indeterminate);
  EXPECT_EQ(mac.state().extensions.size(), 1U);
  auto held = co_await vpn_lifecycle::acquire_vpn_operation_lock();
  CO_ASSERT(held);
  // The first round removes the extension and may then leave the managed tunnel behind. The second
  // finds the extension absent and removes the tunnel, which is no longer managed.
  for (const bool is_managed : {true, false}) {
    change_system([=](auto& state) { state.tunnels[0].is_managed = is_managed; });
    EXPECT_EQ(co_await tear_down(TeardownReason::uninstall), TeardownResult::safe_to_proceed);
  }
  EXPECT_THAT(mac.log(), HasSubstr("going on without the VPN operation lock: "));
  // Tunnel 2 was not installed by the app, so it outlives both rounds.
  EXPECT_TRUE(mac.state().extensions.empty() && !mac.state().find(1) && mac.state().find(2));
}

ASYNC_TEST_ON_THREADS(Program, AnswersWithOneLineAndItsStatus) {
  using enum async::Child::Stream;
  Mac mac;
  // Without a configuration, arm ends in vpnConfigurationApprovalRequired, whose number must
  // appear both in the line and as the exit status.
  change_system([](auto& state) { state.tunnels.clear(); });
  // The input pipe has to stay open while the program runs, as its end would cancel the operation.
  auto child = async::Child::start(
      {.program = PROGRAM,
       .arguments = {"--packet-tunnel-lifecycle", "start-and-arm-on-demand", "routes-enforced"},
       .input = pipe,
       .output = pipe});
  CO_ASSERT(child);
  EXPECT_EQ(co_await child->output.read_to_end(1000),
            "quorvane-packet-tunnel-lifecycle-outcome:v6:14\n");
  EXPECT_EQ((co_await child->wait())->code(), 14);
}

}  // namespace
}  // namespace vayl_app
