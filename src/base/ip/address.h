#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <expected>
#include <span>
#include <string>
#include <string_view>

namespace ip {

// The form that a text should have had, and has not.
enum class SyntaxError : std::uint8_t { address, network, socket_address };
std::string_view to_text(SyntaxError error);

// An IPv4 or IPv6 address. Every IPv4 address sorts before every IPv6 address, and none is equal to
// its form that is mapped into IPv6.
class Address {
 public:
  constexpr Address() = default;  // 0.0.0.0
  constexpr Address(std::uint8_t a, std::uint8_t b, std::uint8_t c, std::uint8_t d)
      : bytes_{a, b, c, d} {}
  constexpr Address(std::uint16_t a, std::uint16_t b, std::uint16_t c, std::uint16_t d,
                    std::uint16_t e, std::uint16_t f, std::uint16_t g, std::uint16_t h)
      : is_v6_(true) {
    std::size_t at = 0;
    for (std::uint16_t group : {a, b, c, d, e, f, g, h}) {
      bytes_[at++] = static_cast<std::uint8_t>(group >> 8);
      bytes_[at++] = static_cast<std::uint8_t>(group);
    }
  }
  // From bytes in network order, as packets hold them.
  explicit Address(std::span<const std::uint8_t, 4> bytes);
  explicit Address(std::span<const std::uint8_t, 16> bytes);

  constexpr bool is_v4() const { return !is_v6_; }
  constexpr bool is_v6() const { return is_v6_; }
  // 4 or 16 bytes in network order.
  std::span<const std::uint8_t> bytes() const;

  bool is_unspecified() const;  // 0.0.0.0, ::
  bool is_loopback() const;     // 127.0.0.0/8, ::1
  bool is_private() const;      // 10.0.0.0/8, 172.16.0.0/12, 192.168.0.0/16, fc00::/7
  bool is_link_local() const;   // 169.254.0.0/16, fe80::/10
  bool is_multicast() const;    // 224.0.0.0/4, ff00::/8

  std::string to_text() const;
  // Without brackets, zone or prefix; IPv4 as four numbers without leading zeros.
  static std::expected<Address, SyntaxError> from_text(std::string_view text);
  static constexpr std::string_view expectation = "IP address";  // for readers

  constexpr bool operator==(const Address&) const = default;
  std::strong_ordering operator<=>(const Address& other) const;

 private:
  bool is_v6_ = false;
  std::array<std::uint8_t, 16> bytes_{};
};

}  // namespace ip

template <>
struct std::hash<ip::Address> {
  std::size_t operator()(const ip::Address& address) const noexcept;
};
