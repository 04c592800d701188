#pragma once

#include "ip/address.h"

namespace ip {

// An address with the length of its network prefix. The address stays as it was given: 10.1.2.3/8
// keeps its host bits and is not equal to 10.0.0.0/8, though both contain the same addresses.
class Network {
 public:
  constexpr Network() = default;  // 0.0.0.0/0
  explicit constexpr Network(Address host) : Network(host, longest_prefix(host)) {}
  // The prefix has at most 32 bits for IPv4 and 128 for IPv6.
  constexpr Network(Address address, unsigned prefix)
      : address_(address), prefix_(static_cast<std::uint8_t>(prefix)) {
    if (prefix > longest_prefix(address)) refuse_prefix(prefix);
  }

  static constexpr unsigned longest_prefix(Address address) { return address.is_v6() ? 128 : 32; }

  constexpr const Address& address() const { return address_; }
  constexpr unsigned prefix() const { return prefix_; }

  bool contains(const Address& address) const;
  bool contains(const Network& network) const;
  // The same network with its host bits cleared.
  Network masked() const;

  std::string to_text() const;  // 10.0.0.0/8
  // The prefix length is required.
  static std::expected<Network, SyntaxError> from_text(std::string_view text);

  auto operator<=>(const Network&) const = default;

 private:
  [[noreturn]] static void refuse_prefix(unsigned prefix);

  Address address_;
  std::uint8_t prefix_ = 0;
};

}  // namespace ip
