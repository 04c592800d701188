/*
 * Reads, writes and compares networks by their prefix. Both forms of contains() rest on masked(),
 * which clears the host bits so that two addresses of one network become equal.
 */
#include "ip/network.h"

#include <algorithm>
#include <stdexcept>

#include "text/number.h"

namespace ip {

void Network::refuse_prefix(unsigned prefix) {
  throw std::invalid_argument("IP network with a prefix of " + std::to_string(prefix) + " bits");
}

Network Network::masked() const {
  std::array<std::uint8_t, 16> bytes{};
  auto whole = address_.bytes();
  for (std::size_t i = 0; i < whole.size(); ++i) {
    std::size_t kept = prefix_ > i * 8 ? std::min<std::size_t>(prefix_ - i * 8, 8) : 0;
    bytes[i] = static_cast<std::uint8_t>(whole[i] & 0xff00 >> kept);
  }
  return Network(address_.is_v6() ? Address(bytes) : Address(std::span(bytes).first<4>()), prefix_);
}

bool Network::contains(const Address& address) const {
  // The family is compared first, because a prefix above 32 would make the constructor throw for
  // an IPv4 address.
  return address.is_v6() == address_.is_v6() && Network(address, prefix_).masked() == masked();
}

bool Network::contains(const Network& network) const {
  return prefix_ <= network.prefix_ && contains(network.address_);
}

std::string Network::to_text() const { return address_.to_text() + '/' + std::to_string(prefix_); }

std::expected<Network, SyntaxError> Network::from_text(std::string_view text) {
  std::size_t slash = text.find('/');
  auto address = Address::from_text(text.substr(0, slash));
  if (!address || slash == text.npos) return std::unexpected(SyntaxError::network);
  auto prefix = text::parse_natural(text.substr(slash + 1));
  // The range is checked before the cast, so a huge number cannot shrink into a valid prefix.
  if (!prefix || *prefix > longest_prefix(*address)) return std::unexpected(SyntaxError::network);
  return Network(*address, static_cast<unsigned>(*prefix));
}

}  // namespace ip
