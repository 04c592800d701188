#include "h3_tun/report_cadence.h"

#include "events/log.h"

namespace h3_tun {

constexpr std::chrono::seconds shortest_period(1);

async::Task<> ReportCadence::tick() {
  // Looks at the time first: reports that take longer than a second always leave a tick ready, so
  // the time-out alone would never end frequent mode.
  while (async::now() >= frequent_until_ ||
         !co_await async::timeout_at(frequent_until_, timer_.tick())) {
    LOG_DEBUG("Frequent connection stats reporting interval expired");
    stop_frequent();
  }
}

void ReportCadence::start_frequent() {
  restart(std::chrono::seconds(1));
  frequent_until_ = async::after(std::chrono::hours(1));
}

void ReportCadence::stop_frequent() {
  frequent_until_ = async::never;
  restart(edge_period_);
}

void ReportCadence::set_edge_period(async::Duration period) {
  if (period == edge_period_) return;
  if (period < shortest_period || async::after(period) == async::never) {
    LOG_WARN("Ignoring an unusable tunnel stats reporting interval").with("interval", period);
    return;
  }
  LOG_DEBUG("Updating tunnel stats reporting interval")
      .with("from", edge_period_)
      .with("to", period);
  edge_period_ = period;
  if (frequent_until_ == async::never) restart(period);
}

}  // namespace h3_tun
