#pragma once

#include <string>

#include "async/cancellation.h"
#include "async/runtime.h"

namespace vayl_edge {

// A task on a tunnel's thread, for an owner on another. A plain handle would destroy the task's
// frames wherever it is dropped, beside the protocol's tasks, which take no locks. This has the
// task dropped on its own thread, a moment later: so it must own all that it uses.
class TunnelTask {
 public:
  TunnelTask(const async::Spawner& tunnel_thread, std::string name, async::Task<> task);
  TunnelTask(const TunnelTask&) = delete;
  ~TunnelTask();

  // Completes when all that the task had is gone. Once.
  async::Task<> stop();

 private:
  async::CancellationToken stopping_;
  async::TaskHandle<> handle_;
};

}  // namespace vayl_edge
