/*
 * Reports to the statistics recorder how often the MTU changed during one object's life. The gauge
 * starts at 0 and follows changes_ with each real change; the destructor sets it back to 0 and
 * files the final count in a histogram and, by bucket, in a counter.
 */
#include "vayl_edge/pmtu_stats.h"

#include "stats/recorder.h"

namespace vayl_edge {

namespace {

using stats::StatisticsRecorder;

constexpr std::string_view component = "pmtu";

stats::Gauge changes_per_connection() {
  return StatisticsRecorder::gauge("tunnel_mtu_changes_per_conn", component);
}

// Keeps the label to five values, 0, 1, 2, 3-4 and 5+: 4 changes count as 3-4, and 5 as 5+.
std::string bucket_of(std::uint64_t changes) {
  if (changes < 3) return std::to_string(changes);
  return changes < 5 ? "3-4" : "5+";
}

}  // namespace

PmtuInnerConnectionStats::PmtuInnerConnectionStats() { changes_per_connection().set(0); }

PmtuInnerConnectionStats::~PmtuInnerConnectionStats() {
  changes_per_connection().set(0);
  StatisticsRecorder::histogram("tunnel_mtu_changes_per_conn_hist", component)
      .record(double(changes_));
  StatisticsRecorder::counter_with_label("inner_connections_by_tunnel_mtu_changes", component,
                                         {"mtu_changes", bucket_of(changes_)})
      .increment();
}

void PmtuInnerConnectionStats::record_mtu_change(std::uint16_t from, std::uint16_t to) {
  if (from == to) return;
  changes_per_connection().set(double(++changes_));
  StatisticsRecorder::counter_with_label("tunnel_mtu_changes", component,
                                         {"direction", to > from ? "increase" : "decrease"})
      .increment();
  StatisticsRecorder::gauge("tunnel_mtu_current", component).set(to);
  StatisticsRecorder::histogram("tunnel_mtu_values", component).record(to);
}

}  // namespace vayl_edge
