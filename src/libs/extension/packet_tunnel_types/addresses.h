#pragma once

#include <array>
#include <cstdint>
#include <expected>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "identifiers/identifiers.h"
#include "ip/socket_address.h"

// Values that are passed through the extension's C interface with their memory layout.
namespace packet_tunnel_types {

enum class PacketTunnelAddrFamily : std::uint32_t { Ipv4 = 4, Ipv6 = 6 };

struct PacketTunnelAddr {
  PacketTunnelAddrFamily family = PacketTunnelAddrFamily::Ipv4;
  std::array<std::uint8_t, 16> addr{};  // an IPv4 address in the first four
  std::uint16_t port = 0;

  // Nothing for another family, other than 16 bytes, or a port that is none.
  static std::optional<PacketTunnelAddr> from_wire_parts(std::int64_t family,
                                                         std::span<const std::uint8_t> bytes,
                                                         std::uint64_t port);
  static PacketTunnelAddr from_socket_addr(const ip::SocketAddress& address);
  static PacketTunnelAddr from_ip(const ip::Address& address) {
    return from_socket_addr({.address = address});
  }

  ip::Address ip() const;
  ip::SocketAddress to_socket_addr() const { return {.address = ip(), .port = port}; }

  bool operator==(const PacketTunnelAddr&) const = default;
};
static_assert(sizeof(PacketTunnelAddr) == 24);

// The name of a tunnel device.
struct PacketTunnelInterface {
  std::array<char, 16> bytes{};  // ends at the first NUL

  // A name has 1 to 15 bytes, none of them NUL.
  static std::expected<PacketTunnelInterface, std::string> from_text(std::string_view name);
  std::string_view as_str() const;  // empty when it is no UTF-8
  std::string to_text() const { return std::string(as_str()); }

  bool operator==(const PacketTunnelInterface&) const = default;
};
static_assert(sizeof(PacketTunnelInterface) == 16);

// Identifies one start of the packet tunnel in all messages about it.
struct ConnectCycleId : identifiers::Identifier<ConnectCycleId> {
  static ConnectCycleId random();
  // Nothing for other than 16 bytes.
  static std::optional<ConnectCycleId> from_bytes(std::span<const std::uint8_t> bytes);
  std::string to_text() const { return value.to_text(); }
};

}  // namespace packet_tunnel_types
