// The status on the bus. The connection actor sends the update and answers the request.

#pragma once

#include "bus/names.h"
#include "daemon_status/daemon_status.h"

namespace daemon_status {

struct StatusChanged {
  static constexpr auto kind = bus::ActorUpdateName::StatusChanged;
  DaemonStatus status;
};

struct GetDaemonStatus {
  static constexpr auto kind = bus::ActorRequest::GetDaemonStatus;
  using Answer = DaemonStatus;
};

}  // namespace daemon_status
