/*
 * Tests the shell's keepers together, with a test daemon on one side and a test desktop on the
 * other. World wires them up as one app. A test changes what the daemon holds or tells an update,
 * waits so that followers and spawned tasks can run, and then looks at the desktop, the tray's
 * menu or the banners. Without such a wait a check may see the state from before.
 */
#include <gmock/gmock.h>

#include "async/testing.h"
#include "host/test_host.h"
#include "repositories/test_registered_daemon.h"
#include "shell/client_notifications.h"
#include "shell/power_events.h"
#include "shell/renewal.h"
#include "shell/tray_logic.h"

namespace shell {
namespace {

using ipc_manager::answer;
using std::chrono::milliseconds;
using testing::ElementsAre;
using vayl_ipc::IpcError;
using vayl_ipc::IpcStatus;
namespace update = vayl_ipc::update;

// Menus and banners are built with these texts, so that labels can be compared with literals.
const auto& english = texts::english();

daemon_status::DaemonStatus connecting(daemon_status::ConnectionStage stage) {
  return daemon_status::Connecting{std::move(stage)};
}

// The members are built in the order of their declaration, and most take references to ones above
// them. A new keeper must stand below all that it uses.
struct World {
  World() {
    // Records what the app asks for and answers with what `reply` holds at that moment, so a test
    // can make the daemon refuse later calls.
    daemon.calls.set_always_on = [this](bool on) {
      asked.push_back(on);
      return answer(reply);
    };
  }
  async::Task<> start() {
    co_await manager.initialize();
    co_await soon();
  }
  async::Sleep soon() { return async::sleep(milliseconds(1)); }
  // Not a coroutine: the daemon tells the update at the call itself, and awaiting the result only
  // gives the app time to react.
  template <class T>
  async::Sleep tell(T told) {
    daemon.tell(std::move(told));
    return soon();
  }
  // Builds the menu anew from the present state, so an item fetched earlier does not follow later
  // changes. A default item stands for one that the menu lacks.
  TrayItem item(TrayItem::Kind kind) {
    for (auto& item : tray_menu(*tray.state(), english))
      if (item.kind == kind) return item;
    return {};
  }
  std::vector<Banner::Kind> shown_banners() {
    std::vector<Banner::Kind> kinds;
    // The namespace is needed, as the member `banners` hides the function of that name.
    for (const auto& banner : shell::banners(*banners.facts(), english))
      kinds.push_back(banner.kind);
    return kinds;
  }

  std::vector<bool> asked;
  vayl_ipc::IpcResult<> reply;
  repositories::RegisteredDaemon daemon;
  host::TestHost desktop;
  host::Host& host = desktop.host;

  ipc_manager::IpcManager manager{daemon};
  repositories::Repositories repositories{manager};
  home::TunnelConnectionLogic tunnel{manager};
  home::UIStatusMessageKeeper status{manager, repositories, tunnel};
  connectivity::ConnectivityKeeper connectivity{manager, repositories, tunnel};
  settings_keeper::SettingsKeeper settings{manager.calls(), repositories};
  sysex::SysexLogic sysex{manager, repositories, host.system_extension};
  sign_in::RegistrationLogic registration{manager.calls(), repositories};
  sign_in::QzAuthenticator authenticator{manager, host};
  sign_in::ReauthController reauth{manager, repositories, registration, authenticator, host};
  onboarding::OnboardingKeeper keeper{manager, repositories, authenticator};
  onboarding::Orchestrator orchestrator{registration, tunnel, keeper};
  CaptivePortalKeeper portal{manager, tunnel, host.portal_window};
  BannerKeeper banners{
      {manager, repositories, tunnel, status, connectivity, reauth, sysex, portal}};
  WindowLogic window{manager, orchestrator, status, host};
  TrayLogic tray{{tunnel, status, settings, orchestrator, banners, reauth, window, desktop}};
};

ASYNC_TEST(Window, AppearsAlsoWithoutADaemon) {
  World world;
  world.daemon.is_running = false;
  co_await world.start();
  // The window does not appear at once, but 150 milliseconds later it is there although no daemon
  // has answered.
  EXPECT_FALSE(world.desktop.is_shown);
  co_await async::sleep(milliseconds(150));
  EXPECT_TRUE(world.desktop.is_shown);
  world.tray.click_icon();
  EXPECT_FALSE(world.desktop.is_shown);
}

ASYNC_TEST(Window, StaysClosedAtALoginIfTheUserHasClosedIt) {
  std::map<std::string, std::string> stored;
  // Each run is a new start of the app with what the one before has stored. The first login shows
  // the window, which is then closed; the second therefore keeps it hidden. The third does so too,
  // which proves that opening it for the question of quitting does not count as the user's wish. A
  // start by hand shows it regardless.
  for (const auto& [is_login, is_shown] : {std::pair(true, true), std::pair(true, false),
                                           std::pair(true, false), std::pair(false, true)}) {
    World world;
    world.desktop.stored = stored;
    world.host.starts_at_login = is_login;
    co_await async::sleep(milliseconds(150));
    EXPECT_EQ(world.desktop.is_shown, is_shown);
    // Closes the window by the user's hand, which is what the next run has to find in the store.
    if (is_shown) world.tray.click_icon();
    world.window.quit();  // opens it for the question
    world.window.confirm_quit();
    co_await world.soon();
    EXPECT_TRUE(world.desktop.has_quit);
    stored = world.desktop.stored;
  }
}

ASYNC_TEST(Window, QuitsUnlessTheDeviceMustStayConnected) {
  World world;
  int questions = 0, refusals = 0;
  auto asking = world.window.quit_questions().follow([&] { ++questions; });
  auto refusing = world.window.quit_refusals().follow([&] { ++refusals; });
  co_await world.start();
  world.tray.select(world.item(TrayItem::quit));
  EXPECT_EQ(questions, 1);
  // The user has agreed to quit, but the daemon refuses the call: that counts as a refusal, and
  // the app goes on running.
  world.reply = std::unexpected(IpcError::of(IpcStatus::NotAuthorized));
  world.window.confirm_quit();
  co_await world.soon();
  EXPECT_EQ(refusals, 1);
  EXPECT_FALSE(world.desktop.has_quit);

  // With a team's locked switch quit() is refused at once. That no question was asked shows below,
  // where the count is 2 only after one more quit().
  world.daemon.registration->account = registration::VaylAccount::Team{};
  world.daemon.settings.switch_locked = true;
  co_await world.tell(update::ConfigurationUpdated());
  world.window.quit();
  EXPECT_EQ(refusals, 2);

  // Without a daemon the lock no longer stands in the way. The question comes again, and the app
  // quits although `reply` still holds the error.
  world.daemon.die();
  co_await world.soon();
  world.window.quit();
  EXPECT_EQ(questions, 2);
  world.window.confirm_quit();
  co_await world.soon();
  EXPECT_TRUE(world.desktop.has_quit);
}

ASYNC_TEST(Renewal, WaitsUntilNobodyUsesTheAppThatAnUpdateHasReplaced) {
  World world;
  std::string installed = "1";
  bool is_used = true, is_busy = true;
  int relaunches = 0;
  // Renewal reads its own version while it is constructed, so `installed` must be "1" here.
  const Renewal renewal(world.manager, {.installed_version = [&] { return installed; },
                                        .is_in_use = [&] { return is_used; },
                                        .is_busy = [&] { return is_busy; },
                                        .relaunch = [&] { ++relaunches; }});
  co_await world.start();
  // Both rounds make the app connect anew, which is when Renewal compares versions. With "1" there
  // is nothing to do; with "2" it starts to wait, and is_used holds it back.
  for (const char* version : {"1", "2"}) {
    installed = version;
    world.daemon.die();
    world.daemon.is_running = true;
    co_await async::sleep(std::chrono::minutes(1));
    EXPECT_EQ(relaunches, 0);
  }
  is_used = false;
  // Nobody uses the window now, but something is under way, and 30 minutes are less than the hour
  // granted for it.
  co_await async::sleep(std::chrono::minutes(30));
  EXPECT_EQ(relaunches, 0);
  is_busy = false;
  // The looks are 10 seconds apart and two quiet ones in a row are needed. This span has room for
  // only one.
  co_await async::sleep(std::chrono::seconds(10));
  EXPECT_EQ(relaunches, 0) << "the outcome is still on the screen";
  co_await async::sleep(std::chrono::minutes(1));
  EXPECT_EQ(relaunches, 1);
}

// A page on which nobody signs in may stay open for days.
ASYNC_TEST(Renewal, WaitsAnHourForWhatNeverEnds) {
  World world;
  std::string installed = "1";
  int relaunches = 0;
  const Renewal renewal(world.manager, {.installed_version = [&] { return installed; },
                                        .is_in_use = [] { return false; },
                                        .is_busy = [] { return true; },
                                        .relaunch = [&] { ++relaunches; }});
  co_await world.start();
  installed = "2";
  world.daemon.die();
  world.daemon.is_running = true;
  co_await async::sleep(std::chrono::minutes(59));
  EXPECT_EQ(relaunches, 0);
  // is_busy never turns false, so the hour runs from the start of the wait. The first look after
  // it and the one 10 seconds later are quiet, which fits into 61 minutes.
  co_await async::sleep(std::chrono::minutes(2));
  EXPECT_EQ(relaunches, 1);
}

// As after a return to a version whose settings lack one that this app knows.
ASYNC_TEST(Renewal, NeedsNoDaemonThatTheAppUnderstands) {
  World world;
  std::string installed = "2";
  int relaunches = 0;
  const Renewal renewal(world.manager, {.installed_version = [&] { return installed; },
                                        .is_in_use = [] { return false; },
                                        .is_busy = [] { return false; },
                                        .relaunch = [&] { ++relaunches; }});
  co_await world.start();
  // Renewal asks whether manager.problem() is empty, both on connecting and before the relaunch.
  // Settings that cannot be parsed must not count as such a problem, or the app would never be
  // replaced.
  world.daemon.calls.get_app_settings = [] {
    return answer<api_wire::AppSettings>(
        std::unexpected(vayl_ipc::ParsingError{"a key is missing"}));
  };
  // A step back from "2" to "1" counts as well, since is_replaced() tests for a difference and not
  // for a higher version.
  installed = "1";
  world.daemon.die();
  world.daemon.is_running = true;
  co_await async::sleep(std::chrono::minutes(1));
  EXPECT_EQ(relaunches, 1);
}

ASYNC_TEST(Tray, ConnectsAndDisconnectsAsFarAsItMay) {
  World world;
  co_await world.start();
  co_await world.tell(daemon_status::DaemonStatus(daemon_status::Connected()));
  EXPECT_EQ(world.item(TrayItem::status).label, "Connected");
  EXPECT_EQ(world.item(TrayItem::toggle_connection).label, "Disconnect");
  world.tray.select(world.item(TrayItem::toggle_connection));
  co_await world.tell(
      daemon_status::DaemonStatus(daemon_status::Disconnected{daemon_status::Manual()}));
  world.tray.select(world.item(TrayItem::toggle_connection));
  co_await world.soon();
  // One request for each press: false from the connected state, then true from the disconnected
  // one.
  EXPECT_THAT(world.asked, ElementsAre(false, true));
  // After an emergency disconnect the user may not connect from the tray.
  co_await world.tell(daemon_status::DaemonStatus(
      daemon_status::Disconnected{daemon_status::EmergencyDisconnect()}));
  EXPECT_FALSE(world.item(TrayItem::toggle_connection).is_enabled);

  world.daemon.registration->account = registration::VaylAccount::Team{};
  world.daemon.settings.switch_locked = true;
  co_await world.tell(daemon_status::DaemonStatus(daemon_status::Connected()));
  co_await world.tell(update::ConfigurationUpdated());
  EXPECT_FALSE(world.item(TrayItem::toggle_connection).is_enabled);

  // An update that is available calls for attention only once the settings allow updates.
  world.desktop.update_available.set(true);
  EXPECT_FALSE(world.tray.state()->needs_attention);
  world.daemon.settings.allow_updates = true;
  co_await world.tell(update::ConfigurationUpdated());
  EXPECT_TRUE(world.tray.state()->needs_attention);

  world.daemon.die();
  co_await world.soon();
  EXPECT_EQ(world.item(TrayItem::status).label, "Reconnecting to service");  // not "Connected"
}

ASYNC_TEST(Banners, ComeAndGoWithTheirCauses) {
  World world;
  co_await world.start();
  co_await world.tell(update::PackageUpdateStateChanged{true});
  // Not the address of a web page, so on_detected() drops it before it reaches the state: neither
  // banner nor window appears.
  co_await world.tell(update::CaptivePortalDetected{"file:///etc/passwd"});
  EXPECT_THAT(world.shown_banners(), ElementsAre(Banner::package_update));
  co_await world.tell(update::CaptivePortalDetected{"http://portal.example/"});
  EXPECT_THAT(world.shown_banners(), ElementsAre(Banner::package_update, Banner::captive_portal));
  EXPECT_THAT(world.desktop.portal_window.opened, ElementsAre("http://portal.example/"));
  // The page is still open, so the button raises it instead of loading it again.
  world.banners.act(Banner::captive_portal);
  co_await world.soon();
  EXPECT_EQ(world.desktop.portal_window.raised, 1);
  // The daemon reminds of it while the user writes in the page.
  co_await world.tell(update::CaptivePortalDetected{"http://portal.example/?visit=2"});
  // Both reminders have the host of the known portal and differ only in the query. The first does
  // not disturb the open page, and the second does not bring back the closed one.
  world.desktop.portal_window.close();
  co_await world.tell(update::CaptivePortalDetected{"http://portal.example/?visit=3"});
  EXPECT_EQ(world.desktop.portal_window.opened.size(), 1u);
  EXPECT_EQ(world.desktop.portal_window.raised, 1);
  // Another host means another portal, whose page opens without a press of the button.
  co_await world.tell(update::CaptivePortalDetected{"http://other.example/"});
  EXPECT_EQ(world.desktop.portal_window.opened.back(), "http://other.example/");
  // The page stays, as the network may come back while the user writes in it.
  co_await world.tell(
      daemon_status::DaemonStatus(daemon_status::Unable{daemon_status::NoNetwork()}));
  EXPECT_THAT(world.shown_banners(), ElementsAre(Banner::package_update));
  EXPECT_TRUE(world.desktop.portal_window.is_open());

  co_await world.tell(update::PackageUpdateStateChanged{false});
  // The network is back, and the portal's banner with it, though the daemon has not told of the
  // portal again: the keeper had only hidden it.
  co_await world.tell(connecting(daemon_status::PerformingConnectivityChecks()));
  EXPECT_THAT(world.shown_banners(), ElementsAre(Banner::captive_portal));
  co_await world.tell(update::TunnelMtuChanged{machine::TunMtuState::Degraded});
  co_await world.tell(connecting(daemon_status::ValidatingDnsConfiguration()));
  // Being connected ends the portal: its window closes and its banner goes.
  co_await world.tell(daemon_status::DaemonStatus(daemon_status::Connected()));
  EXPECT_FALSE(world.desktop.portal_window.is_open());
  co_await world.tell(update::GuildReauth());
  EXPECT_THAT(world.shown_banners(), ElementsAre(Banner::reauth, Banner::tunnel_mtu));
  EXPECT_TRUE(world.tray.state()->needs_attention);
  // The tunnel's banner goes with the tunnel, while the need to sign in again outlasts it.
  co_await world.tell(
      daemon_status::DaemonStatus(daemon_status::Disconnected{daemon_status::Manual()}));
  EXPECT_THAT(world.shown_banners(), ElementsAre(Banner::reauth));
}

ASYNC_TEST(PowerEvents, HaveTheAppLearnWhatItHasMissedInItsSleep) {
  World world;
  const PowerEvents power(world.manager, world.desktop.power);
  co_await world.start();
  // Reads the app's own copy of the setting, not the daemon's.
  const auto port = [&] { return world.settings.state()->settings->app_settings.proxy_port; };
  world.desktop.power.tell(host::PowerEvent::sleep);
  co_await world.soon();
  world.daemon.settings.proxy_port = 4001;
  // The broadcast is suppressed during the sleep, so the app keeps the old port until it catches
  // up on waking.
  co_await world.tell(update::SettingsUpdated());
  EXPECT_NE(port(), 4001);
  world.desktop.power.tell(host::PowerEvent::wake);
  co_await world.soon();
  EXPECT_EQ(port(), 4001);

  world.desktop.power.tell(host::PowerEvent::sleep);  // and then it stays awake
  co_await world.soon();
  world.daemon.settings.proxy_port = 4002;
  // Just over the 60 seconds after which go_to_sleep() wakes the app by itself. No update was
  // told, so 4002 can only come from catching up.
  co_await async::sleep(std::chrono::seconds(61));
  EXPECT_EQ(port(), 4002);
}

ASYNC_TEST(Notifications, LeadToSupportOnlyByHarmlessAddresses) {
  World world;
  const ClientNotifications notifications(world.manager, world.host);
  co_await world.start();
  co_await world.tell(update::ClientNotification{"Blocked", "by a rule", "mailto:it@acme.example"});
  co_await world.tell(update::ClientNotification{"Blocked", "by a rule", "file:///bin/sh"});
  // Both notifications are shown; the difference lies in what activating them opens. The wait lets
  // one task end before the next press replaces its handle.
  for (auto& notification : world.desktop.notified) {
    notification.on_activated();
    co_await world.soon();
  }
  EXPECT_THAT(world.desktop.opened, ElementsAre("mailto:it@acme.example"));
}

ASYNC_TEST(Notifications, TellOfAVirtualNetworkThatWasWithdrawn) {
  World world;
  const ClientNotifications notifications(world.manager, world.host);
  co_await world.start();
  co_await world.tell(update::SelectedVirtualNetworkRemoved());
  // Ends the test if the count is wrong, since the next line reads the first element.
  CO_ASSERT(world.desktop.notified.size() == 1);
  EXPECT_EQ(world.desktop.notified[0].title, "Virtual network unavailable");
}

}  // namespace
}  // namespace shell
