/*
 * Runs the tunnel as a session on its own thread and keeps the front's view of it. connect()
 * starts the session, waits for its report and stores what that holds, which the getters and
 * commands then use. From there on a task in tasks_ waits for the session's end and returns it as
 * a runtime error. stop() takes things down in a fixed order: the tunnel settings, the tasks, then
 * the session.
 */
#include "daemon_tunnel/daemon_tunnel.h"

#include "async/blocking.h"
#include "connection_config/postcheck.h"
#include "daemon_tunnel/session.h"
#include "daemon_tunnel/split_validation.h"
#include "error/try.h"
#include "events/log.h"
#include "settings/global_configuration.h"
#include "tunnel_data_plane/preparations.h"

namespace daemon_tunnel {

namespace {

using async::Task;
using connection_errors::StartupResult;
using connection_errors::VaylRuntimeError;
using connection_errors::VaylStartupError;
using tunnel_data_plane::TunnelConnectionInfo;
using tunnel_protocol::TunnelConnectionError;

constexpr auto loop_task_name = "Tunnel in/out loop";

// The error for a session that has ended without a report. It has thrown an exception, which is in
// the log.
TunnelConnectionError session_lost() { return {TunnelConnectionError::TunDriverStopped}; }

// Waits for as long as the session lives. An end without a value still gives a TunnelError, so the
// loss of a session does not go unnoticed.
Task<VaylRuntimeError> wait_for_end(async::OneshotReceiver<TunnelConnectionError> end) {
  auto error = co_await end.receive();
  co_return VaylRuntimeError{VaylRuntimeError::TunnelError, error.value_or(session_lost())};
}

}  // namespace

DaemonTunnel::DaemonTunnel(connection_config::SharedConnectionConfig config,
                           const registration::Registration& registration)
    : config_(std::move(config)),
      protocol_(registration.config.tunnel_key_data.tunnel_type),
      source_(std::make_shared<SourceAddress>(std::nullopt)),
      loop_(async::channel<tunnel_loop::ConnectionMessage>(1).sender) {
  if (auto configured = config_->settings->vayl_tunnel_protocol; configured != protocol_) {
    LOG_WARN(
        "Settings and Registration mismatch on tunnel protocol. Falling back to registration "
        "protocol.")
        .with("settings_proto", configured)
        .with("reg_proto", protocol_);
  }
}

DaemonTunnel::~DaemonTunnel() {
  // Done first, before the members are destroyed. After a stop() the pointer is already null and
  // this does nothing.
  tun_settings_.reset();
  if (!tasks_.empty())
    LOG_WARN("Vayl dropped while task set contains tasks")
        .with("still_running_tasks", loop_task_name);
}

Task<StartupResult<TunnelConnectionInfo>> DaemonTunnel::connect(
    tunnel_data_plane::ConnectParameters parameters) {
  const auto& masque_settings = config_->settings->masque_settings;
  LOG_INFO("Initiate VAYL connection")
      .with("protocol", protocol_)
      .with("self.masque_settings", to_debug(masque_settings));
  parameters.attempt_context.set(&connect_attempt::AttemptFacts::last_attempted_component,
                                 connect_attempt::AttemptedComponent::Tunnel);
  // Has to come before the parameters are moved into the session. A conflict is only logged and
  // does not keep the tunnel from starting.
  warn_of_conflicts(parameters.dns_split.has_value());

  // The session reports twice, once on how the start went and once on why it ended. It gets the
  // senders, and the receivers stay here.
  auto start = async::oneshot<StartupResult<RunningTunnel>>();
  auto end = async::oneshot<TunnelConnectionError>();
  Session session{.config = config_,
                  .parameters = std::move(parameters),
                  .choice = tunnel_data_plane::protocol_choice(protocol_, masque_settings),
                  .source = source_,
                  .daemon = async::Spawner::current(),
                  .started = std::move(start.sender),
                  .ended = std::move(end.sender)};
  // Kept in a member before the wait, so that stop() finds the session even if the start fails.
  session_.emplace(config_->tunnel_thread, "tunnel", run_session(std::move(session)));
  auto started = co_await start.receiver.receive();
  // No report came at all, which is different from a report of a failed start; that one is
  // returned by CO_TRY below.
  if (!started)
    co_return std::unexpected(
        VaylStartupError{VaylStartupError::TunnelInitializationError, session_lost()});

  // On failure this returns before any of the members below is set, so the getters they serve go
  // on giving nothing.
  RunningTunnel running = CO_TRY(*std::move(started));
  metal_info_ = std::move(running.metal_info);
  connected_peer_ = running.peer;
  tunnel_name_ = std::move(running.interface_name);
  include_range_ = std::move(running.include_range);
  tun_settings_ = std::move(running.tun_settings);
  // Replaces the commander made in the constructor, so commands reach the running loop from here
  // on.
  loop_ = std::move(running.loop);
  // Spawned only after a successful start. A failed one is told by the return value alone and
  // leaves no task behind.
  tasks_.spawn(loop_task_name, wait_for_end(std::move(end.receiver)));
  co_return std::move(running.info);
}

void DaemonTunnel::warn_of_conflicts(bool proxies_dns) const {
  auto conflict = validate_split_tunnel_config(config_->network_info.value(),
                                               config_->split_config.config, proxies_dns);
  if (conflict)
    LOG_WARN(
        "Overlapping tunnel IPs with local network. User may lose access to local resources like "
        "printers, file shares, etc. {}",
        *conflict);
}

// WireGuard does not tell where it has landed; the trace does.
Task<StartupResult<>> DaemonTunnel::run_connectivity_postcheck() {
  auto trace = CO_TRY(co_await connection_config::run_connectivity_postcheck(
      tunnel_postcheck_config(*config_), &tasks_));
  // What the session has reported takes precedence, and the trace only fills a gap.
  if (trace && !metal_info_) {
    metal_info_ = edge::MetalInfo::from_trace(*std::move(trace));
    LOG_DEBUG("Backfilling metal info from trace").with("self.metal_info", metal_info_);
  }
  co_return {};
}

// The task that watches the loop goes before the loop, whose end it would take for a failure.
Task<> DaemonTunnel::stop() {
  // Moved into the closure so that the settings are released where blocking is allowed. The member
  // is null afterwards, so the destructor does not release them again.
  co_await async::blocking([settings = std::move(tun_settings_)]() mutable { settings.reset(); });
  co_await tasks_.logging_shutdown("Tunnel");
  // There is no session if connect() was never called.
  if (session_) co_await session_->stop();
  session_.reset();
}

std::vector<ip::Network> DaemonTunnel::exclude_addrs() const {
  // Reads the range anew at each call, so a change made while connected is seen. Before that, only
  // the split configuration counts.
  return exclude_addrs_from(include_range_ ? std::optional(include_range_->value()) : std::nullopt,
                            config_->split_config);
}

}  // namespace daemon_tunnel
