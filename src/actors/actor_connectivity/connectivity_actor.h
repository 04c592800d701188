#pragma once

#include "bus/bus.h"
#include "network_info/messages.h"
#include "network_info/notifiers.h"

namespace actor_connectivity {

// Holds the daemon's snapshot of the network and the power state, and publishes their changes. It
// takes a fresh snapshot after every notification of the system, and four seconds after the last
// one in case a change came without any. Requests are answered from what it holds.
class ConnectivityActor : public bus::Actor {
 public:
  static constexpr bool can_reinitialize = false;

  // Takes the first snapshot, registers the actor, and returns the snapshot. It clears resolver
  // addresses that an earlier run has left, so the DNS lock file must be restored before.
  static async::Task<error::Result<network_info::NetworkInfo>> start(bus::Bus* bus);

  ConnectivityActor(network_info::NetworkInfo snapshot, network_info::RouteMonitor routes);

 private:
  async::Task<> run() override;
  async::Task<std::optional<network_info::ChangeNotifier>> acquire_change_notifier();
  async::Task<> handle_messages_until(async::Instant end);  // or until the bus shuts down
  void fail(error::Error error);

  async::Task<> on_network_change(platform::Result<> notified);
  async::Task<> on_route_changes(platform::Result<std::vector<routing::Change>> changes);
  async::Task<> on_power_status(machine::PowerStatus status);
  void summarize_route_changes();
  machine::WakeState on_get_power_state(network_info::GetPowerState) const;

  async::Task<> collect();

  network_info::NetworkInfo snapshot_;
  network_info::RouteMonitor routes_;
  std::optional<machine::PowerStatus> last_power_status_;
  std::size_t route_change_count_ = 0;  // since the last summary
  async::Instant next_fallback_ = async::never;
};

}  // namespace actor_connectivity
