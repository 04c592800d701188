#pragma once

#include <cstdint>
#include <optional>

#include "corvel/vocabulary.h"
#include "corvel_streams/receive_buffer.h"
#include "corvel_streams/send_buffer.h"
#include "corvel_wire/packet_key.h"
#include "corvel_wire/range_set.h"

namespace corvel {

using corvel_wire::Epoch;
using corvel_wire::epochs;
using corvel_wire::PacketKey;

// Which of the last 128 packet numbers have been received. All before them count as received.
class PktNumWindow {
 public:
  bool contains(std::uint64_t number) const {
    return number <= top_ && (top_ - number >= size || (seen_ >> (top_ - number) & 1));
  }

  void insert(std::uint64_t number) {
    if (number > top_) {
      seen_ = number - top_ < size ? seen_ << (number - top_) : 0;
      top_ = number;
    }
    if (top_ - number < size) seen_ |= __uint128_t{1} << (top_ - number);
  }

 private:
  static constexpr std::uint64_t size = 128;

  __uint128_t seen_ = 0;  // the lowest bit is the top
  std::uint64_t top_ = 0;
};

// The messages of TLS at one level.
struct CryptoStream {
  static constexpr std::uint64_t max_offset = 65535;

  explicit CryptoStream(corvel_streams::BlockPool& pool)
      : send(pool, UINT64_MAX), recv(pool, max_offset, max_offset) {}

  corvel_streams::SendBuffer send;
  corvel_streams::ReceiveBuffer recv;
};

// One epoch of a connection: its keys, its CRYPTO data, and what it has received.
struct PacketSpace {
  static constexpr std::size_t max_ack_ranges = 68;

  explicit PacketSpace(corvel_streams::BlockPool& pool) : crypto(pool) {}

  void on_packet_received(std::uint64_t number, bool ack_eliciting, Instant now) {
    if (number >= largest_received) {
      largest_received = number;
      largest_received_time = now;
    }
    received.insert(number);
    to_acknowledge.insert({number, number + 1});
    ack_owed |= ack_eliciting;
  }
  bool has_ack_to_send() const { return ack_owed && !to_acknowledge.empty(); }

  // Absent before TLS has made them, and after the epoch.
  std::optional<PacketKey> open;
  std::optional<PacketKey> seal;
  CryptoStream crypto;

  PktNumWindow received;
  corvel_wire::RangeSet to_acknowledge{
      max_ack_ranges};  // until the peer has seen them acknowledged
  bool ack_owed = false;
  std::uint64_t largest_received = 0;
  Instant largest_received_time;
  std::uint64_t largest_non_probing = 0;
  std::optional<std::uint64_t> largest_sent;
};

using PacketSpaces = corvel_wire::PerEpoch<PacketSpace>;

}  // namespace corvel
