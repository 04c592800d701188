/*
 * Checks the words, the button, the error codes and the progress figure of the home screen against
 * the English texts. The first tests are plain calls: with_mode builds a status, a test changes
 * single fields of it, and the functions must answer to that change. The last two put a test
 * daemon behind an IpcManager, tell it statuses and sleep in between, since what they check
 * depends on time and on the order of the stages.
 */
#include <gmock/gmock.h>

#include "async/testing.h"
#include "home/connection_button.h"
#include "home/connection_progress.h"
#include "home/error_mapping.h"
#include "repositories/test_registered_daemon.h"

namespace home {
namespace {

using namespace daemon_status;
using repositories::CompositeAppSettings;
using repositories::ProductType;
using testing::StartsWith;
using vayl_ipc::OperationMode;

const Texts& english = texts::english();

// Sets only the mode, the product and is_guild, which follows from the product: gatefold is a
// guild, consumer is not. The rest keeps its defaults, so a test has to spell out each further
// condition that it relies on.
UIStatusMessageState with_mode(OperationMode mode, ProductType product = ProductType::consumer) {
  return {.setting_data =
              CompositeAppSettings{.product = product, .app_settings = {.operation_mode = mode}},
          .is_guild = product == ProductType::gatefold};
}

TEST(StatusTexts, SayWhatIsProtected) {
  const TunnelConnectionState connected = Connected();
  EXPECT_EQ(status_label(connected, {}, english), "Connected");
  // Without settings the mode is unknown, so even a connected state has nothing to say here.
  EXPECT_EQ(status_subtitle(connected, {}, english), "");
  EXPECT_EQ(status_subtitle(connected, with_mode(OperationMode::VaylWithDnsOverTls), english),
            "Your Internet is private.");

  auto team = with_mode(OperationMode::Vayl, ProductType::gatefold);
  // One entry is enough, even a default one, because protected_message only asks whether the lists
  // are empty.
  team.setting_data->split_tunnel.include_ips.emplace_back();
  EXPECT_EQ(status_subtitle(connected, team, english),
            "Your DNS queries and included routes are protected.");
  // Local access goes before the words on protection, so the included route added above is no
  // longer mentioned.
  team.setting_data->derived = {.lan_access_enabled = true};
  team.setting_data->app_settings.lan_allow_minutes = api_wire::AllowedUntilReconnect();
  EXPECT_EQ(status_subtitle(connected, team, english),
            "Local Network Access allowed until reconnect");
}

TEST(StatusTexts, SayWhyNothingIs) {
  const TunnelConnectionState paused = Disconnected{Paused()};
  EXPECT_EQ(status_label(paused, {}, english), "Paused");
  // A pause without a known end stays silent. It must not fall through to the words for an
  // unprotected device.
  EXPECT_EQ(status_subtitle(paused, with_mode(OperationMode::Vayl), english), "");

  auto status = with_mode(OperationMode::Vayl);
  // The markup in the network name has to come out exactly as it went in.
  status.iface_kind = machine::WiFi{"<b>Cafe</b>"};
  EXPECT_EQ(status_subtitle(Disconnected{DisabledForNetwork()}, status, english),
            "Disabled on trusted network: <b>Cafe</b>");
  // Manual has no text of its own, so the words for the mode take its place, although the Wi-Fi
  // name is known.
  EXPECT_EQ(status_subtitle(Disconnected{Manual()}, status, english),
            "Your Internet is not private.");
  EXPECT_EQ(status_subtitle(Unable{Port53Bound{}}, status, english), "DNS proxy failure");
}

TEST(ConnectionButton, OffersWhatTheUserMayDo) {
  // Writes a missing button as "none", so that one comparison covers both cases.
  auto label = [](const TunnelConnectionState& state, const UIStatusMessageState& status) {
    auto button = connection_button(state, status, english);
    return button ? std::string(button->label) : "none";
  };
  auto status = with_mode(OperationMode::Vayl, ProductType::gatefold);
  EXPECT_EQ(label(Connected(), status), "Disconnect");
  EXPECT_EQ(label(TunnelConnectionStateLoading(), status), "Cancel");
  EXPECT_EQ(label(Disconnected{Paused()}, status), "Resume");
  EXPECT_EQ(label(Disconnected{DisabledForWiFi()}, status), "none");
  EXPECT_EQ(label(Disconnected{EmergencyDisconnect()}, status), "none");
  // With auto_connect set, the same connected state offers Pause in place of Disconnect.
  status.setting_data->app_settings.auto_connect = 5;
  EXPECT_EQ(label(Connected(), status), "Pause");
  // The lock takes away the button while connected, but leaves Connect to a user who is
  // disconnected.
  status.setting_data->app_settings.switch_locked = true;
  EXPECT_EQ(label(Connected(), status), "none");
  EXPECT_EQ(label(Disconnected{Manual()}, status), "Connect");
}

TEST(ErrorMapping, HasACodeAndAPageForIt) {
  const auto revoked = ErrorMapping::from_unable_reason(
      RegistrationMissing{
          registration::Invalidated{registration::RegistrationInvalidatedReason::Revoked}},
      with_mode(OperationMode::Vayl, ProductType::gatefold), english);
  EXPECT_EQ(revoked.code, "QZ_REGISTRATION_MISSING (Revoked)");
  // The page is named after the code alone; the detail in brackets is dropped.
  EXPECT_EQ(revoked.help_url(), "https://help.quorvane.example/QZ_REGISTRATION_MISSING");
  EXPECT_TRUE(revoked.is_login_action);

  const auto bound = ErrorMapping::from_unable_reason(Port53Bound{{"dnsmasq", "unbound"}},
                                                      with_mode(OperationMode::Vayl), english);
  EXPECT_THAT(bound.message, testing::HasSubstr("on this device: dnsmasq, unbound."));
  EXPECT_FALSE(bound.is_login_action);
}

TEST(ErrorMapping, NamesTheLoginThatTheNetworkWants) {
  auto hotel = with_mode(OperationMode::Vayl, ProductType::gatefold);
  hotel.wants_network_login = true;
  // Reads hotel by reference, so the changes made to it further down count for the later calls.
  const auto title_of = [&](const UnableReason& reason) {
    return std::string(ErrorMapping::from_unable_reason(reason, hotel, english).title);
  };
  EXPECT_EQ(title_of(HappyEyeballsFailed()), "Network login required");
  EXPECT_EQ(status_reason(Unable{HappyEyeballsFailed()}, hotel, english), "Network login required");
  // A bound port does not point to a login page, so it keeps its own title even in such a network.
  EXPECT_EQ(title_of(Port53Bound()), "DNS proxy failure");

  const auto advice = [&] {
    return ErrorMapping::from_unable_reason(HappyEyeballsFailed(), hotel, english).message;
  };
  EXPECT_THAT(advice(), testing::HasSubstr("disconnect Vayl, log in"));
  hotel.setting_data->app_settings.switch_locked = true;
  EXPECT_THAT(advice(), testing::HasSubstr("obtain your override code"));

  hotel.wants_network_login = false;  // as far as macOS knows
  EXPECT_EQ(title_of(HappyEyeballsFailed()), "Connection blocked");
  // This reason counts as a wanted login by itself, without wants_network_login, until the setting
  // below gives the user time for portals.
  EXPECT_EQ(title_of(CaptivePortalTimedOut()), "Network login required");
  hotel.setting_data->app_settings.gives_time_for_portals = true;
  EXPECT_EQ(title_of(CaptivePortalTimedOut()), "Connection timeout");
}

ASYNC_TEST(ConnectionProgress, GrowsWithTheStagesAndEndsWithTheConnection) {
  ipc_manager::TestDaemon daemon;
  ipc_manager::IpcManager manager(daemon);
  TunnelConnectionLogic tunnel(manager);
  ConnectionProgress progress(tunnel);
  co_await manager.initialize();
  auto after = [&](DaemonStatus status) {
    daemon.tell(std::move(status));
    // The status is told during the call; the caller then awaits the sleep that is returned.
    return async::sleep(std::chrono::seconds(2));
  };

  co_await after(Connecting{CheckingNetwork()});
  EXPECT_EQ(*progress.displayed(), 8);
  co_await after(Connecting{CheckingNetwork()});
  // Neither the repeated stage nor SettingRoutes moves the figure from 8. EstablishingConnection
  // then takes it to 33.
  co_await after(Connecting{SettingRoutes()});
  EXPECT_EQ(*progress.displayed(), 8);
  const EstablishingConnection establishing{{ip::Address(192, 0, 2, 1), 443}};
  co_await after(Connecting{establishing});
  EXPECT_EQ(*progress.displayed(), 33);
  co_await after(Connected());
  EXPECT_EQ(*progress.displayed(), 100);
  // A new attempt starts over at 8 and does not stay at the 100 of the last connection.
  co_await after(Connecting{CheckingNetwork()});
  EXPECT_EQ(*progress.displayed(), 8);
  co_await after(Unable{NoNetwork()});
  EXPECT_EQ(*progress.displayed(), 0);
}

ASYNC_TEST(StatusTexts, SayWhyConnectingTakesLong) {
  repositories::RegisteredDaemon daemon;
  ipc_manager::IpcManager manager(daemon);
  repositories::Repositories repositories(manager);
  TunnelConnectionLogic tunnel(manager);
  const UIStatusMessageKeeper keeper(manager, repositories, tunnel);
  co_await manager.initialize();
  const EstablishingConnection first{{ip::Address(192, 0, 2, 1), 443}};
  const EstablishingConnection second{{ip::Address(192, 0, 2, 2), 443}};
  // The check comes before each status is told, so it sees 0 and then 6 seconds of trying. Only
  // after the second address, at 12 seconds, is the edge silent: a change of address does not
  // start the count again.
  for (const DaemonStatus& status :
       {DaemonStatus(Connecting{first}), DaemonStatus(Connecting{second})}) {
    EXPECT_FALSE(keeper.state()->is_edge_silent);
    daemon.tell(status);
    co_await async::sleep(std::chrono::seconds(6));
  }
  auto subtitle = [&] { return status_subtitle(*tunnel.state(), *keeper.state(), english); };
  auto reason = [&] { return status_reason(*tunnel.state(), *keeper.state(), english); };
  EXPECT_EQ(subtitle(), "Connecting is taking longer than usual");
  // The reason keeps naming the stage, because only a login page changes it; the subtitle alone
  // speaks of the delay.
  EXPECT_EQ(reason(), "Establishing connection");
  daemon.tell(vayl_ipc::update::CaptivePortalDetected{"http://hotel.example"});
  // Gives the keeper a turn to take in the update before its state is read.
  co_await async::sleep(std::chrono::milliseconds(1));
  EXPECT_EQ(subtitle(), "Network login required");
  EXPECT_EQ(reason(), "Network login required");
  // Leaving the stage ends the silence, and with it the login title, so the subtitle names the
  // stage again.
  daemon.tell(DaemonStatus(Connecting{SettingRoutes()}));
  co_await async::sleep(std::chrono::seconds(1));
  EXPECT_EQ(subtitle(), "Setting split tunnel routes");
}

}  // namespace
}  // namespace home
