#pragma once

#include "connection_quality/dex_tests.h"
#include "connection_quality/polling.h"
#include "ipc_manager/calls.h"
#include "state/state.h"

namespace connection_quality {

// Follows the results of the administrator's tests every 15 seconds while it is started.
class DexKeeper {
 public:
  // The calls outlive it.
  explicit DexKeeper(const ipc_manager::DaemonCalls& calls);

  // In the daemon's order. Stays as it is while the daemon does not answer.
  const state::State<std::vector<DexTest>>& state() const { return state_; }
  void start() { polling_.start(); }
  void pause() { polling_.pause(); }

 private:
  async::Task<> refresh();

  const ipc_manager::DaemonCalls& calls_;
  state::State<std::vector<DexTest>> state_;
  Polling polling_;
};

}  // namespace connection_quality
