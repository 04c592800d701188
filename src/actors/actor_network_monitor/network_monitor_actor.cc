/*
 * Connects the bus to the health monitor: settings and status changes update it, and both kinds of
 * statistics are judged by it. Whatever verdict comes back goes through publish to the bus.
 */
#include "actor_network_monitor/network_monitor_actor.h"

#include "bus/send.h"
#include "daemon_status/messages.h"
#include "events/log.h"
#include "settings/global_configuration.h"
#include "settings_manager/messages.h"
#include "vayl_stats/messages.h"

namespace actor_network_monitor {

NetworkMonitorActor::NetworkMonitorActor(const settings::ConfigurationReceiver& configuration)
    : Actor(bus::ActorName::NetworkMonitor) {
  LOG_DEBUG("Initializing network monitor actor");
  monitor_.set_thresholds(configuration.value()->network_health_thresholds);
  // New thresholds apply from the next sample on; the last verdict is not judged again. The
  // handlers hold this, so the actor must not move while they are registered.
  inbox.handle([this](const settings_manager::SettingsChanged& update) {
    monitor_.set_thresholds(update.configuration->network_health_thresholds);
  });
  inbox.handle(
      [this](const daemon_status::StatusChanged& update) { monitor_.on_status(update.status); });
  inbox.handle([this](const vayl_stats::MasqueTunnelStatsUpdated& update) {
    return publish(monitor_.on_masque_stats(update.message.stats));
  });
  inbox.handle([this](vayl_stats::NetworkMonitorCommand command) {
    return publish(monitor_.on_connection_stats(command.stats));
  });
}

// No verdict means no change, and nothing is sent.
async::Task<> NetworkMonitorActor::publish(std::optional<NetworkHealthMonitor::Verdict> verdict) {
  if (verdict) co_await bus::send_update(daemon_status::NetworkHealthChanged{*verdict});
}

}  // namespace actor_network_monitor
