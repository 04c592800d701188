#pragma once

#include <vector>

#include "registration/edge_endpoints.h"

namespace vayl_packet_tunnel {

// To be called before each run connects. The process outlives its runs, and the Mac may have
// changed networks since the last one: then this forgets the idle timeouts that connections have
// learnt there. For one thread.
void note_uplink(const std::vector<registration::VaylSocketAddrPair>& endpoints);

}  // namespace vayl_packet_tunnel
