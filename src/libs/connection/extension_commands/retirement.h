// Telling the network-extension actor that the packet tunnel is not needed, so that the system does
// not start it again.

#pragma once

#include <expected>

#include "async/oneshot.h"
#include "async/task.h"
#include "async/time.h"
#include "bus/names.h"
#include "record/record.h"

namespace extension_commands {

struct Retired {};

struct RetirePacketTunnel {
  static constexpr auto kind = bus::ActorCommand::NetworkExtension;
};

// Starts no retirement. The completion is answered as soon as none is running, whether or not the
// last one succeeded.
struct AwaitPacketTunnelRetirement {
  static constexpr auto kind = bus::ActorCommand::NetworkExtension;
  async::OneshotSender<Retired> completion;
};

enum class UnsettledRetirement : std::uint8_t { Dropped, TimedOut };
ENUMERATION(UnsettledRetirement);

// Completes when the bus has the command.
async::Task<> retire_packet_tunnel();
// Completes when no retirement is running any more, or after `limit`.
async::Task<std::expected<void, UnsettledRetirement>> await_packet_tunnel_retirement(
    async::Duration limit = std::chrono::seconds(5));

}  // namespace extension_commands
