#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>

namespace corvel_wire {

using Bytes = std::span<const std::uint8_t>;
using WritableBytes = std::span<std::uint8_t>;

// A connection id of QUIC version 1, held in place.
class ConnectionId {
 public:
  static constexpr std::size_t max_size = 20;

  ConnectionId() = default;  // the id of no bytes
  // Nothing for more than `max_size` bytes.
  static std::optional<ConnectionId> from_bytes(Bytes bytes);
  static ConnectionId random(std::size_t size = max_size);

  Bytes bytes() const { return {bytes_.data(), size_}; }
  std::size_t size() const { return size_; }
  bool empty() const { return size_ == 0; }
  bool equals(Bytes other) const { return std::ranges::equal(bytes(), other); }

  std::string to_text() const;  // "0aff"

  auto operator<=>(const ConnectionId&) const = default;

 private:
  std::array<std::uint8_t, max_size> bytes_{};
  std::uint8_t size_ = 0;
};

// The token at the end of a stateless reset (RFC 9000 section 10.3).
using ResetToken = std::array<std::uint8_t, 16>;

// Gives each connection id its token, also after the connection is forgotten.
struct StatelessResetKey {
  std::array<std::uint8_t, 16> bytes{};

  ResetToken derive_token(const ConnectionId& id) const;
};

}  // namespace corvel_wire
