// Many TCP segments as one packet, as Linux exchanges them with a tunnel device that asks for it.
// The system's stack is then passed once for up to 64 KiB, which is most of what a tunnel costs.
// Internal.

#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace tun_device {

using Bytes = std::span<const std::uint8_t>;
using WritableBytes = std::span<std::uint8_t>;

// Stands before each packet (Virtio 1.2, section 5.1.6).
struct OffloadHeader {
  enum Flags : std::uint8_t { needs_checksum = 1 };
  enum Kind : std::uint8_t { single = 0, tcp_v4 = 1, tcp_v6 = 4 };

  std::uint8_t flags = 0;
  Kind kind = single;
  std::uint16_t header_size = 0;
  std::uint16_t segment_size = 0;    // without headers
  std::uint16_t checksum_start = 0;  // the transport's header
  std::uint16_t checksum_offset = 0;
};

inline constexpr std::size_t largest_packet = 65'535;

// The headers of IP and TCP.
struct Headers {
  std::array<std::uint8_t, 256> bytes;
  std::size_t tcp = 0;  // where its header begins
  std::size_t size = 0;
};

// Takes a packet apart where it lies: each segment's headers overwrite the end of the one before.
class Segmenter {
 public:
  // A packet that does not fit its header has no segments.
  void start(const OffloadHeader& header, WritableBytes packet);
  bool done() const { return rest_.empty(); }
  WritableBytes next();  // with all checksums

 private:
  WritableBytes rest_;
  std::size_t segment_size_ = 0;  // 0: the packet goes as it is
  std::size_t count_ = 0;
  Headers headers_;
};

// The segments at the front of some packets that continue each other.
struct Coalesced {
  static constexpr std::size_t most = 128;

  // Fewer than two: the first packet goes as it is. Only segments whose checksums hold are taken,
  // since the system does not look at those of a joined packet.
  std::size_t count = 0;
  OffloadHeader offload;
  Headers headers;  // for all their payloads, which begin at headers.size in each
};
void coalesce(std::span<const Bytes> packets, Coalesced& joined);

// For an IPv4 packet, the ICMP message that tells its sender of a smaller MTU (RFC 1191 section 4).
std::array<std::uint8_t, 96> fragmentation_needed(Bytes packet, std::uint16_t mtu);

}  // namespace tun_device
