#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "ip/socket_address.h"

namespace forward_proxy {

// The destination that a client requests. It is always valid for a CONNECT request, because only
// the functions below create it.
struct Authority {
  std::string host;  // a name in visible ASCII, or an address; one of IPv6 in brackets
  std::uint16_t port = 0;

  bool is_ip_literal() const;
  std::string to_text() const;                    // host:port
  bool operator==(const Authority& other) const;  // whatever the letter case
};

Authority socket_authority(const ip::SocketAddress& address);
// From a SOCKS request, in which an address may be sent as a name and has no brackets.
std::optional<Authority> parse_target(std::string_view host, std::uint16_t port);
// From an HTTP request: a host and a port, and nothing else.
std::optional<Authority> parse_authority(std::string_view text,
                                         std::optional<std::uint16_t> default_port);

}  // namespace forward_proxy
