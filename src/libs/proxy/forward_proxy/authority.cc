/*
 * Turns the destination that a client names into an Authority, or refuses it. Addresses from
 * parse_target go through socket_authority, which adds the brackets of IPv6; names get their port
 * appended and pass the same checks in parse_authority as text from HTTP.
 */
#include "forward_proxy/authority.h"

#include "http/uri.h"
#include "text/ascii.h"

namespace forward_proxy {

bool Authority::is_ip_literal() const {
  return ip::SocketAddress::from_text(to_text()).has_value();
}

std::string Authority::to_text() const { return host + ":" + std::to_string(port); }

bool Authority::operator==(const Authority& other) const {
  return port == other.port && text::equal_ignoring_case(host, other.host);
}

Authority socket_authority(const ip::SocketAddress& address) {
  std::string host = address.address.to_text();
  return {address.address.is_v6() ? "[" + host + "]" : host, address.port};
}

std::optional<Authority> parse_target(std::string_view host, std::uint16_t port) {
  if (auto address = ip::Address::from_text(host)) return socket_authority({*address, port});
  return parse_authority(std::string(host) + ":" + std::to_string(port), std::nullopt);
}

std::optional<Authority> parse_authority(std::string_view text,
                                         std::optional<std::uint16_t> default_port) {
  auto uri = http::Uri::from_text(text);
  // Comparing with the whole text refuses whatever surrounds host and port, such as a path.
  if (!uri || uri->host_and_port() != text || uri->host().empty()) return std::nullopt;
  // A port that is there and is no number must not become the default.
  std::string_view rest = text.substr(uri->host().size());
  if (!rest.empty() && !rest.starts_with(':')) return std::nullopt;
  // Both `host` and `host:` take the default port, and are refused if there is none.
  auto port = rest.size() <= 1 ? default_port : uri->port();
  if (!port) return std::nullopt;
  Authority authority{std::string(uri->host()), *port};
  bool has_brackets = text.find_first_of("[]") != std::string_view::npos;
  // Brackets may only enclose an address: `[::1]:80` passes, `[name]:80` does not.
  if (has_brackets && !(text.starts_with('[') && authority.is_ip_literal())) return std::nullopt;
  return authority;
}

}  // namespace forward_proxy
