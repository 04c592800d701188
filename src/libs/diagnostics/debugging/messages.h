// Requests of clients to the debugging actor, which makes the daemon tell more than usual.

#pragma once

#include <optional>
#include <string>

#include "bus/names.h"
#include "dex_commands/pcap_options.h"
#include "users/users.h"
#include "vayl_ipc/status.h"

namespace debugging {

// Takes the place of the filter before; an empty one silences that log. On an organisation's device
// only root may set one.
struct SetDynamicLogFilter {
  static constexpr auto kind = bus::ActorRequest::Debugging;
  using Answer = vayl_ipc::IpcStatus;
  users::UserId user;
  std::string filter;
};

// One capture of each user runs at a time. Its files are its user's.
struct StartPacketCapture {
  static constexpr auto kind = bus::ActorRequest::Debugging;
  using Answer = std::string;  // the folder of the files
  users::UserId user;
  dex_commands::PcapOptions options;
};

// Ends the user's own capture, and for root those of everybody.
struct StopPacketCapture {
  static constexpr auto kind = bus::ActorRequest::Debugging;
  using Answer = std::optional<std::string>;  // nothing when none was running
  users::UserId user;
};

// Switches on, for ten minutes: connection logs, DNS logs, a packet capture, traceroutes,
// connectivity checks, and the log's filter for whoever may set it.
struct StartExtraLogging {
  static constexpr auto kind = bus::ActorRequest::Debugging;
  using Answer = vayl_ipc::IpcStatus;
  users::UserId user;
};

// Restores the state from before StartExtraLogging.
struct StopExtraLogging {
  static constexpr auto kind = bus::ActorRequest::Debugging;
  using Answer = vayl_ipc::IpcStatus;
  users::UserId user;
};

// Makes the connection anew. Only during extra logging, unless it is forced.
struct ReconnectExtraLogging {
  static constexpr auto kind = bus::ActorRequest::Debugging;
  using Answer = vayl_ipc::IpcStatus;
  bool force = false;
  bool keep_state = false;  // may come back to the same server of the edge
};

}  // namespace debugging
