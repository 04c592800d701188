#pragma once

#include "edge_dialer/dialer.h"

namespace h3_tun {

// MASQUE over HTTP/3: each packet is an HTTP datagram of one extended CONNECT.
const edge_dialer::Dialer& dialer();

}  // namespace h3_tun
