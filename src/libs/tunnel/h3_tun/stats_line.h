#pragma once

#include "exolane_vayl_client/stats.h"
#include "h3_tun/tunnel_stats.h"

namespace h3_tun {

// Logs the edge's and the client's view of the connection as one line of connection statistics.
void log_stats(const exolane_vayl_client::StatsFields& edge,
               const corvel_async::SocketStats& client, const MasqueTunnelPacketStats& packets,
               const json::Object& extra_fields = {});

}  // namespace h3_tun
