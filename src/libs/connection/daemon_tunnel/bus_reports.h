// Publishes the reports of a connection to the edge on the bus. These functions never wait, so they
// can be called on the tunnel's thread. Without a bus they do nothing.

#pragma once

#include "edge_dialer/dialer.h"
#include "tunnel_loop/tunnel_loop.h"
#include "vayl_stats/masque_tunnel_stats.h"

namespace daemon_tunnel {

tunnel_loop::TunnelObservers bus_observers();
void publish_masque_stats(vayl_stats::MasqueTunnelStatsMessage message);
void request_happy_eyeballs_snapshot(const edge_dialer::Endpoints& endpoints);

}  // namespace daemon_tunnel
