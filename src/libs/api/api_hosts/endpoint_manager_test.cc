/*
 * Checks which hosts the manager looks up and which addresses it then gives, against a fake
 * resolver that notes each name it is asked for. A test changes the settings, sends them through
 * updated() and compares the endpoints or the names in `asked`. That list is not emptied between
 * steps, so an expected count includes the lookups of the steps before.
 */
#include "api_hosts/endpoint_manager.h"

#include "async/testing.h"
#include "async/time.h"
#include "product/service_addresses.h"
#include "settings/global_configuration.h"

namespace api_hosts {
namespace {

using namespace std::chrono_literals;
using settings::ComplianceEnvironment;

constexpr ip::Address looked_up(203, 0, 113, 1);
constexpr ip::Address chosen(203, 0, 113, 2);
// What a lookup should give for the ordinary hosts: the resolver's one address and a built-in one
// that the resolver never returned.
const Addresses anycast = {looked_up, product::organization_api_addresses[1]};

// A manager whose resolver takes a second, and knows no IPv6.
struct Hosts {
  // The lambda holds `this`, so the object has to stay where it was built.
  explicit Hosts(const std::optional<std::string>& host_override = {})
      : manager([this](std::string host) { return look_up(std::move(host)); }, host_override) {}

  async::Task<std::vector<ip::Address>> look_up(std::string host) {
    asked.push_back(host);
    // Long enough for a caller with a shorter timeout to give up in the middle of a lookup.
    co_await async::sleep(1s);
    co_return std::vector{looked_up};
  }
  // Not itself a coroutine: the settings are handed over at the call, before the returned task is
  // awaited.
  async::Task<ApiEndpoints> updated() {
    manager.update_from_settings(settings);
    return manager.get_config();
  }

  settings::GlobalConfiguration settings;
  std::vector<std::string> asked;
  // Declared last, so it is destroyed before the list that its lookups write to.
  EndpointManager manager;
};

ASYNC_TEST(EndpointManager, LooksUpOnlyWhatHasBecomeNecessary) {
  Hosts hosts;
  hosts.settings.override_api_endpoint = chosen;
  EXPECT_EQ((co_await hosts.updated()).consumer.ips, Addresses{chosen});
  EXPECT_EQ(hosts.asked.size(), 0u);

  hosts.settings.override_api_endpoint.reset();
  EXPECT_EQ((co_await hosts.updated()).routable_ips(), anycast);
  EXPECT_EQ((co_await hosts.updated()).gf.ips, anycast);
  // Two for the first call without the override and none for the second, whose settings were the
  // same.
  EXPECT_EQ(hosts.asked.size(), 2u);

  hosts.settings.compliance_environment = ComplianceEnvironment::FedrampHigh;
  EXPECT_EQ((co_await hosts.updated()).gf.api_sni.sni(), product::fedramp_api_host);
  EXPECT_EQ(hosts.asked.size(), 4u);
}

ASYNC_TEST(EndpointManager, KeepsTheHostsOwnAddressesReachableWhileTheApiDecides) {
  Hosts hosts;
  hosts.settings.global_acceleration = settings::GlobalAcceleration{
      .api_endpoints = {{chosen, 443}}, .autoswitch = true, .decision_in_region = true};
  const auto endpoints = co_await hosts.updated();
  EXPECT_EQ(endpoints.gf.ips, Addresses{chosen});
  // Addresses is a set, so the chosen address counts once even if several hosts use it.
  EXPECT_EQ(endpoints.routable_ips().size(), 3u);
}

ASYNC_TEST(EndpointManager, ARegistrationOfAnotherEnvironmentHasItsOwnHost) {
  Hosts hosts;
  co_await hosts.updated();
  const auto other = co_await hosts.manager.get_config_for(ComplianceEnvironment::FedrampHigh);
  EXPECT_TRUE(other.gf.ips.contains(product::fedramp_api_addresses[1]));
  // The answer for the other environment must not replace the one kept for the settings.
  EXPECT_EQ((co_await hosts.manager.get_config()).gf.ips, anycast);
}

ASYNC_TEST(EndpointManager, AGivenHostStaysWhateverTheEnvironment) {
  Hosts hosts("staging.example");
  hosts.settings.compliance_environment = ComplianceEnvironment::FedrampHigh;
  co_await hosts.updated();
  const auto endpoints = co_await hosts.manager.get_config_for(ComplianceEnvironment::Normal);
  EXPECT_EQ(endpoints.gf.api_sni.sni(), "staging.example");
  // Both entries come from one round of lookups; the other environment adds no third, as the name
  // is the same.
  EXPECT_EQ(hosts.asked, std::vector<std::string>(2, "staging.example"));
}

ASYNC_TEST(EndpointManager, ALookupThatIsAbandonedIsMadeByTheNext) {
  Hosts hosts;
  // The lookup needs 1 s and is cut off after 500 ms, so the next caller has to begin it again.
  EXPECT_FALSE(co_await async::timeout(500ms, hosts.updated()));
  EXPECT_EQ((co_await hosts.manager.get_config()).gf.ips, anycast);
}

}  // namespace
}  // namespace api_hosts
