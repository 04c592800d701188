// How the app reaches the daemon.

#pragma once

#include <expected>
#include <functional>
#include <string>

#include "async/channel.h"
#include "daemon_status/daemon_status.h"
#include "ipc_manager/calls.h"
#include "vayl_ipc/payloads.h"
#include "vayl_ipc/transient_update.h"

namespace ipc_manager {

// One connection, which ends when nobody has it any more and its calls have been answered.
struct Session {
  DaemonCalls calls;
  std::function<async::Task<>(vayl_ipc::SuppressBroadcastMode)> suppress_broadcast;
  async::Receiver<daemon_status::DaemonStatus> statuses;
  async::Receiver<vayl_ipc::TransientUpdate> updates;  // the last is update::IpcError, or the end
};

class DaemonLink {
 public:
  virtual ~DaemonLink() = default;
  virtual async::Task<std::expected<Session, std::string>> connect() = 0;
  virtual async::Task<bool> is_daemon_running() = 0;
};

}  // namespace ipc_manager
