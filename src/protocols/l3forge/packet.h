// Looking into IP packets, down to the header of their transport.

#pragma once

#include <cstdint>
#include <expected>
#include <span>
#include <string_view>

#include "ip/address.h"
#include "ip/endpoint.h"

namespace l3forge {

enum class Transport : std::uint8_t { unknown, ICMPv4, ICMPv6, UDP, TCP };  // fragments are unknown

enum class ParseError : std::uint8_t {
  version,
  ip_header,
  length,
  extension_header,
  transport_header
};
std::string_view to_text(ParseError error);

// A view of a packet whose headers are whole.
class Packet {
 public:
  static std::expected<Packet, ParseError> parse(std::span<const std::uint8_t> bytes);

  bool is_v6() const { return bytes_[0] >> 4 == 6; }
  ip::Address source() const { return address(is_v6() ? 8 : 12); }
  ip::Address destination() const { return address(is_v6() ? 24 : 16); }

  Transport transport() const { return transport_; }
  std::size_t transport_offset() const { return transport_offset_; }
  // Whether it is a TCP segment with all of these.
  enum TcpFlags : std::uint8_t { syn = 0x02, syn_ack = 0x12 };
  bool has_tcp_flags(TcpFlags flags) const {
    return transport_ == Transport::TCP && (bytes_[transport_offset_ + 13] & flags) == flags;
  }

  ip::PacketDisplay display() const;

 private:
  ip::Address address(std::size_t at) const {
    return is_v6() ? ip::Address(bytes_.subspan(at).first<16>())
                   : ip::Address(bytes_.subspan(at).first<4>());
  }

  std::span<const std::uint8_t> bytes_;
  Transport transport_ = Transport::unknown;
  std::size_t transport_offset_ = 0;
};

}  // namespace l3forge
