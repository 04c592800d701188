/*
 * Describes the tunnel statistics for reading and writing, and turns two samples of running totals
 * into the counts between them. diff handles the two directions separately through one helper.
 */
#include "vayl_stats/masque_tunnel_stats.h"

#include <algorithm>

#include "record/describe.h"

namespace vayl_stats {
namespace {

// Takes the later sample by value and lowers its counters in place. The rtt fields are not in the
// list, so they pass through unchanged; a new counter must be added to it, or diff would return
// its total.
TunnelStatsInner difference(TunnelStatsInner stats, const TunnelStatsInner& earlier) {
  using Counter = std::uint64_t TunnelStatsInner::*;
  for (Counter counter : {
           &TunnelStatsInner::packets_sent,
           &TunnelStatsInner::packets_recvd,
           &TunnelStatsInner::packets_lost,
           &TunnelStatsInner::packets_retrans,
           &TunnelStatsInner::bytes_sent,
           &TunnelStatsInner::bytes_recvd,
           &TunnelStatsInner::bytes_lost,
           &TunnelStatsInner::bytes_retrans,
       }) {
    // Subtracting at most the counter itself keeps the unsigned value from wrapping: 100 after 40
    // gives 60, but 30 after 40 gives 30 - 30 = 0.
    stats.*counter -= std::min(stats.*counter, earlier.*counter);
  }
  return stats;
}

}  // namespace

DESCRIBE_RECORD(TunnelStatsInner) {
  record.field("rtt_us", rtt_us);
  record.field("min_rtt_us", min_rtt_us);
  record.field("rtt_var_us", rtt_var_us);
  record.field("packets_sent", packets_sent);
  record.field("packets_recvd", packets_recvd);
  record.field("packets_lost", packets_lost);
  record.field("packets_retrans", packets_retrans);
  record.field("bytes_sent", bytes_sent);
  record.field("bytes_recvd", bytes_recvd);
  record.field("bytes_lost", bytes_lost);
  record.field("bytes_retrans", bytes_retrans);
}

DESCRIBE_RECORD(MasqueTunnelStats) {
  record.field("upstream", upstream);
  record.field("downstream", downstream);
}

MasqueTunnelStats MasqueTunnelStats::diff(const MasqueTunnelStats& earlier) const {
  return {.upstream = difference(upstream, earlier.upstream),
          .downstream = difference(downstream, earlier.downstream)};
}

}  // namespace vayl_stats
