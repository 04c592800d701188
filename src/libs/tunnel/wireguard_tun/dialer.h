/*
 * Gives out the one WireGuard dialer that all callers share.
 */
#pragma once

#include "edge_dialer/dialer.h"

namespace wireguard_tun {

const edge_dialer::Dialer& dialer();

}  // namespace wireguard_tun
