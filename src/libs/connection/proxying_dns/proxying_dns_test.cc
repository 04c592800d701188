/*
 * Runs the DNS half of a connection in test surroundings and looks at two things that depend on
 * when it reads them: the fallback servers after connect(), and a log line written during
 * construction. The stubs for routes and for the system's DNS settings accept whatever they are
 * given and change nothing. The first test goes through connect() and stop(), the second only
 * through the constructor.
 */
#include "proxying_dns/proxying_dns.h"

#include <gmock/gmock.h>

#include "async/testing.h"
#include "connection_config/test_surroundings.h"
#include "events/capture.h"
#include "product/service_addresses.h"
#include "test_network/test_network.h"

namespace proxying_dns {
namespace {

using testing::Contains;
using testing::HasSubstr;

struct NoRoutes final : split_tunnel::RouteManager {
  error::IoResult<> include_in_tunnel(const ip::Address&) override { return {}; }
  error::IoResult<> exclude_from_tunnel(const ip::Address&) override { return {}; }
};

// Handed over as the writer, it takes the place of the daemon's own installing, which a null
// writer would ask for.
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
  // Sent after the object was made and before connect(), so that the expected servers are those of
  // the network at connect(), not at construction.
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

// The policy that has named the environment may have a typo. Without names, nobody could send the
// Mac a corrected one.
ASYNC_TEST(ProxyingDns, AsksTheResolverOfTheEnvironmentThatTheDeviceIsRegisteredIn) {
  connection_config::TestSurroundings daemon;
  daemon.settings.gateway_id = "a1b2c3";
  daemon.registration.secrets.compliance_environment = settings::ComplianceEnvironment::FedrampHigh;
  // Has to exist before the object, because the expected line is logged while the constructor
  // runs.
  events::Capture log("settings");
  const ProxyingDns dns(daemon.config(), daemon.registration);
  EXPECT_THAT(log.lines(),
              Contains(HasSubstr("doh_suffix=" + std::string(product::fedramp_doh_domain))));
  co_return;
}

}  // namespace
}  // namespace proxying_dns
