#pragma once

#include <cstdint>
#include <optional>

#include "corvel/vocabulary.h"

namespace corvel {

// Finds the largest UDP payload that a path carries (RFC 8899): tries the largest that may be sent,
// and then halves the range between what has passed and what has not.
//
//   searching   the bounds meet, or the largest size passes,
//               or not even the smallest does                 -> settled
//   settled     the raise interval is over                    -> searching; the result is stale
class Pmtud {
 public:
  Pmtud(std::size_t max_mtu, std::uint8_t max_probes, std::optional<Duration> raise_interval);

  // The largest size that is known to pass.
  std::size_t current_mtu() const { return largest_succeeded_.value_or(min_datagram_size); }
  const std::optional<std::size_t>& settled_pmtu() const { return settled_pmtu_; }
  // The same, except that the first size counts as good while it is tried: data that needs it waits
  // for the probe rather than being refused in the first round trip.
  std::size_t expected_mtu() const { return has_verdict_ ? current_mtu() : max_mtu_; }

  bool wants_probe() const { return !settled_pmtu_ && !probe_in_flight_; }
  std::size_t probe_size() const { return probe_size_; }
  void on_probe_sent() { probe_in_flight_ = true; }
  void successful_probe(std::size_t size, Instant now);
  void failed_probe(std::size_t size, Instant now);
  // An acknowledged packet of the probed size proves as much as the probe. A smaller one is kept,
  // so that the search does not fall below it. True if it has changed the result.
  bool on_packet_acked(std::size_t size, Instant now);

  // For the peer's max_udp_payload_size, which arrives before the first probe.
  void limit_to(std::size_t size) { probe_size_ = max_mtu_ = std::min(max_mtu_, size); }

  Instant timer() const { return next_raise_; }
  void on_raise_timeout(Instant now);

 private:
  void update_probe_size(Instant now);
  void settle(Instant now);
  void search_anew();

  std::size_t max_mtu_;
  std::uint8_t max_probes_;
  std::optional<Duration> raise_interval_;

  std::optional<std::size_t> largest_succeeded_;
  bool is_stale_ = false;  // that was in an earlier search
  // The largest acknowledged packet of data since a search has settled or fallen back to it.
  std::size_t largest_acked_ = 0;
  std::optional<std::size_t> smallest_failed_;
  std::optional<std::size_t> settled_pmtu_;
  bool has_verdict_ = false;
  Instant next_raise_ = corvel_recovery::never;

  std::size_t probe_size_;
  bool probe_in_flight_ = false;
  std::uint8_t failed_count_ = 0;  // of this size
};

}  // namespace corvel
