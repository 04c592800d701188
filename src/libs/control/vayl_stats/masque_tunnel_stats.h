#pragma once

#include <chrono>
#include <cstdint>

#include "record/record.h"

namespace vayl_stats {

// One direction of a MASQUE tunnel as the edge counts it.
struct TunnelStatsInner {
  std::int64_t rtt_us = 0;
  std::int64_t min_rtt_us = 0;
  std::int64_t rtt_var_us = 0;
  std::uint64_t packets_sent = 0;
  std::uint64_t packets_recvd = 0;
  std::uint64_t packets_lost = 0;
  std::uint64_t packets_retrans = 0;
  std::uint64_t bytes_sent = 0;
  std::uint64_t bytes_recvd = 0;
  std::uint64_t bytes_lost = 0;
  std::uint64_t bytes_retrans = 0;
  RECORD(TunnelStatsInner);
};

struct MasqueTunnelStats {
  TunnelStatsInner upstream;
  TunnelStatsInner downstream;
  RECORD(MasqueTunnelStats);

  // The counts since the earlier sample, with the round trips of this one. A counter that
  // went back counts as 0: the edge began anew.
  MasqueTunnelStats diff(const MasqueTunnelStats& earlier) const;
};

struct MasqueTunnelStatsMessage {
  MasqueTunnelStats stats;
  std::chrono::steady_clock::time_point timestamp;
};

}  // namespace vayl_stats
