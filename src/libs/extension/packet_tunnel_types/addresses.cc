/*
 * Converts addresses, interface names and cycle IDs between their fixed-size layouts and the
 * richer types. Input from outside is checked for size and range before it is copied, so the
 * arrays cannot overflow.
 */
#include "packet_tunnel_types/addresses.h"

#include <algorithm>
#include <limits>

#include "text/utf8.h"

namespace packet_tunnel_types {

std::optional<PacketTunnelAddr> PacketTunnelAddr::from_wire_parts(
    std::int64_t family, std::span<const std::uint8_t> bytes, std::uint64_t port) {
  PacketTunnelAddr address;
  const bool is_known = family == 4 || family == 6;
  // The port is compared at its full width, since narrowing first would turn 65536 into 0. For
  // IPv4, bytes after the fourth are kept as received: ip() ignores them, but operator== does not.
  if (!is_known || bytes.size() != address.addr.size() ||
      port > std::numeric_limits<std::uint16_t>::max()) {
    return std::nullopt;
  }
  address.family = static_cast<PacketTunnelAddrFamily>(family);
  std::ranges::copy(bytes, address.addr.begin());
  address.port = static_cast<std::uint16_t>(port);
  return address;
}

PacketTunnelAddr PacketTunnelAddr::from_socket_addr(const ip::SocketAddress& address) {
  PacketTunnelAddr wire{.family = address.address.is_v4() ? PacketTunnelAddrFamily::Ipv4
                                                          : PacketTunnelAddrFamily::Ipv6,
                        .port = address.port};
  // The initializer leaves out addr, which therefore starts as zeros; a shorter IPv4 address
  // leaves the rest zero.
  std::ranges::copy(address.address.bytes(), wire.addr.begin());
  return wire;
}

ip::Address PacketTunnelAddr::ip() const {
  std::span all(addr);
  return family == PacketTunnelAddrFamily::Ipv4 ? ip::Address(all.first<4>()) : ip::Address(all);
}

std::expected<PacketTunnelInterface, std::string> PacketTunnelInterface::from_text(
    std::string_view name) {
  PacketTunnelInterface interface;
  // A name of 16 bytes would leave no room for the closing NUL.
  if (name.empty() || name.size() >= interface.bytes.size() || name.contains('\0')) {
    return std::unexpected("invalid name of a tunnel interface");
  }
  std::ranges::copy(name, interface.bytes.begin());
  return interface;
}

std::string_view PacketTunnelInterface::as_str() const {
  // The view points into this object and must not outlive it.
  std::string_view name(bytes.begin(), std::ranges::find(bytes, '\0'));
  return text::is_utf8(name) ? name : "";
}

ConnectCycleId ConnectCycleId::random() { return {{uuid::Uuid::random()}}; }

std::optional<ConnectCycleId> ConnectCycleId::from_bytes(std::span<const std::uint8_t> bytes) {
  ConnectCycleId id;
  if (bytes.size() != id.value.bytes.size()) return std::nullopt;
  std::ranges::copy(bytes, id.value.bytes.begin());
  return id;
}

}  // namespace packet_tunnel_types
