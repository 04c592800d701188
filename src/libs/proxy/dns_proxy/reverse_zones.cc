#include "dns_proxy/reverse_zones.h"

#include <array>
#include <charconv>
#include <span>
#include <string_view>
#include <vector>

namespace dns_proxy {

std::optional<ip::Network> network_of_reverse_name(const dns::Name& name) {
  const dns::Name lower = name.lower_cased();
  std::vector<std::string_view> labels;
  for (std::string_view rest = lower.labels(); !rest.empty();) {
    const std::size_t size = static_cast<std::uint8_t>(rest.front());
    labels.push_back(rest.substr(1, size));
    rest.remove_prefix(1 + size);
  }
  if (labels.size() < 2 || labels.back() != "arpa") return std::nullopt;
  labels.pop_back();
  const bool is_v4 = labels.back() == "in-addr";
  if (!is_v4 && labels.back() != "ip6") return std::nullopt;
  labels.pop_back();

  // A label stands for a byte of IPv4, or for half a byte of IPv6.
  const unsigned label_bits = is_v4 ? 8 : 4, all_bits = is_v4 ? 32 : 128;
  std::array<std::uint8_t, 16> bytes{};
  unsigned prefix = 0;
  for (; !labels.empty() && prefix < all_bits; labels.pop_back(), prefix += label_bits) {
    const std::string_view label = labels.back();
    const char* end = label.data() + label.size();
    unsigned value = 0;
    auto read = std::from_chars(label.data(), end, value, is_v4 ? 10 : 16);
    if (read.ec != std::errc() || read.ptr != end || value >= 1u << label_bits) break;
    bytes[prefix / 8] |= static_cast<std::uint8_t>(value << (8 - label_bits - prefix % 8));
  }
  std::span<const std::uint8_t, 16> all(bytes);
  return ip::Network(is_v4 ? ip::Address(all.first<4>()) : ip::Address(all), prefix);
}

}  // namespace dns_proxy
