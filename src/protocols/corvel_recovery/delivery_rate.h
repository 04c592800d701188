#pragma once

#include <cstdint>
#include <span>

#include "corvel_recovery/sent_packet.h"

namespace corvel_recovery {

// Estimates how fast the path delivers (draft-cheng-iccrg-delivery-rate-estimation). The window
// controllers do not steer by it; it is for the statistics.
class DeliveryRate {
 public:
  void on_packet_sent(SentPacket& packet, std::size_t bytes_in_flight);
  void on_packets_acked(std::span<const SentPacket* const> packets, Duration min_rtt, Instant now);
  // Until what has been sent is acknowledged, samples tell of the application and not of the path.
  void on_app_limited() { end_of_app_limited_ = std::max<std::uint64_t>(last_sent_packet_, 1); }

  std::uint64_t bytes_per_second() const { return bytes_per_second_; }

 private:
  std::uint64_t delivered_ = 0;
  Instant delivered_time_;
  Instant first_sent_time_;
  std::uint64_t end_of_app_limited_ = 0;  // a packet number; 0 is none
  std::uint64_t last_sent_packet_ = 0;

  // The snapshot in the acknowledged packet that was sent last.
  DeliverySnapshot prior_;
  Duration interval_{};
  std::uint64_t bytes_per_second_ = 0;
};

}  // namespace corvel_recovery
