// The engine's process-wide parts, which live until the process ends.

#pragma once

#include <optional>
#include <string_view>

#include "async/runtime.h"
#include "platform/descriptor.h"

namespace vayl_packet_tunnel {

// Sends all log lines to the system's log, and has crashes recorded. Only the first call does.
void initialize_process();

// The engine's only thread, for the connection and the packet loop. Empty if it cannot be created.
std::optional<async::Spawner> engine_thread();

// A copy of the descriptor that the system has opened for this interface.
std::optional<platform::Descriptor> find_utun_fd(std::string_view interface);

}  // namespace vayl_packet_tunnel
