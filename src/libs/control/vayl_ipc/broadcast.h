#pragma once

#include "bus/names.h"
#include "vayl_ipc/transient_update.h"

namespace vayl_ipc {

// Has the IPC actor send the event to all connected clients:
//
//   co_await bus::send(BroadcastTransientUpdate{update::RotatingKey{}});
struct BroadcastTransientUpdate {
  static constexpr auto kind = bus::ActorCommand::Ipc;
  TransientUpdate update;
};

}  // namespace vayl_ipc
