// Puts on the bus what a connection to the edge has to tell, which knows no bus itself. None of
// them waits, so any may be called on the tunnel's thread; where there is no bus, nothing is sent.

#pragma once

#include "edge_dialer/dialer.h"
#include "tunnel_loop/tunnel_loop.h"
#include "vayl_stats/masque_tunnel_stats.h"

namespace daemon_tunnel {

tunnel_loop::TunnelObservers bus_observers();
void publish_masque_stats(vayl_stats::MasqueTunnelStatsMessage message);
void request_happy_eyeballs_snapshot(const edge_dialer::Endpoints& endpoints);

}  // namespace daemon_tunnel
