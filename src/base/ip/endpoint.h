#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "ip/address.h"

// Texts of what packets and connections go from and to.
namespace ip {

enum class IPAddressType : std::uint8_t { v4, v6 };
std::string_view to_text(IPAddressType type);

// 192.0.2.1:443, [2001:db8::1]:443, or the address alone.
std::string fmt_endpoint(const ip::Address& address, std::optional<std::uint16_t> port);

struct PacketDisplay {
  std::string_view protocol;
  ip::Address source;
  std::optional<std::uint16_t> source_port;
  ip::Address destination;
  std::optional<std::uint16_t> destination_port;

  std::string to_text() const;  // UDP 192.0.2.1:40000 > 192.0.2.53:53
};

}  // namespace ip
