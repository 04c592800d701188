#pragma once

#include "ip/address.h"

namespace ip {

// Where a socket is bound or connected to.
struct SocketAddress {
  Address address;
  std::uint16_t port = 0;
  std::uint32_t scope = 0;  // the interface of an IPv6 link-local address

  std::string to_text() const;  // 192.0.2.1:443, [2001:db8::1]:443, [fe80::1%4]:443
  static std::expected<SocketAddress, SyntaxError> from_text(std::string_view text);
  static constexpr std::string_view expectation = "socket address";  // for readers

  auto operator<=>(const SocketAddress&) const = default;
};

}  // namespace ip

template <>
struct std::hash<ip::SocketAddress> {
  std::size_t operator()(const ip::SocketAddress& address) const noexcept;
};
