#pragma once

#include <array>
#include <deque>
#include <optional>

#include "corvel/connection.h"
#include "metrics/metric.h"

namespace corvel_async {

// The highest rate at which a connection has delivered during the last two minutes, each rate taken
// over ten round trips. It keeps the best sample, and the best of later ones for when that is too
// old (the windowed filter of Kathleen Nichols).
class MaxUtilizedBandwidthEstimator {
 public:
  struct Estimate {
    std::uint64_t bandwidth = 0;  // bit/s
    float loss = 0;               // lost over sent
    corvel::Instant time;
  };

  // The bytes of the round that began at `start` and has just ended.
  void new_round(corvel::Instant start, std::uint64_t sent, std::uint64_t lost,
                 std::uint64_t acked);
  // Zero during the first rounds.
  Estimate best() const;

 private:
  struct Round {
    corvel::Instant start;
    std::uint64_t sent_before;  // what this round's acknowledgements answer
    std::uint64_t lost;
    std::uint64_t acked;
  };

  void add_sample(const Estimate& sample);

  std::deque<Round> rounds_;
  std::optional<std::array<Estimate, 3>> estimates_;  // the best first
  std::uint64_t last_sent_ = 0;
};

// Feeds an estimator once a round trip, and keeps the connection's share in a gauge while it lives.
class BandwidthReporter {
 public:
  BandwidthReporter(metrics::Gauge& gauge, corvel::Instant now)
      : gauge_(gauge), round_start_(now) {}
  BandwidthReporter(const BandwidthReporter&) = delete;
  ~BandwidthReporter() { gauge_.decrement(static_cast<double>(reported_)); }

  // True when the estimate has changed.
  bool update(const corvel::Connection& connection, corvel::Instant now);

  // Over the connection's life.
  std::uint64_t max_bandwidth() const { return max_bandwidth_; }
  float max_loss() const { return max_loss_; }

 private:
  metrics::Gauge& gauge_;
  MaxUtilizedBandwidthEstimator estimator_;
  corvel::Instant round_start_;
  corvel::Duration round_length_ = std::chrono::milliseconds(50);
  std::uint64_t sent_ = 0;  // the connection's totals when the round began
  std::uint64_t lost_ = 0;
  std::uint64_t acked_ = 0;
  std::uint64_t reported_ = 0;
  std::uint64_t max_bandwidth_ = 0;
  float max_loss_ = 0;
};

}  // namespace corvel_async
