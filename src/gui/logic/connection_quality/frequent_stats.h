#pragma once

#include "connection_quality/polling.h"
#include "ipc_manager/calls.h"

namespace connection_quality {

// Has the daemon measure the tunnel often, while somebody looks. Lives as long as the app, so that
// the daemon is also told when nobody does any more.
class FrequentStats {
 public:
  // The calls outlive it.
  explicit FrequentStats(const ipc_manager::DaemonCalls& calls);

  void start() { asking_.start(); }
  void stop();
  // The daemon refuses them without a tunnel, and a new tunnel knows nothing of them: asks again
  // when there is one that they are not in force for. Its age is the time since its handshake;
  // there is none without a tunnel.
  async::Task<> follow_tunnel(std::optional<std::int64_t> seconds_old);

 private:
  async::Task<> ask();
  async::Task<> end();

  const ipc_manager::DaemonCalls& calls_;
  bool are_in_force_ = false;
  std::optional<std::int64_t> tunnel_age_;
  Polling asking_;
  async::TaskHandle<> ending_;
};

}  // namespace connection_quality
