#pragma once

#include <string>

#include "async/task.h"
#include "error/error.h"
#include "turn/allocation.h"

namespace vayl_dex {

// The part of numbered datagrams that does not come back, from 0 to 1: they go to the TURN server,
// from there to a second address that it relays for this device, and so back again. Takes some
// seconds. `server` is a host with its port.
async::Task<error::Result<double>> measure_packet_loss(std::string server,
                                                       turn::Credentials credentials);

}  // namespace vayl_dex
