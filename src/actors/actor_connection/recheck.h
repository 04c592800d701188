#pragma once

#include "actor_connection/connection.h"
#include "async/spawn.h"
#include "async/time.h"

namespace actor_connection {

// After a failure, checks whether the network works before the next attempt. The check runs in a
// task of its own, beside the run loop.
//
//   idle --arm--> armed --due, spawn--> running --finished, finish--> idle
//
// For the run loop only.
class ConnectivityRecheck {
 public:
  void arm(async::Duration delay) { deadline_ = async::after(delay); }
  void disarm() { deadline_ = async::never; }
  bool is_pending() const { return deadline_ != async::never || task_; }  // armed or running

  // Never while a check runs.
  async::Sleep due() const { return async::sleep_until(task_ ? async::never : deadline_); }
  // With `firewall`, the check opens it for the detection of portals as long as it runs.
  void spawn(std::shared_ptr<ConnectionHost> host, network_info::NetworkInfo network,
             std::optional<firewall::FirewallCommander> firewall);

  using Result = captive_portal::CaptivePortalConnectivityResult;
  using Outcome = std::expected<Result, async::TaskFailure>;
  auto finished() { return task_.wait(); }
  // Returns whether to reconnect.
  bool finish(const Outcome& outcome);

  // Aborts a running check and keeps the deadline.
  async::Task<> cancel();

 private:
  async::Instant deadline_ = async::never;
  async::TaskHandle<Result> task_;
};

}  // namespace actor_connection
