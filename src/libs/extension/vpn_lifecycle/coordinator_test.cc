/*
 * Runs the coordinator, the provisioner and the installer together against a simulated system,
 * whose state the tests change to play the user, the administrator and a new build of the app.
 * Expectations look at the states that the installer announced, the configurations saved and the
 * extension that ends up installed. The last test drives the installer alone, against a system
 * that answers slowly.
 */
#include "vpn_lifecycle/coordinator.h"

#include <gmock/gmock.h>

#include "async/join.h"
#include "async/testing.h"
#include "fs/file.h"
#include "platform/paths.h"
#include "vpn_lifecycle/test_system.h"

namespace vpn_lifecycle {
namespace {

using namespace std::chrono_literals;
using network_extension::change_system;
using testing::ElementsAre;
using Replacement = VpnOperationCoordinator::Replacement;

// The app with its windows.
struct App : TestSystem {
  App() {
    installer.on_state_change = [this](const auto& state) { states.push_back(state.to_text()); };
  }

  SysexInstaller installer{&extensions};
  VpnConfigProvisioner provisioner{{}, this};
  VpnOperationCoordinator coordinator{&provisioner, &installer};
  std::vector<std::string> states;
};

ASYNC_TEST(VpnOperationCoordinator, LeadsThroughTheFirstRun) {
  App app;
  change_system([](auto& state) { state = {.policy_blocks = true}; });
  EXPECT_TRUE(co_await app.coordinator.install_system_extension());
  // install_system_extension() returns once the activation has begun; the pause lets it run to its
  // end.
  co_await async::sleep(1s);
  change_system([](auto& state) { state = {}; });
  // A blocked installation may be tried again, so this call begins a second activation, which
  // stops to wait for the user.
  EXPECT_TRUE(co_await app.coordinator.install_system_extension());
  co_await async::sleep(1s);
  EXPECT_EQ((co_await app.coordinator.approve_vpn_configuration()).error().kind, VpnError::denied);

  change_system([&](auto& state) {
    state.user_approves = state.extensions[app.extension].is_enabled = true;
  });
  co_await async::sleep(1s);
  // The first two states come from the blocked attempt and the other three from the second, which
  // the approval above completes.
  EXPECT_THAT(app.states, ElementsAre("installing", "blockedBySystemPolicy", "installing",
                                      "awaitingUserApproval", R"(installed(version: "1.1"))"));
  EXPECT_TRUE(co_await app.coordinator.approve_vpn_configuration());
  EXPECT_TRUE(co_await app.coordinator.approve_vpn_configuration());
  auto tunnels = app.state().tunnels;
  CO_ASSERT(tunnels.size() == 1);
  EXPECT_TRUE(tunnels[0].configuration.app_installed && tunnels[0].configuration.is_enabled);
  EXPECT_EQ(tunnels[0].configuration.generation, 1U) << "what is up to date is not saved";
  EXPECT_EQ(co_await app.provisioner.is_active_or_armed(), false);
}

ASYNC_TEST(VpnOperationCoordinator, ReplacesTheExtensionOnceAlsoUnderAnAdministratorsTunnel) {
  App app;
  // Nothing is installed yet, so the state is not needsReplacement and there is nothing to do.
  EXPECT_EQ(co_await app.coordinator.replace_system_extension_if_needed(), Replacement::none);
  EXPECT_TRUE(co_await app.provisioner.provision_configuration(OnDemandPolicy::arm));
  network_extension::install_test_extension(app.extension, "2");

  // Build 2 is waiting, but the armed configuration ends the operation before the installer is
  // even asked.
  EXPECT_EQ(co_await app.coordinator.replace_system_extension_if_needed(), Replacement::none);
  change_system([](auto& state) { state.tunnels[0].is_managed = true; });
  EXPECT_EQ(co_await app.coordinator.replace_system_extension(), Replacement::replaced);
  EXPECT_EQ(app.state().extensions[app.extension].bundle_version, "2");

  network_extension::install_test_extension(app.extension, "3");
  change_system([](auto& state) { state.tunnels[0].is_managed = false; });
  // Both calls are under way together. The second raises the generation, so the first gives up at
  // its next check and reports none, while the second does the work.
  auto [first, second] = co_await async::join(app.coordinator.replace_system_extension(),
                                              app.coordinator.replace_system_extension());
  EXPECT_EQ(first, Replacement::none);
  EXPECT_EQ(second, Replacement::replaced);
  EXPECT_EQ(app.state().extensions[app.extension].bundle_version, "3");
  // The line is written by log_replacement(). It shows short version strings, whereas the
  // expectations on bundle_version compare builds.
  EXPECT_THAT(fs::read_to_string_nofollow(platform::resolve("/var/log/system.log")).value(),
              testing::HasSubstr("actionForReplacingExtension existing=1.1 new=1.2; returning"));
  EXPECT_EQ(co_await app.provisioner.is_active_or_armed(), false);

  network_extension::install_test_extension(app.extension, "4");
  // With no tunnel active or armed, the builds are compared at last: the app carries 4 and 3 is
  // enabled, so the extension is replaced.
  EXPECT_EQ(co_await app.coordinator.replace_system_extension_if_needed(), Replacement::replaced);
}

ASYNC_TEST(SysexInstaller, LetsOnlyTheLifecycleGiveUpOnASlowSystem) {
  struct Slow : SystemExtensionRequests {
    SystemCall<std::vector<network_extension::ExtensionProperties>> properties() override {
      ++asked;
      co_await async::sleep(1min);
      // A single copy that is neither enabled, awaiting approval nor being uninstalled counts as
      // disabled.
      co_return std::vector<network_extension::ExtensionProperties>(1);
    }
    int asked = 0;
  } system;
  platform::TemporaryRoot root;
  SysexInstaller installer(&system);
  auto [gui, lifecycle] =
      co_await async::join(installer.refresh_status(SysexInstaller::Purpose::gui),
                           installer.refresh_status(SysexInstaller::Purpose::lifecycle));
  // The lifecycle caller gives up after five seconds, while the other one stays and gets the
  // answer after a minute. Both shared one request, hence the count of 1.
  EXPECT_EQ(gui.kind, SysexInstallState::disabled);
  EXPECT_EQ(lifecycle.text, "System extension properties request timed out after 5 seconds");
  EXPECT_EQ(system.asked, 1);
}

}  // namespace
}  // namespace vpn_lifecycle
