#pragma once

#include "actor_network_monitor/health_monitor.h"
#include "bus/actor.h"
#include "settings/receivers.h"

namespace actor_network_monitor {

// Publishes when the way to the edge has become bad, and when it is good again.
class NetworkMonitorActor : public bus::Actor {
 public:
  explicit NetworkMonitorActor(const settings::ConfigurationReceiver& configuration);

 private:
  async::Task<> publish(std::optional<NetworkHealthMonitor::Verdict> verdict);

  NetworkHealthMonitor monitor_;
};

}  // namespace actor_network_monitor
