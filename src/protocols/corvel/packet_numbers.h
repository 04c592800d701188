#pragma once

#include <cstdint>
#include <functional>
#include <optional>

#include "corvel_wire/frame.h"

namespace corvel {

std::uint64_t random_number();

// Numbers the packets of all epochs and paths. Now and then it leaves a number out: a peer that
// acknowledges that one acknowledges what it has not seen (RFC 9000 section 21.4).
class PacketNumbers {
 public:
  std::uint64_t next() const { return next_; }
  // Numbers are left out once the handshake is complete, about one for each window of packets.
  void on_packet_sent(std::size_t window_in_packets, bool handshake_completed);
  corvel_wire::Result<> check(const corvel_wire::frame::Ack& ack);

  std::function<std::uint64_t()> random = random_number;  // simulations bring their own

 private:
  std::uint64_t next_ = 0;
  std::optional<std::uint64_t> skipped_;  // until a higher number is acknowledged
  std::optional<std::uint64_t> countdown_;
};

}  // namespace corvel
