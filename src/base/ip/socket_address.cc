/*
 * Writes and reads an address with its port, and hashes the pair. Brackets mark IPv6 in both
 * directions, because its own colons would otherwise run into the one before the port.
 */
#include "ip/socket_address.h"

#include "text/number.h"

namespace ip {
std::string SocketAddress::to_text() const {
  std::string text = address.to_text();
  if (address.is_v6()) {
    if (scope != 0) text += '%' + std::to_string(scope);
    text = '[' + text + ']';
  }
  return text + ':' + std::to_string(port);
}

std::expected<SocketAddress, SyntaxError> SocketAddress::from_text(std::string_view text) {
  auto failure = std::unexpected(SyntaxError::socket_address);
  // The last colon is the one before the port, as an IPv6 host has colons of its own.
  std::size_t colon = text.rfind(':');
  if (colon == text.npos) return failure;
  auto port = text::parse_natural(text.substr(colon + 1));

  std::string_view host = text.substr(0, colon);
  std::optional<std::uint64_t> scope = 0;
  bool bracketed = host.starts_with('[') && host.ends_with(']');
  if (bracketed) {
    // The brackets are two different characters, so the host has at least two here and the
    // subtraction cannot wrap.
    host = host.substr(1, host.size() - 2);
    if (std::size_t percent = host.find('%'); percent != host.npos) {
      scope = text::parse_natural(host.substr(percent + 1));
      host = host.substr(0, percent);
    }
  }
  auto address = Address::from_text(host);
  if (!address || address->is_v6() != bracketed) return failure;
  if (!port || *port > UINT16_MAX || !scope || *scope > UINT32_MAX) return failure;
  return SocketAddress{*address, static_cast<std::uint16_t>(*port),
                       static_cast<std::uint32_t>(*scope)};
}

}  // namespace ip

std::size_t std::hash<ip::SocketAddress>::operator()(
    const ip::SocketAddress& address) const noexcept {
  // Addresses that differ only in scope share a hash; equality still tells them apart.
  return std::hash<ip::Address>()(address.address) * 31 + address.port;
}
