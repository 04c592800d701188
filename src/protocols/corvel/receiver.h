#pragma once

#include "corvel/state.h"

namespace corvel {

// Takes the packets of one UDP datagram from the wire to their frames. A packet that is not
// authentic is dropped; one that is, and breaks a rule, closes the connection.
Result<> receive_datagram(ConnectionState& state, WritableBytes datagram, const RecvInfo& info);

}  // namespace corvel
