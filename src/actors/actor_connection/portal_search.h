#pragma once

#include "actor_connection/connection.h"
#include "actor_connection/policy.h"
#include "async/spawn.h"
#include "async/watch.h"

namespace actor_connection {

// Looks for a captive portal while the firewall is closed and the registration is still loading,
// and opens the firewall for the login. With a registration, the attempts to connect do that.
// Without this, a device whose config is lost could never fetch it again on such a network.
//
// For the run loop only.
class PortalSearch {
 public:
  PortalSearch(std::shared_ptr<ConnectionHost> host, firewall::FirewallCommander firewall)
      : host_(std::move(host)), firewall_(std::move(firewall)) {}

  // Begins, goes on or ends, as the situation wants it. To be called after each event.
  void follow(const Situation& situation);
  // Stops the search and closes the firewall again.
  void end() { task_ = {}; }

 private:
  std::shared_ptr<ConnectionHost> host_;
  firewall::FirewallCommander firewall_;
  async::WatchSender<Situation> situation_{Situation()};
  async::TaskHandle<> task_;
};

}  // namespace actor_connection
