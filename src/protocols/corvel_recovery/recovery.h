#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "corvel_recovery/congestion_controller.h"
#include "corvel_recovery/rtt.h"
#include "corvel_recovery/sent_packets.h"
#include "corvel_wire/error.h"
#include "corvel_wire/packet_header.h"

namespace corvel_recovery {

using corvel_wire::Epoch;

struct HandshakeStatus {
  bool has_handshake_keys = false;
  bool peer_address_validated = false;  // the peer has validated ours
  bool confirmed = false;
};

// The frames and packets that were acknowledged or lost. The recovery adds to it; its owner acts on
// it, clears it and keeps it for its memory.
struct Outcome {
  void clear();

  Epoch epoch = Epoch::Initial;
  std::vector<SentFrame> acked_frames;
  std::vector<SentFrame> lost_frames;  // also copies for probes, whose packets are not lost
  std::size_t acked_bytes = 0;
  std::size_t largest_acked_packet = 0;  // in bytes
  std::size_t lost_packets = 0;
  std::size_t lost_bytes = 0;
  std::size_t spurious_losses = 0;
};

// The bytes in flight, and for how long there have been any.
class BytesInFlight {
 public:
  std::size_t bytes() const { return bytes_; }
  Duration duration() const { return duration_; }  // up to the last change

  void add(std::size_t size, Instant now) { change(bytes_ + size, now); }
  void subtract(std::size_t size, Instant now) { change(bytes_ - size, now); }

 private:
  void change(std::size_t to, Instant now) {
    if (bytes_ > 0) duration_ += now - last_change_;
    bytes_ = to;
    last_change_ = now;
  }

  std::size_t bytes_ = 0;
  Duration duration_{};
  Instant last_change_;
};

// Loss detection for one path (RFC 9002 section 6), and the congestion controller that it feeds.
class Recovery {
 public:
  static constexpr std::size_t max_records = 65536;

  Recovery(const Settings& settings, std::size_t max_datagram_size, std::string trace_id);

  void on_packet_sent(Epoch epoch, const SentPacket& packet, std::span<const SentFrame> frames,
                      HandshakeStatus status, Instant now);
  void on_ack_received(Epoch epoch, std::span<const corvel_wire::Range> ranges, Duration ack_delay,
                       HandshakeStatus status, Instant now, Outcome& outcome);
  void on_loss_detection_timeout(HandshakeStatus status, Instant now, Outcome& outcome);
  // Forgets the packets of an epoch: with its keys, or for their frames to be sent anew.
  void on_pkt_num_space_discarded(Epoch epoch, HandshakeStatus status, Instant now);
  void abandon_packets(Epoch epoch, HandshakeStatus status, Instant now, Outcome& outcome);
  // Whether it is time to abandon them, because the peer acknowledges nothing and the window has no
  // limit.
  bool has_too_many_records(Epoch epoch) const {
    return spaces_[epoch].packets.size() >= max_records;
  }

  Instant loss_timer() const { return loss_timer_; }
  // The room in the congestion window; unlimited while a probe is owed.
  std::size_t cwnd_available() const;
  std::size_t free_window() const { return controller_->available(in_flight_.bytes()); }
  bool owes_probe(Epoch epoch) const { return spaces_[epoch].loss_probes > 0; }
  void on_probe_sent(Epoch epoch) { spaces_[epoch].loss_probes -= owes_probe(epoch); }
  // True also after many packets that elicit nothing, so that they can be forgotten.
  bool should_elicit_ack(Epoch epoch) const;
  std::uint64_t largest_acked(Epoch epoch) const { return spaces_[epoch].largest_acked; }
  bool counts_datagrams_as_data() const { return is_bbr_; }

  std::size_t max_datagram_size() const { return max_datagram_size_; }
  void set_max_datagram_size(std::size_t size);
  void set_max_ack_delay(Duration delay) { rtt_.max_ack_delay = delay; }

  const RttStats& rtt() const { return rtt_; }
  Duration pto() const { return rtt_.pto(); }
  std::uint32_t pto_count() const { return pto_count_; }
  const BytesInFlight& in_flight() const { return in_flight_; }
  CongestionController& controller() { return *controller_; }
  const CongestionController& controller() const { return *controller_; }
  std::string to_debug() const;

 private:
  struct Space {
    SentPackets packets;
    std::uint64_t largest_acked = 0;
    std::uint64_t first_unjudged = 0;  // all numbers below are acknowledged or lost
    std::size_t in_flight_count = 0;
    Instant last_ack_eliciting_time;
    Instant loss_time = never;
    std::size_t loss_probes = 0;
  };

  void mark_acked(Space& space, std::span<const corvel_wire::Range> ranges, Outcome& outcome);
  void on_spurious_loss(std::uint64_t reordering);
  void detect_lost_packets(Epoch epoch, Instant now, Outcome& outcome);
  void declare_lost(Epoch epoch, SentPacket& packet, Instant now, Outcome& outcome);
  void inform_controller(Feedback feedback);
  void schedule_probes(Epoch epoch, Outcome& outcome);
  Epoch earliest_loss_epoch() const;
  std::pair<Instant, Epoch> pto_time_and_space(HandshakeStatus status, Instant now) const;
  void set_loss_timer(HandshakeStatus status, Instant now);

  std::string trace_id_;
  bool is_bbr_;
  bool relaxed_loss_threshold_;
  bool dates_packets_at_release_;
  std::size_t max_datagram_size_;
  std::unique_ptr<CongestionController> controller_;
  RttStats rtt_;
  corvel_wire::PerEpoch<Space> spaces_;
  BytesInFlight in_flight_;
  Instant loss_timer_ = never;
  std::uint32_t pto_count_ = 0;
  std::size_t outstanding_non_ack_eliciting_ = 0;

  // The two thresholds grow when the path turns out to reorder.
  std::optional<std::uint64_t> packet_threshold_ = 3;
  double time_threshold_ = 9.0 / 8;

  // Scratch lists for the event at hand.
  std::vector<const SentPacket*> newly_acked_;
  std::vector<const SentPacket*> newly_lost_;
};

}  // namespace corvel_recovery
