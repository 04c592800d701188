#include "routing/prefix.h"

#include <arpa/inet.h>

#include <algorithm>

namespace routing {

Prefix Prefix::of(std::span<const std::uint8_t> address, unsigned length) {
  Prefix prefix{.is_v6 = address.size() == 16, .length = static_cast<std::uint8_t>(length)};
  std::copy_n(address.begin(), std::min(address.size(), prefix.bytes.size()), prefix.bytes.begin());
  return prefix;
}

Prefix Prefix::host(std::span<const std::uint8_t> address) {
  return of(address, address.size() == 16 ? 128 : 32);
}

Prefix Prefix::masked() const {
  Prefix prefix = *this;
  int left = length;
  for (std::uint8_t& byte : prefix.bytes) {
    byte &= static_cast<std::uint8_t>(0xff00 >> std::clamp(left, 0, 8));
    left -= 8;
  }
  return prefix;
}

bool Prefix::contains(const Prefix& other) const {
  return length <= other.length && of(other.address(), length).masked() == masked();
}

std::string Prefix::address_text() const {
  char text[INET6_ADDRSTRLEN];
  return inet_ntop(is_v6 ? AF_INET6 : AF_INET, bytes.data(), text, sizeof text);
}

std::string Prefix::to_text() const { return address_text() + "/" + std::to_string(length); }

}  // namespace routing
