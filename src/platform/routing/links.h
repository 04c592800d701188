// The computer's network interfaces and their addresses.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "platform/result.h"
#include "routing/prefix.h"

namespace routing {

// The flags of an IPv6 address, with the numbers that a Mac has for them.
namespace address_flags {
inline constexpr std::uint16_t deprecated = 0x10;
inline constexpr std::uint16_t autoconfigured = 0x40;
inline constexpr std::uint16_t temporary = 0x80;
inline constexpr std::uint16_t dynamic = 0x100;  // leased from a DHCPv6 server
}  // namespace address_flags

struct LinkAddress {
  Prefix prefix;  // with its host bits
  std::uint16_t flags = 0;
};

struct Link {
  enum Kind : std::uint8_t { ethernet, loopback, tunnel, other };

  std::string name;
  std::uint32_t index = 0;
  Kind kind = other;
  bool connected = false;              // switched on, with a cable or a radio link
  std::string hardware_address;        // a4:83:e7:0a:1b:2c; empty when it has none
  std::vector<LinkAddress> addresses;  // those that can be used now
};

// All of them, also those that are switched off.
platform::Result<std::vector<Link>> links();

std::optional<std::uint32_t> index_of(const std::string& interface);

// Further addresses of the loopback interface. Adding one twice is no failure.
platform::Result<> add_loopback_alias(const Prefix& host);
platform::Result<> remove_loopback_alias(const Prefix& host);

}  // namespace routing
