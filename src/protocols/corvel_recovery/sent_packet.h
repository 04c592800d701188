#pragma once

#include <cstdint>

#include "corvel_recovery/settings.h"

namespace corvel_recovery {

// The delivery counters at the time when a packet left, for the estimate of the delivery rate.
struct DeliverySnapshot {
  std::uint64_t delivered = 0;
  Instant delivered_time;
  Instant first_sent_time;
  bool is_app_limited = false;
};

struct SentPacket {
  enum class State : std::uint8_t { outstanding, acknowledged, lost };

  // Only what elicits an acknowledgement counts against the window.
  bool in_flight() const { return size > 0; }

  std::uint64_t number = 0;
  std::size_t size = 0;   // 0 unless it is ack-eliciting
  bool has_data = false;  // worth repeating in a probe
  bool is_pmtud_probe = false;

  // The recovery fills in the rest.
  State state = State::outstanding;
  std::uint32_t frame_count = 0;
  std::uint64_t first_frame = 0;
  Instant time_sent;
  Instant time_lost;
  DeliverySnapshot delivery;
};

}  // namespace corvel_recovery
