#include "dns_proxy/reverse_zones.h"

#include <gtest/gtest.h>

namespace dns_proxy {
namespace {

TEST(ReverseZones, CoverExactlyTheNetwork) {
  struct Case {
    const char* network;
    std::size_t count;
    const char* first;
    const char* last;
  };
  for (auto [network, count, first, last] : std::initializer_list<Case>{
           {"0.0.0.0/0", 1, "in-addr.arpa.", "in-addr.arpa."},
           {"192.168.1.7/24", 1, "1.168.192.in-addr.arpa.", "1.168.192.in-addr.arpa."},
           {"192.168.1.7/32", 1, "7.1.168.192.in-addr.arpa.", "7.1.168.192.in-addr.arpa."},
           {"172.20.0.0/12", 16, "16.172.in-addr.arpa.", "31.172.in-addr.arpa."},
           {"255.0.0.0/1", 128, "128.in-addr.arpa.", "255.in-addr.arpa."},
           {"::/0", 1, "ip6.arpa.", "ip6.arpa."},
           {"fc00::/7", 2, "c.f.ip6.arpa.", "d.f.ip6.arpa."},
           {"FE80::1/10", 4, "8.e.f.ip6.arpa.", "b.e.f.ip6.arpa."}}) {
    auto zones = get_arpa_reverses(ip::Network::from_text(network).value());
    ASSERT_EQ(zones.size(), count) << network;
    EXPECT_EQ(zones.front().to_text(), first);
    EXPECT_EQ(zones.back().to_text(), last);
  }
  ip::Address host(0x2001, 0xdb8, 0, 0, 0, 0, 0, 0x1a);
  EXPECT_EQ(get_arpa_reverses(ip::Network(host)), std::vector{dns::Name::reverse_of(host)});
}

}  // namespace
}  // namespace dns_proxy
