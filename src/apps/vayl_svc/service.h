#pragma once

#include <memory>
#include <optional>

#include "async/channel.h"
#include "async/runtime.h"
#include "bus/bus.h"
#include "firewall/engine.h"
#include "fs/lock.h"
#include "json/value.h"
#include "stats/recorder.h"
#include "supervision/shutdown.h"
#include "supervision/watchdog.h"
#include "users/user_session_event.h"

namespace vayl_svc {

// Between the daemon's log, which is set up first, and its actors.
struct LogChannels {
  async::Receiver<json::Value> structured_logs;  // records for the organisation
  async::Sender<std::string> filters;            // for the log that changes at run time
};

// The daemon from its start to its end, on the main thread. The system starts it again whenever it
// ends, so the answer to whatever cannot be mended is to end: in order where that is possible, and
// by a watchdog's abort where it is not.
class VaylService {
 public:
  // Fails when it cannot start, or when something ends that it cannot do without.
  static async::Task<error::Result<>> run(async::Runtime* runtime, LogChannels logs);

 private:
  VaylService(async::Runtime& runtime, LogChannels logs)
      : runtime_(runtime), logs_(std::move(logs)) {}

  async::Task<error::Result<>> start();
  error::Result<> run_alone();
  async::Task<error::Result<>> main_loop();
  async::Task<> stop();
  async::Task<> feed_watchdog();
  [[noreturn]] void abort_with_dump(std::string_view reason) const;

  async::Runtime& runtime_;
  std::optional<fs::ExclusiveFileLock> lock_;  // against a second daemon
  LogChannels logs_;                           // until start() gives them to their actors
  supervision::ShutdownHandle shutdown_;
  const std::shared_ptr<stats::StatisticsRecorder> recorder_ =
      std::make_shared<stats::StatisticsRecorder>();
  // Against a hang while it runs, and then while it stops: the tasks below go before it does.
  std::optional<supervision::Watchdog> watchdog_;
  async::UnboundedChannel<users::UserSessionEvent> user_sessions_ =
      async::unbounded_channel<users::UserSessionEvent>();
  std::optional<firewall::FirewallCommander> firewall_;  // keeps the engine running
  async::TaskHandle<> firewall_engine_;
  async::Runtime tunnel_thread_{{.threads = 1}};  // packets wait for nothing else
  bus::Bus bus_;
  async::TaskHandle<bus::BusRunResult> running_bus_;
};

}  // namespace vayl_svc
