#include "settings/queries.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <limits>

#include "async/testing.h"
#include "async/time.h"
#include "settings/global_configuration.h"

namespace settings {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

constexpr auto forever = std::numeric_limits<std::uint64_t>::max();

ASYNC_TEST(IsSwitchedOn, FollowsTheSwitchTheLockAndThePause) {
  GlobalConfiguration c;
  EXPECT_FALSE(is_switched_on(c));
  c.always_on = true;
  EXPECT_TRUE(is_switched_on(c));

  // With automatic reconnection, the pause decides.
  c.always_on = false;
  c.auto_connect = 60;
  EXPECT_TRUE(is_switched_on(c));
  c.unpause_time = EndTime::indefinitely();
  EXPECT_FALSE(is_switched_on(c));
  c.unpause_time = EndTime::after(90500ms);
  EXPECT_FALSE(is_switched_on(c));
  EXPECT_EQ(pause_end_secs(c), 90);
  co_await async::sleep(91s);
  EXPECT_TRUE(is_switched_on(c));
  EXPECT_EQ(pause_end_secs(c), 0);

  // Under a lock, only an emergency disconnects.
  c.unpause_time = EndTime::indefinitely();
  c.switch_locked = true;
  EXPECT_TRUE(is_switched_on(c));
  c.emergency_disconnect.emplace();
  EXPECT_TRUE(is_switched_on(c));
  c.emergency_disconnect->disconnect = true;
  EXPECT_FALSE(is_switched_on(c));
}

TEST(PauseEnd, WithoutAPauseDependsOnAutomaticReconnection) {
  GlobalConfiguration c;
  EXPECT_EQ(pause_end_secs(c), forever);
  c.auto_connect = 0;
  EXPECT_EQ(pause_end_secs(c), forever);
  c.auto_connect = 60;
  EXPECT_EQ(pause_end_secs(c), 0);
  c.unpause_time = EndTime::indefinitely();
  EXPECT_EQ(pause_end_secs(c), forever);
}

TEST(Restart, IsRequiredForWhatAConnectionWasMadeWith) {
  using Change = void (*)(GlobalConfiguration&);
  auto restarts = [](Change change) {
    GlobalConfiguration before;
    before.external_emergency_signal_settings.emplace();
    before.pkix_config.emplace();
    GlobalConfiguration after = before;
    change(after);
    EXPECT_EQ(requires_restart(before, after), requires_restart(after, before));
    return requires_restart(before, after);
  };
  int number = 0;
  for (Change change : std::initializer_list<Change>{
           [](auto& c) { c.operation_mode = OperationMode::vayl_proxy(1); },
           [](auto& c) { c.pkix_config->ca_bundle = CaBundle("pem"); },
           [](auto& c) { c.lan_access_time = EndTime::indefinitely(); },
           [](auto& c) { c.emergency_disconnect = EmergencyDisconnect{.disconnect = true}; },
           [](auto& c) {
             c.external_emergency_signal_settings->signal_url =
                 *url::IpUrl::from_text("https://192.0.2.1/");
           }}) {
    EXPECT_TRUE(restarts(change)) << number++;
  }
  for (Change change : std::initializer_list<Change>{
           [](auto& c) { c.always_on = true; },
           [](auto& c) { c.unpause_time = EndTime::indefinitely(); },
           [](auto& c) { c.vayl_tunnel_protocol = VaylTunnelProtocol::Wireguard; },
           [](auto& c) { c.emergency_disconnect.emplace(); },
           [](auto& c) { c.global_acceleration_override = GlobalAccelerationOverride::Anycast; },
           [](auto& c) { c.external_emergency_signal_settings->polling_interval = 60s; }}) {
    EXPECT_FALSE(restarts(change)) << number++;
  }
}

TEST(Restart, IsRequiredByAnOverrideThatChangesTheEndpoints) {
  GlobalConfiguration before;
  before.global_acceleration =
      GlobalAcceleration{.masque_endpoints = {{ip::Address(192, 0, 2, 1), 1}},
                         .wireguard_endpoints = {{ip::Address(192, 0, 2, 1), 2}},
                         .decision_in_region = true,
                         .allow_manual_override = true};
  auto restarts_with = [&](GlobalAccelerationOverride choice) {
    GlobalConfiguration after = before;
    after.global_acceleration_override = choice;
    return requires_restart(before, after);
  };
  EXPECT_TRUE(restarts_with(GlobalAccelerationOverride::Anycast));
  EXPECT_FALSE(restarts_with(GlobalAccelerationOverride::GlobalAcceleration));
  GlobalConfiguration after = before;
  after.vayl_tunnel_protocol = VaylTunnelProtocol::Wireguard;
  EXPECT_FALSE(requires_restart(before, after));
}

// ---- Endpoints ----

TEST(Endpoints, AreReplacedByAnOverrideOrByGlobalAcceleration) {
  const ip::Address set(192, 0, 2, 1), accelerated(192, 0, 2, 2);
  GlobalConfiguration c;
  EXPECT_EQ(select_api_endpoints(c), std::nullopt);
  c.global_acceleration = GlobalAcceleration{.masque_endpoints = {{accelerated, 1}},
                                             .wireguard_endpoints = {{accelerated, 2}},
                                             .api_endpoints = {{accelerated, 3}},
                                             .decision_in_region = true};
  EXPECT_EQ(select_api_endpoints(c), std::vector{accelerated});
  EXPECT_EQ(select_vayl_endpoints(c), (std::vector{ip::SocketAddress{accelerated, 1}}));
  c.vayl_tunnel_protocol = VaylTunnelProtocol::Wireguard;
  EXPECT_EQ(select_vayl_endpoints(c), (std::vector{ip::SocketAddress{accelerated, 2}}));
  c.override_api_endpoint = set;
  EXPECT_EQ(select_api_endpoints(c), std::vector{set});

  // Outside the region neither counts, unless the user may and does choose.
  c.global_acceleration->autoswitch = true;
  c.global_acceleration->decision_in_region = false;
  EXPECT_EQ(select_api_endpoints(c), std::nullopt);
  c.global_acceleration_override = GlobalAccelerationOverride::GlobalAcceleration;
  EXPECT_EQ(select_api_endpoints(c), std::nullopt);
  c.global_acceleration->allow_manual_override = true;
  EXPECT_EQ(select_api_endpoints(c), std::vector{set});
  c.global_acceleration->decision_in_region = true;
  c.global_acceleration_override = GlobalAccelerationOverride::Anycast;
  EXPECT_EQ(select_api_endpoints(c), std::nullopt);
}

TEST(DohResolvers, AreThoseOfTheGatewayOrOfTheFilter) {
  GlobalConfiguration c;
  c.dns_policy.doh_ips = {ip::Address(192, 0, 2, 9)};
  EXPECT_EQ(doh_resolvers(c).ips, DnsPolicy::built_in_doh_ips());
  c.families = Families::Full;
  EXPECT_EQ(doh_resolvers(c).hostname, "full.dns.quorvane.example");
  c.gateway_id = "g1";
  EXPECT_THAT(doh_resolvers(c).ips, ElementsAre(ip::Address(192, 0, 2, 9)));
  EXPECT_EQ(doh_resolvers(c).hostname, "g1.gateway.quorvane.example");
  c.compliance_environment = ComplianceEnvironment::FedrampHigh;
  EXPECT_EQ(doh_resolvers(c).hostname, "g1.fed.gateway.quorvane.example");
}

// ---- Changes in logs ----

TEST(SettingsDifference, HidesCertificatesAndSecrets) {
  GlobalConfiguration before;
  EXPECT_EQ(diff_string(before, before), "{}");
  GlobalConfiguration after = before;
  after.always_on = true;
  after.auth_client_secret = secret::Text("s3cret");
  after.pkix_config = PkixConfig{.ca_bundle = CaBundle("pem")};
  EXPECT_EQ(diff_string(before, after),
            R"({always_on: false->true, auth_client_secret: null->"REDACTED", : <pkix_config> )"
            R"(Added: [{"ca_bundle":"sha256:)" +
                after.pkix_config->ca_bundle_hash() + R"(","sni":{"tunnel":"","proxy":""}}] , })");
}

TEST(SettingsDifference, HidesWhyGlobalAccelerationWasDecided) {
  GlobalConfiguration before;
  before.global_acceleration = GlobalAcceleration{.decision_reason = "far"};
  GlobalConfiguration after = before;
  after.global_acceleration = GlobalAcceleration{.autoswitch = true, .decision_reason = "near"};
  EXPECT_EQ(diff_string(before, after), "{global_acceleration.autoswitch: false->true, }");
}

TEST(SettingsDifference, IsNotMadeByAPauseThatGoesOn) {
  GlobalConfiguration paused;
  paused.unpause_time = EndTime::after(90s);
  EXPECT_EQ(diff_string(paused, paused), "{}");
}

}  // namespace
}  // namespace settings
