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
  // Asks again when there is a tunnel that does not measure often: the daemon refuses that without
  // a tunnel, and forgets it with each new one. `seconds_old` is the time since the tunnel's
  // handshake, and nothing without a tunnel.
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
