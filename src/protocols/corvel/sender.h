#pragma once

#include <optional>

#include "corvel/state.h"

namespace corvel {

// Writes up to `max_segments` UDP datagrams for one path, each of one or more packets.
Result<Outgoing> send_datagrams(ConnectionState& state, WritableBytes out, std::size_t max_segments,
                                const std::optional<ip::SocketAddress>& from,
                                const std::optional<ip::SocketAddress>& to);

}  // namespace corvel
