#pragma once

#include <functional>

#include "actor_dynamic_timeouts/latency_watch.h"
#include "async/task_set.h"
#include "bus/actor.h"
#include "daemon_status/messages.h"
#include "network_info/messages.h"
#include "settings/receivers.h"
#include "settings_manager/messages.h"

namespace actor_dynamic_timeouts {

// Alone decides on the process's timeouts: takes the policy's overrides, and has the high values
// used where the settings say so, behind a captive portal, on a bad network, and while the way to
// the service is slow. What the network has caused lasts until the Mac is on another one; what
// failed starts have caused also ends with the next connection.
class DynamicTimeoutsActor : public bus::Actor {
 public:
  using Probe = std::function<async::Task<LatencyWatch::Outcome>(ip::SocketAddress)>;

  explicit DynamicTimeoutsActor(const settings::ConfigurationReceiver& configuration,
                                Probe probe = connectivity_check::outside_tunnel_latency);

 private:
  async::Task<> run() override;
  void follow(const settings::GlobalConfiguration& configuration);
  void apply() const;
  bool are_starts_too_slow() const;

  void on_network_health_changed(const daemon_status::NetworkHealthChanged& update);
  void on_status_changed(const daemon_status::StatusChanged& update);
  void on_network_info_changed(const network_info::NetworkInfoChanged& update);
  void on_captive_portal_detected(daemon_status::CaptivePortalDetected command);
  void start_probes();

  const Probe probe_;
  bool high_timeouts_enabled_ = false;  // by the settings
  std::vector<ip::Address> probe_targets_;

  bool captive_portal_detected_ = false;
  bool network_degraded_ = false;
  int failed_checks_ = 0;  // starts in a row that have failed there
  LatencyWatch latency_;
  async::TaskSet<LatencyWatch::Outcome> probes_;
};

}  // namespace actor_dynamic_timeouts
