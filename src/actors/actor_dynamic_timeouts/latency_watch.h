#pragma once

#include <optional>
#include <vector>

#include "async/time.h"
#include "connectivity_check/latency.h"

namespace actor_dynamic_timeouts {

// Decides from rounds of probes whether the way to the service is slow for longer than a moment.
// A round is as fast as the fastest of its probes, and says nothing when all have failed.
class LatencyWatch {
 public:
  using Outcome = std::optional<connectivity_check::LatencyProbeResult>;

  void begin_round(std::size_t probes);
  // Judges the round when that was its last outcome. One of an earlier round counts as well. True
  // when the way has been slow for three rounds: then is_slow_until() has moved.
  bool add(Outcome outcome);

  async::Instant is_slow_until() const { return slow_until_; }  // never: it is not slow
  bool is_slow() const { return slow_until_ != async::never; }
  void expire() { slow_until_ = async::never; }
  // Forgets all, but for how many outcomes the round has.
  void reset();

 private:
  bool judge();

  std::size_t expected_ = 0;
  std::vector<Outcome> outcomes_;
  std::uint32_t slow_streak_ = 0;
  async::Instant slow_until_ = async::never;
};

}  // namespace actor_dynamic_timeouts
