/*
 * Pairs the address to dial with the server name to verify, both taken from the same text. Both
 * factories end in one helper, which keeps the address as given and fails when the host part is no
 * valid server name. Nothing is resolved here.
 */
#include "tls_utilities/network_host.h"

namespace tls_utilities {
namespace {

std::expected<NetworkHost, NetworkHostError> make(std::string address, std::string_view host) {
  auto name = tls::ServerName::from_text(host);
  if (!name) return std::unexpected(NetworkHostError::InvalidServerName);
  return NetworkHost{std::move(address), *std::move(name)};
}

}  // namespace

std::string_view to_text(NetworkHostError error) {
  return error == NetworkHostError::InvalidHostname ? "Failed to parse hostname"
                                                    : "Failed to parse server name";
}

std::string_view to_debug(NetworkHostError error) {
  return error == NetworkHostError::InvalidHostname ? "InvalidHostname" : "InvalidServerName";
}

std::expected<NetworkHost, NetworkHostError> NetworkHost::create(std::string_view host,
                                                                 std::uint16_t port) {
  return make(std::string(host) + ":" + std::to_string(port), host);
}

std::expected<NetworkHost, NetworkHostError> NetworkHost::from_host(std::string_view address) {
  const bool has_brackets = address.starts_with('[');
  const std::string_view host = address.substr(has_brackets ? 1 : 0);
  // "[::1]:443" loses its first bracket and ends at "]", which gives "::1". "localhost" has no
  // colon, so find returns npos and substr keeps it whole.
  return make(std::string(address), host.substr(0, host.find(has_brackets ? ']' : ':')));
}

}  // namespace tls_utilities
