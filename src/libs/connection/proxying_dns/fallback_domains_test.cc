/*
 * Checks which names fallback_domains_of() leaves to the network's resolvers: configured suffixes,
 * the NAT64 name, and the reverse names of addresses outside the tunnel.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "proxying_dns/proxying_dns.h"
#include "settings/global_configuration.h"

namespace proxying_dns {
namespace {

TEST(FallbackDomains, WithAnEmptyListOfServersHaveThoseOfTheNetwork) {
  settings::GlobalConfiguration settings;
  settings.fallback_domains = {{.suffix = "corp.example", .dns_server = {{}}}};
  // The list is present but empty, which must come out like no list at all. The configured domain
  // stands first, before the reverse zones.
  EXPECT_EQ(fallback_domains_of(settings, {}).at(0).servers, std::nullopt);
}

TEST(FallbackDomains, HaveTheNameOfTheNetworksNat64WithoutATunnel) {
  settings::GlobalConfiguration settings;
  const auto name = dns::Name::from_text("ipv4only.arpa.").value();
  // Reads the settings anew at each call, so the changes below take effect.
  auto has_name = [&] {
    const auto domains = fallback_domains_of(settings, {});
    return std::ranges::count(domains, name, &dns_proxy::FallbackDomain::domain) != 0;
  };
  EXPECT_FALSE(has_name());
  settings.operation_mode = settings::OperationMode::DnsOverTls;
  EXPECT_TRUE(has_name());
  settings.disable_auto_fallback = true;
  EXPECT_FALSE(has_name()) << "it would be refused";
}

// With the names of each excluded network there would be hundreds of thousands.
TEST(FallbackDomains, HaveTheReverseNamesOfExcludedAddressesInFewRules) {
  split_tunnel::ActiveSplitConfig split{.config = {.mode = settings::SplitConfig::Include}};
  for (std::uint8_t i = 0; i < 250; ++i)
    split.config.ips.push_back({ip::Network({10, i, 0, i}, 32), {}});
  auto domains = fallback_domains_of({}, split);
  EXPECT_LT(domains.size(), 10);

  const dns_proxy::FallbackBehavior fallback(dns_proxy::build_fallback_rules(domains, {}, nullptr),
                                             std::make_shared<dns_proxy::DefaultClientSlot>());
  auto goes_to_the_network = [&](const dns::Name& name) {
    return fallback.maybe_resolve_with_fallback(dns::Message::query({name})).has_value();
  };
  EXPECT_TRUE(goes_to_the_network(dns::Name::reverse_of({192, 168, 1, 1})));
  EXPECT_TRUE(goes_to_the_network(dns::Name::reverse_of({0x2001, 0xdb8, 0, 0, 0, 0, 0, 1})));
  EXPECT_TRUE(goes_to_the_network(dns::Name::reverse_of({10, 7, 0, 8})));
  EXPECT_FALSE(goes_to_the_network(dns::Name::reverse_of({10, 7, 0, 7})));
  EXPECT_FALSE(goes_to_the_network(dns::Name::from_text("7.10.in-addr.arpa.").value()));
}

}  // namespace
}  // namespace proxying_dns
