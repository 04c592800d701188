/*
 * Builds echo requests and recognises the answers to them, for both versions of ICMP. parse_answer
 * looks at the type first: a reply names its request in its own header, while an error quotes the
 * packet that caused it, and parse_quoted digs the request out of that. Sizes are checked before
 * bytes are read, and whatever does not fit gives an empty result.
 */
#include "speedtracer/icmp_message.h"

#include "platform/internet_checksum.h"

namespace speedtracer {

namespace {

// The types of one version of the protocol.
struct Types {
  std::uint8_t request, reply, unreachable, time_exceeded;
};
// The same number differs in meaning between versions: 3 is unreachable here but time exceeded in
// ICMPv6. Types must therefore be compared through the table for the right version.
constexpr Types icmp = {.request = 8, .reply = 0, .unreachable = 3, .time_exceeded = 11};
constexpr Types icmp_v6 = {.request = 128, .reply = 129, .unreachable = 1, .time_exceeded = 3};

constexpr std::uint8_t icmp_protocol = 1;
constexpr std::uint8_t icmp_v6_protocol = 58;
constexpr std::uint8_t exceeded_in_transit = 0;

std::uint16_t number_at(std::span<const std::uint8_t> bytes, std::size_t at) {
  return static_cast<std::uint16_t>(bytes[at] << 8 | bytes[at + 1]);
}
void put_number(std::span<std::uint8_t> bytes, std::size_t at, std::uint16_t number) {
  bytes[at] = static_cast<std::uint8_t>(number >> 8);
  bytes[at + 1] = static_cast<std::uint8_t>(number);
}

// The caller must have checked that the 8 bytes of the ICMP header are there.
EchoId id_of(std::span<const std::uint8_t> echo) {
  return {.identifier = number_at(echo, 4), .sequence = number_at(echo, 6)};
}

// Parses the beginning of the packet that caused an error message, which the message quotes.
std::optional<Answer> parse_quoted(bool ipv6, Answer::Kind kind,
                                   std::span<const std::uint8_t> packet) {
  std::optional<ip::Address> destination;
  if (!ipv6) {
    auto header = size_before_icmp(packet);
    if (!header) return std::nullopt;
    // The destination sits at bytes 16 to 19 of the IPv4 header, so it has to be read before the
    // header is cut off. size_before_icmp has ensured at least 20 bytes.
    destination.emplace(packet.subspan<16, 4>());
    packet = packet.subspan(*header);
  } else {
    // ICMPv6 must follow the fixed header directly; a packet with extension headers in between is
    // not recognised.
    if (packet.size() < ipv6_header_size || packet[0] >> 4 != 6 || packet[6] != icmp_v6_protocol) {
      return std::nullopt;
    }
    destination.emplace(packet.subspan<24, 16>());
    packet = packet.subspan(ipv6_header_size);
  }
  auto request = ipv6 ? icmp_v6.request : icmp.request;
  // Errors about other ICMP messages, such as a quoted echo reply, are not answers to a request.
  if (packet.size() < icmp_header_size || packet[0] != request) return std::nullopt;
  return Answer{.kind = kind, .request = id_of(packet), .destination = destination};
}

}  // namespace

std::vector<std::uint8_t> echo_request(bool ipv6, EchoId id,
                                       std::span<const std::uint8_t> payload) {
  std::vector<std::uint8_t> message(icmp_header_size);
  message[0] = ipv6 ? icmp_v6.request : icmp.request;
  put_number(message, 4, id.identifier);
  put_number(message, 6, id.sequence);
  message.insert(message.end(), payload.begin(), payload.end());
  // The checksum covers the whole message with its own field still zero, so this must come after
  // the payload is added.
  if (!ipv6) put_number(message, 2, platform::InternetChecksum().add(message).checksum());
  return message;
}

std::optional<Answer> parse_answer(bool ipv6, std::span<const std::uint8_t> message) {
  if (message.size() < icmp_header_size) return std::nullopt;
  const Types& types = ipv6 ? icmp_v6 : icmp;
  auto quoted = message.subspan(icmp_header_size);
  if (message[0] == types.reply) {
    return Answer{.kind = Answer::reply, .request = id_of(message), .destination = {}};
  }
  // Code 0 means that the hop limit ran out on the way. Code 1, for fragments that did not arrive
  // in time, is rejected.
  if (message[0] == types.time_exceeded && message[1] == exceeded_in_transit) {
    return parse_quoted(ipv6, Answer::time_exceeded, quoted);
  }
  if (message[0] == types.unreachable) return parse_quoted(ipv6, Answer::unreachable, quoted);
  return std::nullopt;
}

std::optional<std::size_t> size_before_icmp(std::span<const std::uint8_t> packet) {
  if (packet.size() < ipv4_header_size || packet[0] >> 4 != 4) return std::nullopt;
  // The low half of the first byte counts words of 4 bytes: 0x46 gives 6 * 4 = 24, a header with 4
  // bytes of options.
  std::size_t size = std::size_t{packet[0]} % 16 * 4;
  if (size < ipv4_header_size || size > packet.size() || packet[9] != icmp_protocol) {
    return std::nullopt;
  }
  return size;
}

}  // namespace speedtracer
