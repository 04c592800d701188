/*
 * Splits a joined TCP packet into segments, joins segments into such a packet, and builds the ICMP
 * answer to IPv4 packets over the MTU. On reading, Segmenter::start() checks the offload header
 * and saves the packet's headers, and next() cuts off one segment per call until done(). On
 * writing, coalesce() counts the packets at the front that can be joined and prepares the headers
 * that Device::write() puts before their payloads. Both ways share the helpers for lengths and
 * checksums.
 */
#include "tun_device/offload.h"

#include <netinet/in.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

#include "platform/internet_checksum.h"

namespace tun_device {

namespace {

using platform::InternetChecksum;

// Where fields stand in their headers.
namespace v4 {
constexpr std::size_t length = 2, id = 4, fragment = 6, protocol = 9, checksum = 10, addresses = 12,
                      size = 20;
}
namespace v6 {
constexpr std::size_t length = 4, protocol = 6, addresses = 8, size = 40;
}
namespace tcp {
constexpr std::size_t sequence = 4, header_words = 12, flags = 13, checksum = 16, size = 20;
constexpr std::uint8_t fin = 0x01, push = 0x08, ack = 0x10, window_reduced = 0x80;
}  // namespace tcp

// Copies, since a field may lie unaligned. The swap from network order presumes a little-endian
// machine.
template <class T>
T get(Bytes bytes, std::size_t at) {
  T value;
  std::memcpy(&value, &bytes[at], sizeof value);
  return std::byteswap(value);
}

template <class T>
void put(WritableBytes bytes, std::size_t at, std::size_t number) {
  T value = std::byteswap(T(number));
  std::memcpy(&bytes[at], &value, sizeof value);
}

bool is_v6(Bytes packet) { return packet[0] >> 4 == 6; }

InternetChecksum pseudo_header(Bytes packet, std::size_t tcp_size) {
  InternetChecksum sum;
  sum.add(is_v6(packet) ? packet.subspan(v6::addresses, 32) : packet.subspan(v4::addresses, 8));
  return sum.add_word(IPPROTO_TCP).add_word(std::uint16_t(tcp_size));
}

// IPv6 counts what follows its 40 bytes, IPv4 the whole packet: for 1500 bytes, 1460 and 1500. The
// IPv4 checksum covers all of ip_header, so the span must end where TCP begins.
void set_length(WritableBytes ip_header, std::size_t packet_size) {
  if (is_v6(ip_header)) return put<std::uint16_t>(ip_header, v6::length, packet_size - v6::size);
  put<std::uint16_t>(ip_header, v4::length, packet_size);
  put<std::uint16_t>(ip_header, v4::checksum, 0);
  put<std::uint16_t>(ip_header, v4::checksum, InternetChecksum().add(ip_header).checksum());
}

// False when no payload follows them.
bool copy_headers(Bytes packet, std::size_t tcp_start, Headers& headers) {
  if (packet.size() < tcp_start + tcp::size) return false;
  headers.tcp = tcp_start;
  // The upper four bits count words of 4 bytes: 0x80 gives 32, and after an IPv4 header of 20 the
  // size is 52.
  headers.size = tcp_start + 4uz * (packet[tcp_start + tcp::header_words] >> 4);
  if (headers.size < tcp_start + tcp::size || headers.size >= packet.size() ||
      headers.size > headers.bytes.size())
    return false;
  std::memcpy(headers.bytes.data(), packet.data(), headers.size);
  return true;
}

// The headers of a plain data segment, without what differs from one segment of a burst to the
// next.
bool read_common_headers(Bytes packet, Headers& headers) {
  if (!copy_headers(packet, is_v6(packet) ? v6::size : v4::size, headers)) return false;
  WritableBytes common = headers.bytes;
  if (is_v6(packet)) {
    if (packet[v6::protocol] != IPPROTO_TCP ||
        get<std::uint16_t>(packet, v6::length) + v6::size != packet.size())
      return false;
    put<std::uint16_t>(common, v6::length, 0);
  } else {
    // The mask covers the fragment offset and "more fragments" but not "don't fragment", which
    // ordinary TCP packets carry.
    bool is_fragment = get<std::uint16_t>(packet, v4::fragment) & 0x3fff;
    if (packet[0] != 0x45 || is_fragment || packet[v4::protocol] != IPPROTO_TCP ||
        get<std::uint16_t>(packet, v4::length) != packet.size()) {
      return false;
    }
    for (std::size_t field : {v4::length, v4::id, v4::checksum})
      put<std::uint16_t>(common, field, 0);
  }
  put<std::uint32_t>(common, headers.tcp + tcp::sequence, 0);
  put<std::uint16_t>(common, headers.tcp + tcp::checksum, 0);
  // With push cleared, only a bare ACK passes. SYN, FIN, RST and the like thus travel alone.
  return (common[headers.tcp + tcp::flags] &= ~tcp::push) == tcp::ack;
}

// A sum over data that includes its own correct checksum comes to 0. IPv6 has no header checksum
// to test.
bool is_intact(Bytes packet, std::size_t tcp_start) {
  Bytes segment = packet.subspan(tcp_start);
  return (is_v6(packet) || InternetChecksum().add(packet.first(v4::size)).checksum() == 0) &&
         pseudo_header(packet, segment.size()).add(segment).checksum() == 0;
}

}  // namespace

void Segmenter::start(const OffloadHeader& header, WritableBytes packet) {
  // Stays empty on the early returns below, so done() holds and Device::read() goes on to the next
  // packet.
  rest_ = {};
  count_ = segment_size_ = 0;
  if (header.kind != OffloadHeader::single) {
    // A segment size of 0 has to be refused here, because next() takes it for a packet that goes
    // whole.
    if (header.segment_size == 0 || header.checksum_start < v4::size ||
        !copy_headers(packet, header.checksum_start, headers_))
      return;
    segment_size_ = header.segment_size;
  } else if (header.flags & OffloadHeader::needs_checksum) {
    // The field holds the sum of the pseudo-header. To UDP, zero would say that there is none.
    std::size_t field = header.checksum_start + header.checksum_offset;
    if (field + 2 > packet.size()) return;
    std::uint16_t checksum =
        InternetChecksum().add(packet.subspan(header.checksum_start)).checksum();
    put<std::uint16_t>(packet, field, checksum == 0 ? 0xffff : checksum);
  }
  rest_ = packet;
}

WritableBytes Segmenter::next() {
  if (segment_size_ == 0) return std::exchange(rest_, {});
  WritableBytes packet = rest_.first(std::min(rest_.size(), headers_.size + segment_size_));
  bool is_last = packet.size() == rest_.size();
  // Moves on by the payload only, which leaves room for the next headers over the end of this
  // packet. With headers of 52 and segments of 1448, a packet of 3052 gives 1500, 1500 and 156
  // bytes.
  rest_ = is_last ? WritableBytes() : rest_.subspan(segment_size_);

  std::memcpy(packet.data(), headers_.bytes.data(), headers_.size);
  if (!is_v6(packet))
    put<std::uint16_t>(packet, v4::id, get<std::uint16_t>(packet, v4::id) + count_);
  set_length(packet.first(headers_.tcp), packet.size());

  WritableBytes segment = packet.subspan(headers_.tcp);
  put<std::uint32_t>(segment, tcp::sequence,
                     get<std::uint32_t>(segment, tcp::sequence) + count_ * segment_size_);
  // FIN and push belong to the end of the data, so only the last segment keeps them; the line
  // below leaves window_reduced to the first alone.
  if (!is_last) segment[tcp::flags] &= ~(tcp::fin | tcp::push);
  if (count_++ > 0) segment[tcp::flags] &= ~tcp::window_reduced;
  // The saved headers carry a checksum that is not this segment's, and it must not enter the sum.
  put<std::uint16_t>(segment, tcp::checksum, 0);
  put<std::uint16_t>(segment, tcp::checksum,
                     pseudo_header(packet, segment.size()).add(segment).checksum());
  return packet;
}

// Needs at least one packet. The count stays 0 if the first cannot be joined.
void coalesce(std::span<const Bytes> packets, Coalesced& joined) {
  joined.count = 0;
  Headers& headers = joined.headers;
  Bytes first = packets[0];
  if (packets.size() < 2 || !read_common_headers(first, headers)) return;

  std::size_t payload = 0;
  bool is_pushed = false;
  Headers other;
  auto sequence_of = [&](Bytes packet) {
    return get<std::uint32_t>(packet, headers.tcp + tcp::sequence);
  };
  // The first packet is compared with itself, so that its checksums are tested too.
  for (Bytes packet : packets.first(std::min(packets.size(), Coalesced::most))) {
    // The size limit keeps the joined length within 16 bits: of segments of 1500 bytes with 52 of
    // headers, 45 fit, making 65212. The sequence comparison wraps at 32 bits, as TCP's numbers
    // do.
    bool continues = packet.size() <= first.size() && payload + packet.size() <= largest_packet &&
                     read_common_headers(packet, other) && other.size == headers.size &&
                     std::memcmp(other.bytes.data(), headers.bytes.data(), headers.size) == 0 &&
                     sequence_of(packet) == std::uint32_t(sequence_of(first) + payload);
    // Comes after the cheap comparisons, since it reads the whole payload.
    if (!continues || !is_intact(packet, headers.tcp)) break;
    ++joined.count;
    payload += packet.size() - headers.size;
    is_pushed = packet[headers.tcp + tcp::flags] & tcp::push;
    // All segments but the last must have the same size, so a shorter one ends the run: 1500,
    // 1500, 700, 1500 gives a count of 3.
    if (is_pushed || packet.size() < first.size()) break;
  }
  if (joined.count < 2) return;

  WritableBytes bytes = headers.bytes;
  // Brings back the ID, sequence number and other fields that were zeroed for comparing.
  std::memcpy(bytes.data(), first.data(), headers.size);
  set_length(bytes.first(headers.tcp), headers.size + payload);
  if (is_pushed) bytes[headers.tcp + tcp::flags] |= tcp::push;
  // Only the pseudo-header's sum goes in; needs_checksum leaves the rest to the system.
  put<std::uint16_t>(bytes, headers.tcp + tcp::checksum,
                     pseudo_header(bytes, headers.size - headers.tcp + payload).sum());
  joined.offload = {.flags = OffloadHeader::needs_checksum,
                    .kind = is_v6(first) ? OffloadHeader::tcp_v6 : OffloadHeader::tcp_v4,
                    .header_size = std::uint16_t(headers.size),
                    .segment_size = std::uint16_t(first.size() - headers.size),
                    .checksum_start = std::uint16_t(headers.tcp),
                    .checksum_offset = tcp::checksum};
}

// 96 is 20 for IP, 8 for ICMP and 68 of the packet, which must be at least that long;
// Device::read() sees to it.
std::array<std::uint8_t, 96> fragmentation_needed(Bytes packet, std::uint16_t mtu) {
  std::array<std::uint8_t, 96> message = {0x45, 0, 0, 0, 0, 0, 0, 0, 64, IPPROTO_ICMP};
  // The addresses trade places: the message goes to the packet's sender and appears to come from
  // its destination.
  std::ranges::copy(packet.subspan(v4::addresses + 4, 4), &message[v4::addresses]);
  std::ranges::copy(packet.subspan(v4::addresses, 4), &message[v4::addresses + 4]);
  set_length(std::span(message).first(v4::size), message.size());

  WritableBytes icmp = std::span(message).subspan(v4::size);
  icmp[0] = 3;  // destination unreachable
  icmp[1] = 4;
  put<std::uint16_t>(icmp, 6, mtu);
  std::ranges::copy(packet.first(icmp.size() - 8), &icmp[8]);
  // Must come last, over the finished message whose checksum field is still 0.
  put<std::uint16_t>(icmp, 2, InternetChecksum().add(icmp).checksum());
  return message;
}

}  // namespace tun_device
