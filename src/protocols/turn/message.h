// The messages of STUN (RFC 8489) as TURN (RFC 8656) uses them.

#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "ip/socket_address.h"
#include "secret/secret.h"

namespace turn {

using Bytes = std::span<const std::uint8_t>;
using TransactionId = std::array<std::uint8_t, 12>;

// Methods and classes together, as the first two bytes have them.
enum class MessageType : std::uint16_t {
  allocate = 0x003,
  refresh = 0x004,
  create_permission = 0x008,
  send_indication = 0x016,
  data_indication = 0x017,
};
inline constexpr std::uint16_t success_bit = 0x100;  // of an answer to a request
inline constexpr std::uint16_t error_bits = 0x110;

enum class Attribute : std::uint16_t {
  username = 0x0006,
  message_integrity = 0x0008,
  error_code = 0x0009,
  lifetime = 0x000d,
  xor_peer_address = 0x0012,
  data = 0x0013,
  realm = 0x0014,
  nonce = 0x0015,
  xor_relayed_address = 0x0016,
  requested_transport = 0x0019,
};

// The key of long-term credentials (RFC 8489, section 9.2.2).
secret::Bytes long_term_key(std::string_view user, std::string_view realm,
                            std::string_view password);

class MessageWriter {
 public:
  MessageWriter(MessageType type, const TransactionId& id);

  MessageWriter& add(Attribute attribute, Bytes value);
  MessageWriter& add(Attribute attribute, std::string_view value);
  MessageWriter& add(Attribute attribute, std::uint32_t value);
  MessageWriter& add(Attribute attribute, const ip::SocketAddress& address);
  // Covers what came before it. Nothing but the end may follow.
  MessageWriter& sign(const secret::Bytes& key);

  const std::vector<std::uint8_t>& bytes() const { return bytes_; }

 private:
  std::vector<std::uint8_t> bytes_;
};

// A view of a datagram. What stands behind the signature does not count.
class Message {
 public:
  // Nothing unless it is one whole message.
  static std::optional<Message> read(Bytes datagram);

  std::uint16_t type() const { return type_; }
  bool answers(MessageType request, const TransactionId& id) const;
  bool is_error() const { return (type_ & error_bits) == error_bits; }

  std::optional<Bytes> find(Attribute attribute) const;
  std::optional<std::string_view> find_text(Attribute attribute) const;
  std::optional<ip::SocketAddress> find_address(Attribute attribute) const;
  std::optional<unsigned> error_code() const;

  bool is_signed_with(const secret::Bytes& key) const;

 private:
  explicit Message(Bytes datagram) : datagram_(datagram) {}

  Bytes datagram_;
  std::uint16_t type_ = 0;
  std::optional<std::size_t> signature_;  // where its attribute begins
};

}  // namespace turn
