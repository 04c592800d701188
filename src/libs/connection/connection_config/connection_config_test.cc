/*
 * Tests the values derived for a connection: the use of the network extension, the timeouts of a
 * connector, the kind of DNS upstream and the endpoints at which it is reached. The first two
 * build whole configurations from TestSurroundings, the others call the resolver functions
 * directly.
 */
#include "connection_config/connection_config.h"

#include <gmock/gmock.h>

#include "async/testing.h"
#include "connection_config/resolver_split.h"
#include "connection_config/test_surroundings.h"

namespace connection_config {
namespace {

using namespace std::chrono_literals;
using settings::OperationMode;
using enum settings::DnsMode;

ASYNC_TEST(ConnectionConfig, UsesTheExtensionOnlyWhereItHasSomethingToDo) {
  TestSurroundings around;
  EXPECT_FALSE(around.config()->use_network_extension);
  around.settings.tunnel_provider = settings::TunnelProvider::NetworkExtension;
  // Each call changes the shared settings and builds a new configuration from them; the provider
  // set above stays in force.
  auto uses = [&](OperationMode mode, bool non_primary_dns) {
    around.settings.operation_mode = mode;
    around.settings.non_primary_dns = non_primary_dns;
    return around.config()->use_network_extension;
  };
  EXPECT_TRUE(uses(OperationMode::TunnelOnly, true));
  EXPECT_TRUE(uses(OperationMode::DnsOverTls, false));
  // This mode has no tunnel, and with non_primary_dns there are no resolvers to install either, so
  // nothing is left for the extension.
  EXPECT_FALSE(uses(OperationMode::DnsOverTls, true));
  EXPECT_FALSE(uses(OperationMode::VaylProxy, false));
  co_return;
}

ASYNC_TEST(ConnectionConfig, MakesAConnectorGiveUpOnTheEdgeAfterThreeSeconds) {
  TestSurroundings around;
  // Without a connector the null configurator of DesktopPlatform is passed on as it is.
  EXPECT_EQ(around.config()->tunnel_settings.socket_configurator, nullptr);
  around.registration.config.connector_config.emplace();
  auto tunnel = around.config()->tunnel_settings;
  EXPECT_EQ(tunnel.idle_timeout.effective(), 3s);
  // The keepalive comes from the wrapper, which exists although the platform has no configurator.
  EXPECT_EQ(tunnel.socket_configurator->tcp_keepalive()->tcp_timeout(), 3s);
  co_return;
}

// The settings start in the mode Vayl. A gateway changes the upstream to HTTPS, but does not give
// one to a mode without DNS.
TEST(UpstreamKind, FollowsTheModeUnlessThereIsAGateway) {
  settings::GlobalConfiguration settings;
  EXPECT_EQ(dns_upstream_kind(settings), DnsOverVayl);
  settings.gateway_id = "abc";
  EXPECT_EQ(dns_upstream_kind(settings), DnsOverHttps);
  settings.operation_mode = OperationMode::TunnelOnly;
  EXPECT_EQ(dns_upstream_kind(settings), std::nullopt);
}

// Each row is compared as one text, so the order of the endpoints counts too. Inside the tunnel
// only the first resolver is used. The override replaces both resolvers, but only for HTTPS
// outside the tunnel: the fourth row ignores it because the connection stays inside, the seventh
// because the upstream uses TLS.
TEST(ResolverSplit, SaysWhereTheUpstreamIsReached) {
  const ip::Address other(9, 9, 9, 9);
  struct Case {
    DnsUpstreamKind kind;
    bool has_tunnel;
    std::optional<ip::Address> override_ip;
    bool outside;
    std::string expected;
  };
  for (const Case& row : std::initializer_list<Case>{
           {DnsOverHttps, true, {}, true, "outside 10.0.0.1:443 10.0.0.2:443"},
           {DnsOverHttps, true, {}, false, "inside 10.0.0.1:443"},
           {DnsOverHttps, true, other, true, "outside 9.9.9.9:443"},
           {DnsOverHttps, true, other, false, "inside 10.0.0.1:443"},
           {DnsOverHttps, false, other, false, "outside 9.9.9.9:443"},
           {DnsOverHttps, false, {}, false, "outside 10.0.0.1:443 10.0.0.2:443"},
           {DnsOverTls, true, other, false,
            "outside 10.0.0.1:853 10.0.0.1:443 10.0.0.2:853 10.0.0.2:443"},
           {DnsOverVayl, true, other, true, "inside 10.0.0.1:53"},
       }) {
    auto split = DnsResolverSplitConfig::from_mode(
        row.kind, row.has_tunnel, {ip::Address(10, 0, 0, 1), ip::Address(10, 0, 0, 2)},
        row.override_ip, row.outside);
    std::string text = split.inside_tunnel ? "inside" : "outside";
    for (const auto& endpoint : split.endpoints) text += " " + endpoint.to_text();
    EXPECT_EQ(text, row.expected);
    // Plain DNS inside the tunnel needs UDP as well as TCP; the encrypted kinds use TCP alone.
    EXPECT_EQ(split.protocols.size(), row.kind == DnsOverVayl ? 2u : 1u);
  }
}

}  // namespace
}  // namespace connection_config
