#pragma once

#include <cstdint>
#include <expected>
#include <string>
#include <string_view>

#include "tls/server_name.h"

namespace tls_utilities {

enum class NetworkHostError : std::uint8_t { InvalidHostname, InvalidServerName };
std::string_view to_text(NetworkHostError error);
std::string_view to_debug(NetworkHostError error);

// The address of a TLS connection, and the server name to verify.
struct NetworkHost {
  std::string address;  // host:port, to be resolved
  tls::ServerName server_name;

  // An IPv6 address has no brackets.
  static std::expected<NetworkHost, NetworkHostError> create(std::string_view host,
                                                             std::uint16_t port);
  // From host:port, where an IPv6 address has brackets.
  static std::expected<NetworkHost, NetworkHostError> from_host(std::string_view address);
};

}  // namespace tls_utilities
