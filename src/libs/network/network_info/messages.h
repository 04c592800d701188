// The network and the power state on the bus. The connectivity actor sends the updates and answers
// the requests.

#pragma once

#include "bus/names.h"
#include "machine/power.h"
#include "network_info/changes.h"

namespace network_info {

struct NetworkInfoChanged {
  static constexpr auto kind = bus::ActorUpdateName::NetworkInfoChanged;
  NetworkChanges changes;

  const NetworkInfo& info() const { return changes.to; }
};

// If another component sends this update, the daemon uses it like a real change.
struct PowerStatusChanged {
  static constexpr auto kind = bus::ActorUpdateName::PowerStatusChanged;
  machine::PowerStatus status;
};

// Returns the last published snapshot. It never takes a new one.
struct GetNetworkInfo {
  static constexpr auto kind = bus::ActorRequest::GetNetworkInfo;
  using Answer = NetworkInfo;
};

struct GetLocalAreaNetwork {
  static constexpr auto kind = bus::ActorRequest::GetLocalAreaNetwork;
  using Answer = LocalAreaNetworkResult;
};

struct GetPowerState {
  static constexpr auto kind = bus::ActorRequest::GetPowerState;
  using Answer = machine::WakeState;
};

}  // namespace network_info
