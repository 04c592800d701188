#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "corvel_recovery/rtt.h"
#include "corvel_recovery/sent_packet.h"
#include "corvel_recovery/settings.h"

namespace corvel_recovery {

// The packets that an acknowledgement or the loss timer has shown to have arrived or to be lost.
struct Feedback {
  Instant now;
  std::span<const SentPacket* const> acked;  // ascending
  std::span<const SentPacket* const> lost;   // ascending, without probes of the path's MTU
  std::size_t acked_bytes = 0;
  std::size_t prior_bytes_in_flight = 0;
  std::size_t bytes_in_flight = 0;
  bool rtt_updated = false;
};

// For statistics and traces. Rates are bytes per second; a controller sets what it knows.
struct CongestionReport {
  std::string_view state;
  std::optional<std::size_t> ssthresh;
  std::uint64_t delivery_rate = 0;
  std::optional<std::uint64_t> max_bandwidth;
  std::optional<std::uint64_t> pacing_rate;
  std::optional<std::uint64_t> send_rate;
  std::optional<std::uint64_t> ack_rate;
  std::optional<StartupExit> startup_exit;
};

// Decides how much may be in flight on a path, and how fast it may leave.
class CongestionController {
 public:
  virtual ~CongestionController() = default;

  virtual std::size_t window() const = 0;
  // The number of bytes that may be sent now.
  virtual std::size_t available(std::size_t bytes_in_flight) const = 0;
  virtual std::size_t send_quantum() const = 0;
  virtual std::optional<Instant> release_time() const { return std::nullopt; }
  virtual CongestionReport report(Instant now) const = 0;

  // `bytes_in_flight` is without the packet.
  virtual void on_packet_sent(SentPacket& packet, std::size_t bytes_in_flight) = 0;
  virtual void on_feedback(const Feedback& feedback, const RttStats& rtt) = 0;
  virtual void set_max_datagram_size(std::size_t size) = 0;

  // A packet that was declared lost has been acknowledged.
  virtual void on_spurious_loss() {}
  // Nothing more will be heard of this packet, and that says nothing about congestion.
  virtual void on_packet_neutered(std::uint64_t /*number*/) {}

  // Three signs of who limits the sending; each controller heeds its own.
  virtual void on_little_queued() {}  // less waits than the window has room for
  virtual void on_window_full() {}    // more waits
  virtual void on_packet_without_data(std::size_t /*bytes_in_flight*/) {
  }  // although there was room
};

}  // namespace corvel_recovery
