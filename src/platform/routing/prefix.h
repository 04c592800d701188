// Addresses as the system's calls take them. The layers above have richer types of their own.

#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <span>
#include <string>

namespace routing {

// An address and how many of its bits count; all of them for a single host.
struct Prefix {
  // From 4 or 16 bytes in network order.
  static Prefix of(std::span<const std::uint8_t> address, unsigned length);
  static Prefix host(std::span<const std::uint8_t> address);

  std::span<const std::uint8_t> address() const { return {bytes.data(), is_v6 ? 16u : 4u}; }
  Prefix masked() const;  // with the bits that do not count cleared
  bool contains(const Prefix& other) const;

  std::string address_text() const;  // 10.0.0.1
  std::string to_text() const;       // 10.0.0.1/8

  auto operator<=>(const Prefix&) const = default;

  bool is_v6 = false;
  std::array<std::uint8_t, 16> bytes{};
  std::uint8_t length = 0;
};

}  // namespace routing
