/*
 * Drives SysexLogic through a test daemon and a test extension, and checks the state it shows,
 * what it asks of the system and how often it has the daemon reconnect. A test sets what the
 * extension will answer, then tells a daemon status or acts as the user, and waits for the spawned
 * tasks before it looks. The answer must be set first, because the logic reads it in reaction to
 * the status. Statuses stand for the daemon's reaction too: a reconnect is only counted here.
 */
#include "sysex/sysex_logic.h"

#include <gmock/gmock.h>

#include "async/testing.h"
#include "host/test_host.h"
#include "repositories/test_registered_daemon.h"

namespace sysex {
namespace {

using daemon_status::DaemonStatus;
using daemon_status::PacketTunnelSetup;
using host::SysexInstallState;
using host::VpnProvisionError;
using std::chrono::milliseconds;
using testing::ElementsAre;
using enum SysexState;

// The members are built from top to bottom and destroyed in reverse, so the logic goes first,
// while all that it refers to is still there. The constructor's body runs last, when the logic
// already follows the daemon.
struct World {
  World() {
    daemon.calls.reconnect = [this] {
      ++reconnects;
      return ipc_manager::done();
    };
    daemon.settings.uses_network_extension = true;
  }
  // The result must be awaited: the logic answers a status with spawned tasks, and the millisecond
  // gives them time to finish.
  async::Sleep tell(DaemonStatus status) {
    daemon.tell(std::move(status));
    return async::sleep(milliseconds(1));
  }
  async::Sleep need(PacketTunnelSetup setup) {
    return tell(daemon_status::Unable{daemon_status::PacketTunnelSetupRequired{setup}});
  }

  // Marking the settings as dirty has them read anew; only then does the logic learn of the
  // change.
  async::Sleep use_extension(bool uses) {
    daemon.settings.uses_network_extension = uses;
    repositories.settings.mark_dirty();
    return async::sleep(milliseconds(1));
  }

  int reconnects = 0;
  repositories::RegisteredDaemon daemon;
  ipc_manager::IpcManager manager{daemon};
  repositories::Repositories repositories{manager};
  host::TestSystemExtension extension;
  SysexLogic logic{manager, repositories, extension};
};

ASYNC_TEST(SysexLogic, ReplacesAnOutdatedExtensionUnasked) {
  World world;
  co_await world.manager.initialize();
  world.extension.state = {SysexInstallState::needsReplacement, ""};
  co_await world.need(PacketTunnelSetup::SystemExtensionApproval);
  EXPECT_THAT(world.extension.asked, ElementsAre("replace"));
  // The end of replace() does not itself lead to a reconnect; this event does.
  world.extension.changes.tell({SysexInstallState::installed, "1.1"});
  co_await async::sleep(milliseconds(1));
  EXPECT_EQ(world.reconnects, 1);
}

ASYNC_TEST(SysexLogic, AsksTheDaemonOnceToReconnectWhenTheExtensionIsThere) {
  World world;
  co_await world.manager.initialize();
  // The answer to the status query now comes as an event too. Both carry the same state in the
  // same generation, so the second counts as a repetition.
  world.extension.tells_answers = true;
  world.extension.state = {SysexInstallState::installed, "1.0"};
  co_await world.need(PacketTunnelSetup::SystemExtensionApproval);
  co_await async::sleep(std::chrono::seconds(5));
  EXPECT_EQ(world.reconnects, 1);
  // The need is the same, but a reconnect has been requested since, so it opens a new generation
  // and the same "installed" counts again.
  co_await world.need(PacketTunnelSetup::SystemExtensionApproval);  // it did not help
  // No connection has reset the pauses, so the second request is not sent at once; the wait must
  // be longer than its pause.
  co_await async::sleep(std::chrono::seconds(5));
  EXPECT_EQ(world.reconnects, 2);
}

ASYNC_TEST(SysexLogic, LeadsThroughTheInstallation) {
  World world;
  co_await world.manager.initialize();
  // Nothing is pending yet, so this does nothing; the single "install" expected below shows it.
  world.logic.install();
  co_await world.need(PacketTunnelSetup::SystemExtensionApproval);
  EXPECT_EQ(*world.logic.state(), not_installed);

  world.extension.state = {SysexInstallState::awaitingUserApproval, ""};
  // After the installation the logic reads the extension's state itself, so no event is needed to
  // show that the approval is awaited.
  world.logic.install();
  co_await async::sleep(milliseconds(1));
  EXPECT_EQ(*world.logic.state(), awaiting_user_approval);
  world.logic.open_system_settings();
  EXPECT_THAT(world.extension.asked, ElementsAre("install", "approval settings"));
  EXPECT_EQ(world.reconnects, 0);

  world.extension.changes.tell({SysexInstallState::installed, "1.0"});
  co_await async::sleep(milliseconds(1));
  EXPECT_EQ(world.reconnects, 1);
  // A connection after a requested reconnect shows that nothing is missing any more, so the state
  // is forgotten.
  co_await world.tell(daemon_status::Connected());
  EXPECT_EQ(*world.logic.state(), unknown);
}

ASYNC_TEST(SysexLogic, FindsAnApprovalWhenTheUserComesBack) {
  World world;
  co_await world.manager.initialize();
  world.extension.state = {SysexInstallState::awaitingUserApproval, ""};
  co_await world.need(PacketTunnelSetup::SystemExtensionApproval);
  const auto come_back = [&] {
    world.logic.on_app_activated();
    return async::sleep(milliseconds(1));
  };
  co_await come_back();
  EXPECT_EQ(*world.logic.state(), awaiting_user_approval);
  EXPECT_EQ(world.reconnects, 0);
  world.extension.state = {SysexInstallState::installed, "1.0"};
  co_await come_back();
  // Coming back does not begin a new generation, so the second "installed" is a repetition and the
  // count stays at 1.
  co_await come_back();
  EXPECT_EQ(world.reconnects, 1);
}

// The daemon carries the tunnel itself while the extension waits.
ASYNC_TEST(SysexLogic, SaysWhatIsMissingAlsoWhileTheDaemonIsConnected) {
  World world;
  co_await world.manager.initialize();
  world.extension.state = {SysexInstallState::awaitingUserApproval, ""};
  // No need was told, so the logic itself searches for a waiting approval.
  co_await world.tell(daemon_status::Connected());
  EXPECT_EQ(*world.logic.state(), awaiting_user_approval) << "the app was opened later";
  co_await world.tell(daemon_status::Disconnected{daemon_status::RegistrationChanged()});
  EXPECT_EQ(*world.logic.state(), unknown);

  co_await world.need(PacketTunnelSetup::SystemExtensionApproval);
  co_await world.tell(daemon_status::Connecting());
  // This connection was not requested, so the need stays and the extension's state is read again.
  co_await world.tell(daemon_status::Connected());
  EXPECT_EQ(*world.logic.state(), awaiting_user_approval);
  world.extension.state = {SysexInstallState::installed, "1.0"};
  world.logic.on_app_activated();
  co_await async::sleep(milliseconds(1));
  EXPECT_EQ(world.reconnects, 1);
  co_await world.tell(daemon_status::Disconnected{daemon_status::RegistrationChanged()});
  // The new search finds the extension installed, ends at once and leaves the state as it is.
  co_await world.tell(daemon_status::Connected());
  EXPECT_EQ(*world.logic.state(), unknown);

  world.extension.result = std::unexpected(VpnProvisionError{VpnProvisionError::denied, ""});
  co_await world.need(PacketTunnelSetup::VpnConfigurationApproval);
  // Only a missing extension approval is looked up again on connecting; a refused VPN
  // configuration stays shown.
  co_await world.tell(daemon_status::Connected());
  EXPECT_EQ(*world.logic.state(), vpn_denied);
}

// While its own tunnel works, the daemon has nothing to say about the extension.
ASYNC_TEST(SysexLogic, FollowsAPolicyThatChangesWhileTheDaemonIsConnected) {
  World world;
  world.daemon.settings.uses_network_extension = false;
  co_await world.manager.initialize();
  co_await world.tell(daemon_status::Connected());
  co_await world.use_extension(true);
  EXPECT_EQ(*world.logic.state(), unknown);
  world.extension.state = {SysexInstallState::awaitingUserApproval, ""};
  // The first search found nothing installed and the next follows after 10 seconds, so 15 seconds
  // take in the second one.
  co_await async::sleep(std::chrono::seconds(15));
  EXPECT_EQ(*world.logic.state(), awaiting_user_approval);

  co_await world.use_extension(false);
  EXPECT_EQ(*world.logic.state(), unknown);
  co_await world.tell(daemon_status::Connected());
  EXPECT_EQ(*world.logic.state(), unknown) << "the system goes on asking the user";
}

ASYNC_TEST(SysexLogic, OffersTheInstallationAgainAfterItWasBlocked) {
  World world;
  co_await world.manager.initialize();
  world.extension.state = {SysexInstallState::blockedBySystemPolicy, ""};
  co_await world.need(PacketTunnelSetup::SystemExtensionApproval);
  EXPECT_EQ(*world.logic.state(), blocked_by_system_policy);
  world.extension.state = {SysexInstallState::notInstalled, ""};
  // Without this the same need, told again, would be ignored and the state would stay blocked.
  // Connecting, told in between, changes nothing.
  world.logic.retry();
  co_await world.tell(daemon_status::Connecting());
  co_await world.need(PacketTunnelSetup::SystemExtensionApproval);
  EXPECT_EQ(*world.logic.state(), not_installed);
}

ASYNC_TEST(SysexLogic, AsksForTheVpnConfigurationOnceForEachNeed) {
  World world;
  co_await world.manager.initialize();
  world.extension.result = std::unexpected(VpnProvisionError{VpnProvisionError::disabled, ""});
  co_await world.need(PacketTunnelSetup::VpnConfigurationApproval);
  co_await world.need(PacketTunnelSetup::VpnConfigurationApproval);
  EXPECT_THAT(world.extension.asked, ElementsAre("approve"));
  EXPECT_EQ(*world.logic.state(), vpn_config_disabled);

  // Coming back asks for the approval again only if the settings were opened while the
  // configuration was disabled. The first return uses that up, so the second asks nothing.
  world.logic.open_vpn_settings();
  world.extension.result = {};
  world.logic.on_app_activated();
  world.logic.on_app_activated();
  co_await async::sleep(milliseconds(1));
  EXPECT_THAT(world.extension.asked, ElementsAre("approve", "VPN settings", "approve"));
  EXPECT_EQ(world.reconnects, 1);

  // The approval did not help; the daemon is asked to reconnect again a little later.
  co_await world.tell(daemon_status::Disconnected{daemon_status::RegistrationChanged()});
  // The disconnection has cleared the need, so the approval is asked for a fourth entry in the
  // list. The pauses outlast it, as only a connection resets them, so the reconnect is not sent
  // yet.
  co_await world.need(PacketTunnelSetup::VpnConfigurationApproval);
  EXPECT_EQ(world.extension.asked.size(), 4u);
  EXPECT_EQ(world.reconnects, 1);
  co_await async::sleep(std::chrono::seconds(1));
  EXPECT_EQ(world.reconnects, 2);
}

}  // namespace
}  // namespace sysex
