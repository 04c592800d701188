#pragma once

#include <array>
#include <cstdint>
#include <limits>
#include <optional>

#include "corvel_recovery/bandwidth_sampler.h"

namespace corvel_recovery {

// One feedback as BBRv2 sees it. Its bytes are those of packets with data.
struct CongestionEvent {
  // Whether no further packet fitted below `limit`. Datagrams cannot be cut to fill it to the byte.
  bool had_reached(std::size_t limit) const { return prior_bytes_in_flight + mss > limit; }

  Instant time;
  std::size_t mss = 0;
  std::size_t prior_cwnd = 0;
  std::size_t min_cwnd = 0;
  std::size_t prior_bytes_in_flight = 0;
  bool is_probing_for_bandwidth = false;

  // The model fills in the rest.
  bool end_of_round_trip = false;
  std::size_t bytes_acked = 0;
  std::size_t bytes_lost = 0;
  std::size_t bytes_in_flight = 0;
  EventSample sample{};
};

// BBRv2's picture of the path: its bandwidth and its least round-trip time, and the bounds that
// losses have put on both. The modes steer by it, and set the public members.
class NetworkModel {
 public:
  static constexpr std::size_t unbounded = std::numeric_limits<std::size_t>::max();
  // By how much a loss lowers a bound.
  static constexpr float beta = 0.3f;

  // Since the last round trip ended.
  struct Round {
    std::size_t bytes_lost = 0;
    std::size_t loss_events = 0;
    std::size_t max_bytes_delivered = 0;
    std::size_t min_bytes_in_flight = unbounded;
  };

  NetworkModel(const BbrParams& params, Duration initial_rtt);

  void on_packet_sent(const SentPacket& packet, std::size_t bytes_in_flight);
  // The modes have their turn between these two.
  void begin_event(const Feedback& feedback, CongestionEvent& event);
  void finish_event(const CongestionEvent& event);

  // The highest bandwidth in this cycle of probing and the one before.
  Bandwidth max_bandwidth() const { return std::max(max_bandwidth_[0], max_bandwidth_[1]); }
  void advance_max_bandwidth();
  Bandwidth bandwidth_estimate() const {
    return std::min(max_bandwidth(), bandwidth_lo.value_or(Bandwidth::infinite()));
  }
  std::size_t bdp(float gain = 1) const { return (max_bandwidth() * gain).bytes_in(min_rtt); }
  std::size_t inflight_hi_with_headroom() const;

  const Round& round() const { return round_; }
  // Begins a new round. It ends when a packet that is sent after this call is acknowledged.
  void restart_round();
  bool is_loss_excessive(const CongestionEvent& event, std::size_t min_loss_events) const;

  BandwidthSampler sampler;
  Duration min_rtt;
  Instant min_rtt_timestamp;
  std::optional<Bandwidth> bandwidth_lo;
  std::size_t inflight_lo = unbounded;
  std::size_t inflight_hi = unbounded;
  float cwnd_gain;
  float pacing_gain;
  bool full_bandwidth_reached = false;

 private:
  void lower_bounds_once_a_round(const CongestionEvent& event);
  void lower_bandwidth_at_each_loss(const CongestionEvent& event);

  const BbrParams& params_;
  std::uint64_t round_trip_count_ = 0;
  std::optional<std::uint64_t> last_sent_packet_;
  std::optional<std::uint64_t> end_of_round_trip_;
  Round round_;
  std::array<Bandwidth, 2> max_bandwidth_;
  Bandwidth bandwidth_latest_;
  std::size_t inflight_latest_ = 0;
  std::optional<Bandwidth> prior_bandwidth_lo_;  // at the first loss of the round
};

// Truncated, and saturating.
std::size_t scaled(std::size_t bytes, float factor);

}  // namespace corvel_recovery
