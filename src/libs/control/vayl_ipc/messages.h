// The bus messages of the IPC actor, except that of broadcast.h.

#pragma once

#include "bus/names.h"
#include "vayl_ipc/requests.h"

namespace vayl_ipc {

// A client's request that the actor of `bus_kind` answers itself; its answer goes to the client.
template <Request R, bus::ActorRequest bus_kind>
struct Forwarded {
  static constexpr auto kind = bus_kind;
  using Answer = IpcResponse;

  R request;
  bool enforce_guild_lock = true;  // false for root
};

template <Request R>
using ConfigRequest = Forwarded<R, bus::ActorRequest::Config>;

}  // namespace vayl_ipc
