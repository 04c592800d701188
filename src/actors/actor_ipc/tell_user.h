#pragma once

#include "vayl_ipc/transient_update.h"

namespace actor_ipc {

// Has the IPC actor tell something to the clients of one user. BroadcastTransientUpdate tells it to
// everybody's.
struct TellUser {
  static constexpr auto kind = bus::ActorCommand::Ipc;
  std::uint32_t user = 0;
  vayl_ipc::TransientUpdate update;
};

}  // namespace actor_ipc
