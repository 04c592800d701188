#pragma once

#include <optional>

#include "async/time.h"
#include "http2/config.h"

namespace http2 {

// Finds the window that keeps a path full, from the bytes that arrive during the round trip of a
// ping.
class BdpEstimator {
 public:
  explicit BdpEstimator(std::uint32_t window) : window_(window) {}

  // The new window, if it grows.
  std::optional<std::uint32_t> measure(std::size_t bytes, async::Duration round_trip);
  // The time until the next measurement: short while the window grows.
  async::Duration pause() const { return pause_; }

 private:
  void stabilize();

  std::uint32_t window_;
  double best_bandwidth_ = 0;  // bytes a second
  double round_trip_ = 0;      // seconds, smoothed
  async::Duration pause_ = std::chrono::milliseconds(100);
  unsigned stable_count_ = 0;
};

// Decides when a connection pings: to learn that a silent peer is still there, and to measure the
// path. One ping is under way at a time and serves both.
class Pinger {
 public:
  Pinger(const Config& config, async::Instant now);

  void on_frame(async::Instant now) { last_read_ = now; }
  void on_data(std::size_t size, async::Instant now);
  // The new window, if it grows.
  std::optional<std::uint32_t> on_pong(async::Instant now);

  // Makes the connection expire unless a ping is answered within `patience`.
  void demand_answer(async::Instant now, async::Duration patience);
  // True if a ping is to be sent now. `is_idle`: the connection has no streams.
  bool take_ping(async::Instant now, bool is_idle);
  bool has_expired(async::Instant now) const { return now >= expires_at_; }
  // When one of the two may change without a frame.
  async::Instant timeout(bool is_idle) const;

 private:
  const std::optional<async::Duration> interval_;
  const async::Duration patience_;
  const bool while_idle_;
  async::Instant last_read_;
  async::Instant expires_at_ = async::never;  // set while an answer is demanded
  std::optional<async::Instant> sent_at_;
  bool wants_ping_ = false;

  std::optional<BdpEstimator> estimator_;
  async::Instant next_measurement_;
  std::size_t measured_bytes_ = 0;
};

}  // namespace http2
