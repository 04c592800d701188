#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "ip/socket_address.h"

namespace forward_proxy {

// Where a client wants to go. Only the functions below make one, so it is fit for a CONNECT.
struct Authority {
  std::string host;  // a name in visible ASCII, or an address; one of IPv6 in brackets
  std::uint16_t port = 0;

  bool is_ip_literal() const;
  std::string to_text() const;                    // host:port
  bool operator==(const Authority& other) const;  // whatever the letter case
};

Authority socket_authority(const ip::SocketAddress& address);
// Of SOCKS, where an address may come as a name, and without brackets.
std::optional<Authority> parse_target(std::string_view host, std::uint16_t port);
// Of HTTP: a host and a port, and nothing else.
std::optional<Authority> parse_authority(std::string_view text,
                                         std::optional<std::uint16_t> default_port);

}  // namespace forward_proxy
