#include "dns_proxy/reverse_zones.h"

#include <fmt/format.h>

namespace dns_proxy {

std::vector<dns::Name> get_arpa_reverses(const ip::Network& network) {
  // A label stands for a byte of IPv4, or for half a byte of IPv6.
  const ip::Address address = network.masked().address();
  const unsigned label_bits = address.is_v4() ? 8 : 4;
  auto unit = [&](unsigned index) -> unsigned {
    if (address.is_v4()) return address.bytes()[index];
    return address.bytes()[index / 2] >> (index % 2 == 0 ? 4 : 0) & 0xf;
  };
  auto label = [&](unsigned value) {
    return address.is_v4() ? fmt::format("{}.", value) : fmt::format("{:x}.", value);
  };

  const unsigned whole = network.prefix() / label_bits;
  std::string zone = address.is_v4() ? "in-addr.arpa." : "ip6.arpa.";
  for (unsigned index = 0; index < whole; ++index) zone.insert(0, label(unit(index)));

  const unsigned fixed_bits = network.prefix() % label_bits;
  if (fixed_bits == 0) return {dns::Name::from_text(zone).value()};
  std::vector<dns::Name> zones;
  for (unsigned offset = 0; offset < 1u << (label_bits - fixed_bits); ++offset)
    zones.push_back(dns::Name::from_text(label(unit(whole) + offset) + zone).value());
  return zones;
}

}  // namespace dns_proxy
