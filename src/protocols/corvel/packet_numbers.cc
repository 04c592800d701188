/*
 * Counts packet numbers up and, once the handshake is complete, draws a random countdown after
 * which one number is left out; check() fails on an ACK that covers it, and forgets it when a
 * higher one is acknowledged, which lets the next countdown begin.
 */
#include "corvel/packet_numbers.h"

#include <openssl/rand.h>

#include <algorithm>

namespace corvel {

using corvel_wire::Error;

void PacketNumbers::on_packet_sent(std::size_t window_in_packets, bool handshake_completed) {
  ++next_;
  if (countdown_) {
    if (--*countdown_ > 0) return;
    countdown_.reset();
    skipped_ = next_++;
  } else if (handshake_completed && !skipped_) {
    const std::uint64_t least = window_in_packets / 2;
    // For a window of 100 packets this is 70 to 220: 20 + 50, plus 0 to 150.
    countdown_ = 20 + least + random() % (2 * window_in_packets - least + 1);
  }
}

corvel_wire::Result<> PacketNumbers::check(const corvel_wire::frame::Ack& ack) {
  if (!skipped_ || ack.largest() < *skipped_) return {};
  if (std::ranges::any_of(ack.ranges,
                          [&](const auto& range) { return range.contains(*skipped_); })) {
    return corvel_wire::fail(Error::OptimisticAckDetected);
  }
  skipped_.reset();
  return {};
}

std::uint64_t random_number() {
  std::uint64_t number = 0;
  RAND_bytes(reinterpret_cast<std::uint8_t*>(&number), sizeof number);
  return number;
}

}  // namespace corvel
