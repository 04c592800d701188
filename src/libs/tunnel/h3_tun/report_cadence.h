#pragma once

#include "async/task.h"
#include "async/time.h"

namespace h3_tun {

// When statistics are reported: at once, and then as often as the edge asks. In frequent mode it is
// each second, for at most an hour. Reports that were missed follow each other at once.
class ReportCadence {
 public:
  // May be dropped while it waits.
  async::Task<> tick();

  void start_frequent();  // also anew
  void stop_frequent();
  // The period holds from now, or from the end of frequent mode. One of less than a second is
  // ignored, and one that no timer can keep.
  void set_edge_period(async::Duration period);

 private:
  void restart(async::Duration period) { timer_ = async::Interval(async::after(period), period); }

  async::Duration edge_period_ = std::chrono::seconds(120);
  async::Interval timer_{edge_period_};
  async::Instant frequent_until_ = async::never;
};

}  // namespace h3_tun
