#pragma once

#include <functional>
#include <memory>
#include <string>

#include "async/channel.h"
#include "async/runtime.h"
#include "bus/bus.h"
#include "firewall/engine.h"
#include "json/value.h"
#include "stats/recorder.h"
#include "users/user_session_event.h"

namespace vayl_svc {

// What the service has made before there are actors, and gives to them.
struct Resources {
  std::shared_ptr<stats::StatisticsRecorder> recorder;
  std::function<std::string()> dump_tasks;
  firewall::FirewallCommander firewall;
  async::Spawner tunnel_thread;
  async::Receiver<users::UserSessionEvent> user_sessions;
  async::Receiver<json::Value> structured_logs;
  async::Sender<std::string> log_filters;  // of the log that changes at run time
};

// Registers every actor of the daemon. The bus does not run yet: an actor that asks another while
// it is made waits in vain.
async::Task<error::Result<>> init_actors(bus::Bus* bus, Resources resources);

}  // namespace vayl_svc
