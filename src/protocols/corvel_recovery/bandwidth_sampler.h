#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "corvel_recovery/ack_height.h"
#include "corvel_recovery/bandwidth.h"
#include "corvel_recovery/congestion_controller.h"
#include "ring/queue.h"

namespace corvel_recovery {

// The counters when a packet was sent.
struct SendTimeState {
  bool is_app_limited = false;
  std::size_t total_bytes_sent = 0;
  std::size_t total_bytes_acked = 0;
  std::size_t bytes_in_flight = 0;  // with the packet
};

// One sample from all packets of a feedback: the largest of their values, but the smallest RTT.
struct EventSample {
  std::optional<Bandwidth> max_bandwidth;
  bool is_app_limited = false;  // of the packet that gave max_bandwidth
  std::optional<Duration> rtt;
  std::size_t max_inflight = 0;  // delivered between a packet's sending and its acknowledgement
  std::optional<Bandwidth> send_rate;
  std::optional<Bandwidth> ack_rate;
  std::optional<SendTimeState> last_send_state;  // of the latest packet
};

// Turns each acknowledged packet with data into a sample of the bandwidth: the bytes acknowledged
// since it was sent, over the time that took; but no more than the rate at which they were sent,
// since acknowledgements can arrive closer together than their packets did.
class BandwidthSampler {
 public:
  explicit BandwidthSampler(const BbrParams& params);

  void on_packet_sent(const SentPacket& packet, std::size_t bytes_in_flight);
  void on_packet_neutered(std::uint64_t number) { take(number); }
  void on_app_limited();
  // `upper_bound` limits the bandwidth that may explain heaps of acknowledgements.
  EventSample on_feedback(const Feedback& feedback, Bandwidth max_bandwidth, Bandwidth upper_bound,
                          std::uint64_t round);

  std::size_t total_bytes_acked() const { return total_bytes_acked_; }
  std::size_t max_ack_height() const { return ack_height_.max_ack_height(); }

 private:
  struct AckPoint {
    Instant time;
    std::size_t total_bytes_acked = 0;
  };
  // The packet that was acknowledged last.
  struct LastAcked {
    std::size_t total_bytes_sent = 0;
    Instant sent_time;
    Instant ack_time;
  };
  struct Record {
    Instant sent_time;
    std::size_t size = 0;
    LastAcked last_acked;
    SendTimeState state;
  };
  struct Entry {
    std::uint64_t number = 0;
    std::optional<Record> record;  // until it is taken
  };

  std::optional<Record> take(std::uint64_t number);
  bool sample(std::uint64_t number, const Record& record, Instant now, EventSample& event);
  AckPoint interval_start(const Record& record);
  void remember_end_of_heap();

  bool overestimate_avoidance_;
  bool choose_a0_point_fix_;
  ring::Queue<Entry> entries_;
  std::size_t total_bytes_sent_ = 0;
  std::size_t total_bytes_acked_ = 0;
  std::uint64_t last_sent_packet_ = 0;
  LastAcked last_acked_;
  bool is_app_limited_ = true;
  std::optional<std::uint64_t> end_of_app_limited_phase_;
  MaxAckHeightTracker ack_height_;

  // With overestimate_avoidance_, intervals begin where a heap of acknowledgements has ended.
  std::array<std::optional<AckPoint>, 2> recent_ack_points_;  // the older first
  ring::Queue<AckPoint> a0_candidates_;
};

}  // namespace corvel_recovery
