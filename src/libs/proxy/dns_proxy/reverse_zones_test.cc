#include "dns_proxy/reverse_zones.h"

#include <gtest/gtest.h>

namespace dns_proxy {
namespace {

TEST(ReverseNames, StandForTheNetworkWhoseNamesTheyHave) {
  auto network_of = [](std::string_view name) {
    auto network = network_of_reverse_name(dns::Name::from_text(name).value());
    return network ? network->to_text() : "";
  };
  for (auto [name, network] : std::initializer_list<std::pair<const char*, const char*>>{
           {"in-addr.arpa.", "0.0.0.0/0"},
           {"7.1.168.192.In-Addr.ARPA", "192.168.1.7/32"},
           {"1.168.192.in-addr.arpa.", "192.168.1.0/24"},
           {"0/25.1.168.192.in-addr.arpa.", "192.168.1.0/24"},
           {"256.168.192.in-addr.arpa.", "192.168.0.0/16"},
           {"9.7.1.168.192.in-addr.arpa.", "192.168.1.7/32"},
           {"lb._dns-sd._udp.0.1.168.192.in-addr.arpa.", "192.168.1.0/32"},
           {"ip6.arpa.", "::/0"},
           {"C.f.ip6.arpa.", "fc00::/8"},
           {"8.e.f.ip6.arpa.", "fe80::/12"},
           {"10.e.f.ip6.arpa.", "fe00::/8"},
           {"arpa.", ""},
           {"home.arpa.", ""},
           {"1.in-addr.arpa.example.", ""}}) {
    EXPECT_EQ(network_of(name), network) << name;
  }
  const ip::Address host(0x2001, 0xdb8, 0, 0, 0, 0, 0, 0x1a);
  EXPECT_EQ(network_of_reverse_name(dns::Name::reverse_of(host)), ip::Network(host));
}

}  // namespace
}  // namespace dns_proxy
