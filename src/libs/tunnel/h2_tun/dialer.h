#pragma once

#include "edge_dialer/dialer.h"

namespace h2_tun {

// MASQUE over HTTP/2, for networks that block UDP: each packet is a capsule on the stream of one
// CONNECT.
const edge_dialer::Dialer& dialer();

}  // namespace h2_tun
