#include "l3forge/packet.h"

#include <netinet/in.h>

#include <optional>

#include "text/enum_table.h"

namespace l3forge {

namespace {

using Bytes = std::span<const std::uint8_t>;

std::uint16_t word_at(Bytes bytes, std::size_t at) {
  return std::uint16_t(bytes[at] << 8 | bytes[at + 1]);
}

// The part of a packet behind the headers of IP.
struct Payload {
  std::size_t begin, end;
  std::uint8_t protocol;
  bool is_fragment;
};

// RFC 791 section 3.1.
std::expected<Payload, ParseError> payload_of_v4(Bytes bytes) {
  std::size_t header = 4uz * (bytes[0] & 0x0f);
  if (header < 20 || header > bytes.size()) return std::unexpected(ParseError::ip_header);
  std::size_t length = word_at(bytes, 2);
  if (length < header || length > bytes.size()) return std::unexpected(ParseError::length);
  return Payload{header, length, bytes[9], (word_at(bytes, 6) & 0x3fff) != 0};
}

// RFC 8200 sections 3 and 4, RFC 4302 section 2.
std::expected<Payload, ParseError> payload_of_v6(Bytes bytes) {
  if (bytes.size() < 40) return std::unexpected(ParseError::ip_header);
  Payload payload = {40, 40uz + word_at(bytes, 4), bytes[6], false};
  if (payload.end > bytes.size()) return std::unexpected(ParseError::length);
  while (!payload.is_fragment) {
    std::uint8_t kind = payload.protocol;
    if (kind != IPPROTO_HOPOPTS && kind != IPPROTO_ROUTING && kind != IPPROTO_FRAGMENT &&
        kind != IPPROTO_AH && kind != IPPROTO_DSTOPTS)
      break;
    Bytes header = bytes.first(payload.end).subspan(payload.begin);
    if (header.size() < 8) return std::unexpected(ParseError::extension_header);
    std::size_t size = kind == IPPROTO_FRAGMENT ? 8
                       : kind == IPPROTO_AH     ? (header[1] + 2u) * 4
                                                : (header[1] + 1u) * 8;
    if (size > header.size()) return std::unexpected(ParseError::extension_header);
    payload.is_fragment = kind == IPPROTO_FRAGMENT && (word_at(header, 2) & 0xfff9) != 0;
    payload.protocol = header[0];
    payload.begin += size;
  }
  return payload;
}

Transport transport_of(const Payload& payload) {
  if (payload.is_fragment) return Transport::unknown;
  switch (payload.protocol) {
    case IPPROTO_TCP:
      return Transport::TCP;
    case IPPROTO_UDP:
      return Transport::UDP;
    case IPPROTO_ICMP:
      return Transport::ICMPv4;
    case IPPROTO_ICMPV6:
      return Transport::ICMPv6;
    default:
      return Transport::unknown;
  }
}

bool has_whole_header(Transport transport, Bytes segment) {
  if (transport != Transport::TCP) return transport == Transport::unknown || segment.size() >= 8;
  return segment.size() >= 20 && segment[12] >> 4 >= 5 &&
         4uz * (segment[12] >> 4) <= segment.size();
}

}  // namespace

std::string_view to_text(ParseError error) {
  constexpr text::EnumTable<ParseError> texts{
      {"neither IPv4 nor IPv6", "the IP header is not whole", "the length does not fit the packet",
       "an extension header is not whole", "the transport header is not whole"}};
  return texts[error];
}

std::expected<Packet, ParseError> Packet::parse(Bytes bytes) {
  int version = bytes.empty() ? 0 : bytes[0] >> 4;
  if (version != 4 && version != 6) return std::unexpected(ParseError::version);
  auto payload = version == 4 ? payload_of_v4(bytes) : payload_of_v6(bytes);
  if (!payload) return std::unexpected(payload.error());

  Packet packet;
  packet.bytes_ = bytes.first(payload->end);
  packet.transport_ = transport_of(*payload);
  packet.transport_offset_ = payload->begin;
  if (!has_whole_header(packet.transport_, packet.bytes_.subspan(payload->begin))) {
    return std::unexpected(ParseError::transport_header);
  }
  return packet;
}

ip::PacketDisplay Packet::display() const {
  constexpr text::EnumTable<Transport> names{{"unknown", "ICMPv4", "ICMPv6", "UDP", "TCP"}};
  auto port = [this](std::size_t at) -> std::optional<std::uint16_t> {
    if (transport_ != Transport::TCP && transport_ != Transport::UDP) return std::nullopt;
    return word_at(bytes_, transport_offset_ + at);
  };
  return {names[transport_], source(), port(0), destination(), port(2)};
}

}  // namespace l3forge
