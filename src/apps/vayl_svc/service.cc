/*
 * Runs the daemon from start to end as one coroutine: run() builds the service, then start(),
 * main_loop() and stop() follow in that order. start() takes the lock before it touches files,
 * then starts the firewall engine, prepares the database and hands the channels and the firewall
 * to the actors. main_loop() runs the bus and waits for a shutdown request or the end of the bus
 * or the engine. Whatever it returns becomes the daemon's result, while stop() winds down the
 * connections, the logs and the bus. A watchdog stands over all of it, first with a long limit,
 * then with a short one.
 */
#include "vayl_svc/service.h"

#include <unistd.h>

#include <algorithm>

#include "actor_structured_log/structured_log_actor.h"
#include "actor_watchdog/watchdog_actor.h"
#include "async/blocking.h"
#include "captures/cleanup.h"
#include "daemon_status/messages.h"
#include "error/try.h"
#include "events/log.h"
#include "fs/async.h"
#include "fs/limit.h"
#include "panic_logger/crash_event.h"
#include "paths/paths.h"
#include "product/version.h"
#include "qz_ntp_client/clock.h"
#include "stats/formatter.h"
#include "system_dns/lock_file.h"
#include "vayl_db/migrations.h"
#include "vayl_svc/actors.h"

namespace vayl_svc {

using namespace std::chrono_literals;
using async::on;
using async::Task;

namespace {

// A feed comes after an answered tick, then a pause of 10 s, so three minutes without one are
// about 18 missed beats.
constexpr auto heartbeat = 10s;
constexpr auto longest_hang = 3min;
// The system kills a daemon 20 seconds after it has asked it to end.
constexpr auto connection_grace = 10s;
constexpr auto structured_logs_grace = 2s;
// The waits of stop() added up, with 2 s to spare, so that a step which uses its full time is not
// taken for a stall. Without the bus's share this is 14 s, so that share must stay below 6 s for
// the abort to come before the system's kill.
constexpr auto shutdown_grace =
    connection_grace + structured_logs_grace + bus::Bus::shutdown_grace + 2s;

// Each client takes a descriptor, and the system starts a daemon with a few hundred.
std::uint64_t raise_descriptor_limit() {
  constexpr std::uint64_t wanted = 10240;  // the most that a Mac allows
  auto limit = fs::OpenFdLimit::current();
  if (!limit) return 0;
  // Never lowers the soft limit and never passes the hard one: 256 of 4096 becomes 4096, 256 of
  // 1000000 becomes 10240, and 20000 of 20000 stays.
  fs::OpenFdLimit raised{std::max(limit->soft, std::min(wanted, limit->hard)), limit->hard};
  return raised.enforce() ? raised.soft : limit->soft;
}

Task<> delete_diagnostics_partials() {
  std::string directory = paths::vayl_diag_partials_dir();
  auto names = co_await fs::async_::read_dir(directory);
  if (!names) {
    LOG_DEBUG("Failed to list partial diagnostics files").with("error", names.error());
    co_return;
  }
  for (const std::string& name : *names) {
    if (auto removed = co_await fs::async_::remove_file_nofollow(directory + "/" + name)) {
      LOG_INFO("Deleted partial diagnostics file").with("name", name);
    } else {
      LOG_WARN("Failed to delete partial diagnostics file").with("error", removed.error());
    }
  }
}

// The tunnel needs no database. Whoever does meets the failure again.
void migrate_database() {
  if (auto migrated = vayl_db::prepare(paths::vayl_db_path()); !migrated)
    LOG_ERROR("Failed to run vayl.db migrations").with("error", migrated.error());
}

error::Result<> on_bus_ended(std::expected<bus::BusRunResult, async::TaskFailure> result) {
  if (!result) return std::unexpected("Error occurred while polling bus: " + result.error().text);
  switch (result->kind) {
    case bus::BusRunResult::Kind::ActorError:
      return std::unexpected(result->error->context(
          "Actor [" + std::string(to_text(result->actor)) + "] panicked unexpectedly"));
    case bus::BusRunResult::Kind::ShutdownPanic:
      LOG_ERROR("Long running component stopped").with("component", result->component);
      return {};
    case bus::BusRunResult::Kind::Shutdown:
      LOG_INFO("Message bus stopped");
      return {};
  }
  // Each kind returns above. A new kind without a case of its own would be undefined behaviour
  // here.
  std::unreachable();
}

}  // namespace

Task<error::Result<>> VaylService::run(async::Runtime* runtime, LogChannels logs) {
  error::Result<> result;
  {
    // The inner block destroys the service, and with it the tasks and the lock, before the last
    // log line is written. If start() fails, CO_TRY leaves at once, without stop() and without
    // that line.
    VaylService service(*runtime, std::move(logs));
    CO_TRY(co_await service.start(), "failed to start");
    result = co_await service.main_loop();
    co_await service.stop();
  }
  LOG_INFO("Service stopped");
  co_return result;
}

Task<error::Result<>> VaylService::start() {
  // Nothing feeds this before main_loop(), so the whole of start() has to fit into the three
  // minutes.
  watchdog_.emplace(longest_hang, [this] {
    abort_with_dump("Process has been hung for too long, restarting it manually");
  });
  auto descriptors = raise_descriptor_limit();
  LOG_INFO("Starting the service")
      .with("version", product::version)
      .with("pid", ::getpid())
      .with("run_id", panic_logger::DaemonRunId::get())
      .with("fd_limit", descriptors);
  std::ignore = stats::set_global_recorder(recorder_);

  // First: the files and settings of a daemon that already runs must stay as they are.
  CO_TRY(run_alone());

  co_await delete_diagnostics_partials();
  if (auto synchronized = co_await qz_ntp_client::try_force_sync(); !synchronized)
    LOG_DEBUG("Failed to synchronize the NTP clock").with("error", synchronized.error());

  // The firewall's rules of a killed connection stay until the connection actor has decided.
  co_await async::blocking(&system_dns::clear_after_crash);

  auto firewall = firewall::FirewallEngine::create();
  if (!firewall) co_return std::unexpected("Unable to initialize firewall engine");
  firewall_engine_ = async::spawn("Firewall engine", std::move(firewall->task));
  // The actors get the commander through this member, which also keeps the engine's task from
  // ending. main_loop() would take that end for a failure.
  firewall_ = firewall->commander;

  // Before the actors, which may open the database as soon as they run, and off this thread, since
  // it blocks.
  co_await async::blocking(&migrate_database);

  co_return co_await init_actors(
      &bus_,
      {.recorder = recorder_,
       .dump_tasks = [&runtime = runtime_] { return runtime.dump_tasks(); },
       .firewall = *firewall_,
       .user_sessions = std::move(user_sessions_.receiver),
       .structured_logs = std::move(logs_.structured_logs),
       .log_filters = std::move(logs_.filters)},
      Outside::real(tunnel_thread_.spawner()));
}

// Where there can be no lock, the Mac is better protected by two daemons than by none.
error::Result<> VaylService::run_alone() {
  auto lock = fs::try_lock_exclusive(paths::daemon_lock_path());
  if (lock) {
    // Kept in the member, so that the lock is held as long as the service lives and not just until
    // this method returns.
    lock_ = *std::move(lock);
  } else if (lock.error().kind() == error::IoKind::would_block) {
    return std::unexpected("another daemon is running");
  } else {
    LOG_ERROR("Failed to lock out other daemons").with("error", lock.error());
  }
  return {};
}

Task<error::Result<>> VaylService::main_loop() {
  running_bus_ = async::spawn("Message Bus", bus_.run());
  // Local to this thread, so that a hang of this thread stops the feeding too. The handle goes
  // when this method returns, before stop() replaces the watchdog.
  auto feeding = async::spawn_local("watchdog feeder", feed_watchdog());
  auto cleaning =
      async::spawn("capture clean-up", captures::capture_cleanup_task(paths::qlog_path()));
  LOG_INFO("Service started");

  // The first to end decides the result. The engine's end is an error whatever it returned,
  // because nothing here asks it to end.
  co_return co_await async::select(
      on(shutdown_.requested(), [] { return error::Result<>(); }),
      on(running_bus_.wait(), [](auto result) { return on_bus_ended(std::move(result)); }),
      on(firewall_engine_.wait(), [](auto) -> error::Result<> {
        return std::unexpected("Firewall engine task ended unexpectedly");
      }));
}

Task<> VaylService::stop() {
  watchdog_.emplace(shutdown_grace, [this] {
    abort_with_dump("Shutdown stalled past its grace period, aborting");
  });
  // A bus that has ended has no actors left to answer, so the requests below would be pointless.
  if (running_bus_.ended()) co_return;

  // The flush comes second to include what is logged while the connections close. Both need the
  // running bus, so its shutdown comes last. A failure is only logged, since the end must not
  // depend on it.
  auto closed = co_await bus::ask(daemon_status::GracefulConnectionShutdown{}, connection_grace);
  if (!closed) LOG_WARN("Graceful connection shutdown failed").with("error", closed.error());
  auto flushed =
      co_await bus::ask(actor_structured_log::FlushStructuredLogs{}, structured_logs_grace);
  if (!flushed)
    LOG_WARN("Failed to upload the last structured logs").with("error", flushed.error());
  bus_.handle().shutdown();
  co_await running_bus_.wait();
}

// Feeds the watchdog while this thread, the bus and the runtime's threads do their work.
Task<> VaylService::feed_watchdog() {
  for (;;) {
    // Without a time limit, a stuck bus leaves this waiting and the watchdog goes hungry. An error
    // skips one feed and the next try comes after the heartbeat.
    if (co_await bus::ask(actor_watchdog::WatchdogTick{}, bus::no_timeout)) watchdog_->feed();
    co_await async::sleep(heartbeat);
  }
}

void VaylService::abort_with_dump(std::string_view reason) const {
  supervision::abort_with_dump(reason, [this] {
    return runtime_.dump_tasks() + "\n" +
           stats::format(stats::StatisticsFormatter::Text, recorder_->export_statistics());
  });
}

}  // namespace vayl_svc
