#pragma once

#include <functional>
#include <memory>
#include <string>

#include "actor_connection/connection.h"
#include "actor_network_extension/network_extension_actor.h"
#include "actor_notification/transport.h"
#include "async/broadcast.h"
#include "async/channel.h"
#include "async/runtime.h"
#include "bus/bus.h"
#include "dns_log/entry.h"
#include "firewall/engine.h"
#include "json/value.h"
#include "network_info/network_info.h"
#include "registration/messages.h"
#include "stats/recorder.h"
#include "users/user_session_event.h"

namespace vayl_svc {

// What the service has made before there are actors, and gives to them.
struct Resources {
  std::shared_ptr<stats::StatisticsRecorder> recorder;
  std::function<std::string()> dump_tasks;
  firewall::FirewallCommander firewall;
  async::Receiver<users::UserSessionEvent> user_sessions;
  async::Receiver<json::Value> structured_logs;
  async::Sender<std::string> log_filters;  // of the log that changes at run time
};

// The actors and parts of actors that reach beyond this process. Tests replace them.
struct Outside {
  using DnsLogSender = async::BroadcastSender<dns_log::DnsLogEntry>;
  using Registrations = async::WatchReceiver<registration::RegistrationState>;

  std::function<async::Task<error::Result<network_info::NetworkInfo>>(bus::Bus*)> start_network;
  std::function<error::Result<>(bus::Bus*, const Registrations&)> start_api;
  std::function<std::shared_ptr<actor_connection::ConnectionHost>(DnsLogSender)> connections;
  std::shared_ptr<const actor_notification::NotificationConnector> notifications;
  std::shared_ptr<actor_network_extension::Surroundings> extension;

  static Outside real(async::Spawner tunnel_thread);
};

// Registers every actor of the daemon. The bus does not run yet: an actor that asks another while
// it is made waits in vain.
async::Task<error::Result<>> init_actors(bus::Bus* bus, Resources resources, Outside outside);

}  // namespace vayl_svc
