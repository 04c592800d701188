// The ICMP messages that probes send and receive.

#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "ip/address.h"

namespace speedtracer {

inline constexpr std::size_t icmp_header_size = 8;
inline constexpr std::size_t ipv4_header_size = 20;
inline constexpr std::size_t ipv6_header_size = 40;

struct EchoId {
  std::uint16_t identifier = 0;
  std::uint16_t sequence = 0;

  bool operator==(const EchoId&) const = default;
};

// An ICMPv6 request lacks its checksum, which covers the addresses: the system adds it.
std::vector<std::uint8_t> echo_request(bool ipv6, EchoId id, std::span<const std::uint8_t> payload);

// The reply to an echo request, or an error message about it.
struct Answer {
  enum Kind { reply, time_exceeded, unreachable };

  Kind kind;
  EchoId request;
  std::optional<ip::Address> destination;  // of the request, unless this is its reply
};

// Empty for all other messages and for truncated ones.
std::optional<Answer> parse_answer(bool ipv6, std::span<const std::uint8_t> message);

// The size of the IPv4 header with its options that a packet begins with; nothing if it is no IPv4
// packet, carries no ICMP, or is shorter.
std::optional<std::size_t> size_before_icmp(std::span<const std::uint8_t> packet);

}  // namespace speedtracer
