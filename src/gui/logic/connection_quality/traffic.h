// Values that are computed from several readings of the daemon's counters.

#pragma once

#include <deque>
#include <optional>

#include "async/time.h"
#include "vayl_ipc/answers.h"

namespace connection_quality {

struct TrafficRates {  // bytes per second
  double receive = 0;
  double send = 0;
};

// The daemon counts in steps of several seconds, so a rate holds on for a while when nothing is
// new. Counters that went back belong to a new tunnel, and begin anew.
class TrafficMeter {
 public:
  TrafficRates measure(double received, double sent, async::Instant now);
  void forget() { last_.reset(), rates_ = {}; }

 private:
  struct Counters {
    double received, sent;
    async::Instant time;
  };
  std::optional<Counters> last_;
  TrafficRates rates_;
};

// The DNS proxy's statistics of the last 30 seconds. The daemon tells those of a moment, in which
// there may have been no query.
class DnsWindow {
 public:
  using Stats = std::optional<vayl_ipc::DnsStats>;
  Stats add(Stats told, async::Instant now);

 private:
  std::deque<std::pair<vayl_ipc::DnsStats, async::Instant>> entries_;
};

}  // namespace connection_quality
