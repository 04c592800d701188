// When the tunnel's statistics are taken, and where they go.

#pragma once

#include <optional>

#include "async/channel.h"
#include "async/time.h"
#include "vayl_stats/vayl_stats.h"

namespace tunnel_loop {

using StatsSink = async::Sender<vayl_stats::VaylStats>;
inline constexpr std::size_t stats_sink_capacity = 4;

// A log line every two minutes, and as often a snapshot for the sink, if there is one; the first of
// each at once. What is overdue is not made up for.
class StatsSchedule {
 public:
  explicit StatsSchedule(std::optional<StatsSink> sink);

  struct Due {
    bool frequent_window_ended = false;  // then nothing else is
    bool delivery = false;
    bool log = false;
  };
  async::Instant next_wakeup() const;
  Due take_due();

  void raise_delivery();  // to once a second, for an hour
  bool is_raised() const { return frequent_until_ != async::never; }
  void lower_delivery();
  void deliver(vayl_stats::VaylStats snapshot);  // or drops it; never waits

 private:
  void set_period(async::Duration period);

  std::optional<StatsSink> sink_;
  async::Duration period_;
  async::Instant next_delivery_, next_log_;
  async::Instant frequent_until_ = async::never;
};

// A line of the connection's own log file.
void log_connection_stats(const vayl_stats::TunnelConnectionStats& stats);

}  // namespace tunnel_loop
