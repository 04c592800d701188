#pragma once

#include <optional>

#include "async/spawn.h"
#include "tunnel_protocol/errors.h"

namespace vayl_edge {

// The task that drives a protocol's transport. Where there is none, or after its end was taken, it
// is like one that never ends. Dropping it aborts the task.
class ConnectionDriverTask {
 public:
  using Handle = async::TaskHandle<tunnel_protocol::Result<>>;

  explicit ConnectionDriverTask(Handle task) : task_(std::move(task)) {}
  ConnectionDriverTask(const ConnectionDriverTask&) = delete;
  ~ConnectionDriverTask();

  async::Task<> finished();  // may be dropped at any time
  // Returns why the task has ended, if it has. An end without a failure also ends the connection.
  std::optional<tunnel_protocol::TunnelConnectionError> tunnel_connection_error();

 private:
  Handle task_;
  std::optional<Handle::Wait::Output> outcome_;  // from when it has ended until that is taken
};

}  // namespace vayl_edge
