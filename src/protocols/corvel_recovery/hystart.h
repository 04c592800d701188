#pragma once

#include <cstdint>
#include <optional>

#include "corvel_recovery/settings.h"

namespace corvel_recovery {

// HyStart++ (RFC 9406): ends slow start when the round-trip time rises, before packets are lost.
// In between lies conservative slow start (CSS), which tests whether the rise lasts.
class Hystart {
 public:
  explicit Hystart(bool enabled) : enabled_(enabled) {}

  // Call these only for packets of slow start. True means that slow start is over.
  void on_packet_sent(std::uint64_t number);
  bool on_packet_acked(std::uint64_t number, Duration rtt, Instant now);
  void on_congestion_event();

  // The start of CSS, also after that has ended slow start, up to the first loss.
  const std::optional<Instant>& css_start_time() const { return css_start_time_; }

 private:
  static constexpr Duration unset = Duration::max();

  bool enabled_;
  std::optional<std::uint64_t> window_end_;
  Duration last_round_min_rtt_ = unset;
  Duration current_round_min_rtt_ = unset;
  Duration css_baseline_min_rtt_ = unset;
  std::size_t rtt_sample_count_ = 0;
  std::optional<Instant> css_start_time_;
  std::size_t css_round_count_ = 0;
};

}  // namespace corvel_recovery
