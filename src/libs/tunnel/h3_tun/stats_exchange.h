// One report to the edge, and its answer: a POST on the tunnel's own connection.

#pragma once

#include "exolane_vayl_client/stats.h"
#include "http3/client.h"

namespace h3_tun {

struct TunnelStatsError {
  enum Kind : std::uint8_t {
    WrongSchemaVersion,
    StatsPayloadTooLarge,
    SerializeError,
    StatsRequestBuilderError,
    StatsRequestError,
    StatsResponseError,
    BadStatus,
  };

  Kind kind;
  std::string cause = {};

  // The edge would refuse every further report too.
  bool is_fatal() const { return kind == WrongSchemaVersion || kind == StatsPayloadTooLarge; }
  std::string to_debug() const;
};

// The caller limits its time.
async::Task<std::expected<exolane_vayl_client::StatsResponse, TunnelStatsError>>
report_tunnel_stats(exolane_vayl_client::StatsFields client, http3::SendRequest sender);

}  // namespace h3_tun
