// The statistics that the device and the edge exchange about their QUIC connection, in version 0 of
// the schema.

#pragma once

#include <chrono>
#include <cstdint>
#include <expected>
#include <optional>
#include <string>

#include "json/value.h"
#include "record/record.h"
#include "vayl_stats/masque_tunnel_stats.h"

namespace exolane_vayl_client {

inline constexpr std::string_view stats_path = "/h3-stats";

struct StatsFields {
  vayl_stats::TunnelStatsInner common;  // what every report has
  std::optional<std::uint64_t> pmtu;
  std::optional<std::int64_t> max_rtt_us;
  std::optional<std::uint64_t> cwnd;
  std::optional<std::uint64_t> delivery_rate;
  std::optional<std::uint64_t> path_migration_count;
  std::optional<std::uint64_t> packets_lost_spurious;
  RECORD(StatsFields);
};

struct StatsRequest {
  std::string schema_version = "0";
  StatsFields stats;
  RECORD(StatsRequest);
};

// One flat object. Read it with from_body().
struct StatsResponse {
  std::chrono::nanoseconds interval{};  // until the next report; the longest stands for all longer
  StatsFields stats;
  json::Object extra_fields;  // all other members
  RECORD(StatsResponse);

  static std::expected<StatsResponse, record::ReadError> from_body(std::string_view body);
};

}  // namespace exolane_vayl_client
