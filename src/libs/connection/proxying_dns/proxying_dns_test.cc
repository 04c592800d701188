#include "proxying_dns/proxying_dns.h"

#include "async/testing.h"
#include "connection_config/test_surroundings.h"
#include "test_network/test_network.h"

namespace proxying_dns {
namespace {

struct NoRoutes final : split_tunnel::RouteManager {
  error::IoResult<> include_in_tunnel(const ip::Address&) override { return {}; }
  error::IoResult<> exclude_from_tunnel(const ip::Address&) override { return {}; }
};

struct NoSystem final : system_dns::SystemDnsWriter {
  async::Task<error::Result<>> install(std::vector<ip::Address>,
                                       std::vector<std::string>) override {
    co_return {};
  }
  async::Task<> withdraw() override { co_return; }
};

// As after a sleep: the Mac gets the network's answer while the tunnel is being made.
NETWORK_TEST(ProxyingDns, FallsBackToTheResolversOfTheNetworkThatItStartsIn) {
  connection_config::TestSurroundings daemon;
  daemon.settings.operation_mode = settings::OperationMode::VaylWithDnsOverHttps;
  ProxyingDns dns(daemon.config(), daemon.registration);
  auto network = daemon.network.value();
  network.dns_servers = {{{192, 168, 1, 1}, 53}};
  daemon.network.send(network);
  EXPECT_TRUE(co_await dns.connect(
      {.kind = connection_config::DnsUpstreamKind::DnsOverHttps,
       .resolvers = {.inside_tunnel = true, .endpoints = {{{192, 0, 2, 53}, 443}}},
       .retry = {},
       .log_sender = async::BroadcastSender<dns_log::DnsLogEntry>(1),
       .route_manager = std::make_unique<NoRoutes>(),
       .writer = std::make_unique<NoSystem>()}));
  EXPECT_EQ(dns.default_fallbacks(),
            system_dns::FallbackServers(network.dns_servers.begin(), network.dns_servers.end()));
  co_await dns.stop();
}

}  // namespace
}  // namespace proxying_dns
