// The names of the modules below that users of a connection meet.

#pragma once

#include "corvel_recovery/settings.h"
#include "corvel_wire/connection_id.h"
#include "corvel_wire/error.h"
#include "corvel_wire/packet_header.h"
#include "corvel_wire/transport_params.h"

namespace corvel {

using corvel_wire::Error;
using corvel_wire::fail;
using corvel_wire::Result;

using corvel_wire::Bytes;
using corvel_wire::WritableBytes;

using corvel_wire::ConnectionId;
using corvel_wire::ResetToken;
using corvel_wire::StatelessResetKey;
using corvel_wire::TransportParams;

using corvel_wire::Header;
using corvel_wire::min_datagram_size;
using corvel_wire::negotiate_version;
using corvel_wire::PacketType;
using corvel_wire::protocol_version;
using corvel_wire::retry;

// The same types as those of `async`.
using corvel_recovery::Duration;
using corvel_recovery::Instant;

using corvel_recovery::CongestionAlgorithm;
using corvel_recovery::StartupExit;
using corvel_recovery::StartupExitReason;

}  // namespace corvel
