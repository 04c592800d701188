#pragma once

#include "actor_connection/attempt_log.h"
#include "actor_connection/base_firewall.h"
#include "actor_connection/portal_limit.h"
#include "actor_connection/portal_search.h"
#include "actor_connection/qlog_switch.h"
#include "actor_connection/recheck.h"
#include "actor_connection/stand_in.h"
#include "actor_connection/uplink_memory.h"
#include "actor_connection/virtual_network.h"
#include "async/task_set.h"
#include "bus/reply.h"
#include "daemon_status/messages.h"
#include "network_info/messages.h"
#include "settings_manager/messages.h"
#include "snapshots/messages.h"

namespace actor_connection {

using async::Task;

struct ConnectionActorArgs {
  Situation situation;
  std::optional<registration::VirtualNetworkAnnouncement> vnet_announcement;
  firewall::FirewallCommander firewall;
  std::shared_ptr<ConnectionHost> host;
};

// Decides when the device is connected. It handles one event at a time, to its end, and between two
// events it rests in one of these states:
//
//   State         what moves it                                   where to
//   Down          the settings, a registration, another network   a new start
//   DnsDelay      the network's resolvers are back, or 5 s pass   a new start
//   Connecting    the start succeeds                              Connected
//                 it fails                                        Retry
//                 a change of network or policy makes it useless  a new start
//   Connected     it breaks, or no longer fits network or policy  a new start
//                 the edge refuses the default virtual network    Retry
//   Retry         the network works, or the pause ends            a new start
//   ShuttingDown  nothing: no message is taken any more
//
// A new start leads to Connecting, with three exceptions: to DnsDelay while the system still asks
// the daemon's resolvers, to Down where the device may not connect (as in a trusted network), and
// to Retry if the firewall refuses the base rules. Switching off leads to Down from every state.
//
// One start can make many attempts: it repeats those that time out or meet a captive portal, and
// the state stays Connecting meanwhile (captive_retry/captive_retry.h). README.md says when the
// next attempt comes.
//
// Whatever ends a connection goes the same way: stop it, put the base firewall in place of its
// rules, publish why. The controller takes no new connection before the second step has succeeded.
//
// The sources are by subject: run_loop.cc waits, flows.cc connects and disconnects, reactions.cc
// follows the updates, requests.cc answers.
class ConnectionRunLoop {
 public:
  enum class State : std::uint8_t {
    Down,
    DnsDelay,
    Connecting,
    Connected,
    Retry,
    ShuttingDown,
  };

  explicit ConnectionRunLoop(ConnectionActorArgs arguments);

  // Both queues hold calls of the handlers below that have not begun. Ends when `shutdown` is
  // closed.
  Task<> run(async::Receiver<Task<>> shutdown, async::Receiver<Task<>> messages);
  // Derived from the members that hold it, so it cannot disagree with them. Each change is logged.
  State state() const;

  // ---- Updates and commands ----
  Task<> on_settings_changed(settings_manager::SettingsChanged update);
  Task<> on_admin_override_changed(settings_manager::AdminOverrideChanged update);
  Task<> on_registration_changed(registration::RegistrationChanged update);
  Task<> on_vnet_changed(registration::VnetChanged update);
  Task<> on_network_info_changed(network_info::NetworkInfoChanged update);
  Task<> on_power_status_changed(network_info::PowerStatusChanged update);
  Task<> on_network_health_changed(daemon_status::NetworkHealthChanged update);
  Task<> on_disconnect(daemon_status::Disconnect command);
  Task<> on_reconnect(daemon_status::Reconnect);
  Task<> on_restart(daemon_status::Restart);
  Task<> on_connect(daemon_status::Connect);

  // ---- Requests ----
  Task<> answer(daemon_status::GracefulConnectionShutdown);
  Task<daemon_status::DaemonStatus> answer(daemon_status::GetDaemonStatus);
  Task<> answer(connection_requests::ConnectionActorHealth);
  Task<connection_requests::GetVaylConnectionInfo::Answer> answer(
      connection_requests::GetVaylConnectionInfo);
  Task<connection_requests::GetVaylStats::Answer> answer(connection_requests::GetVaylStats);
  Task<connection_requests::GetVaylMetalInfo::Answer> answer(connection_requests::GetVaylMetalInfo);
  Task<connection_requests::GetTunnelRoutes::Answer> answer(connection_requests::GetTunnelRoutes);
  Task<connection_requests::GetVaylDnsStats::Answer> answer(connection_requests::GetVaylDnsStats);
  Task<connection_requests::GetDefaultDnsFallbacks::Answer> answer(
      connection_requests::GetDefaultDnsFallbacks);
  Task<vayl_ipc::IpcStatus> answer(connection_requests::Reconnect);
  Task<vayl_ipc::IpcStatus> answer(connection_requests::ReconnectFreshMetal);
  Task<vayl_ipc::IpcStatus> answer(connection_requests::EnableFrequentConnectionStats);
  Task<vayl_ipc::IpcStatus> answer(connection_requests::DisableFrequentConnectionStats);
  // Answers from a task beside the loop, which an extension that hangs would hold up for half a
  // minute.
  Task<> on_flush(bus::Reply<connection_requests::FlushConnectionLog> reply);

 private:
  using ConnectionRules = BaseFirewall::ConnectionRules;
  using DaemonStatus = daemon_status::DaemonStatus;

  // The status to publish when a connection has ended: this one, or one that is derived from the
  // actor's state, perhaps with a reason.
  struct Derived {};
  using StatusAfterDisconnect = std::variant<Derived, DisconnectReason, DaemonStatus>;

  enum class ConnectOutcome : std::uint8_t {
    Begun,
    Skipped,  // already connected, not wanted, or delayed
    Failed,   // why has been published
  };

  // The changes after which the actor checks whether the connection still fits the policy.
  struct SettingsReplaced {
    settings::SharedConfiguration previous;
  };
  struct RegistrationReplaced {};
  using PolicyChange = std::variant<SettingsReplaced, RegistrationReplaced>;

  enum class WhyDown : std::uint8_t { PolicyChanged, SwitchedOff, AsBefore };

  enum class CacheInvalidationReason : std::uint8_t {
    SettingsChanged,
    RegistrationChanged,
    NetworkChanged,
    FreshMetalReconnect,
    ConfigurationSwitched,
    TunnelEndpointsChanged,
  };
  friend std::string_view to_text(CacheInvalidationReason reason);

  static constexpr std::chrono::seconds dns_restore_delay{5};
  static constexpr std::chrono::seconds recheck_delay{5};
  static constexpr std::chrono::minutes recheck_delay_without_network{5};

  // ---- The other events ----
  Task<DriveResult> drive_connection();
  Task<> startup_reconcile();
  Task<> on_connection_status(std::optional<daemon_status::ConnectionStatus> status);
  Task<> on_drive_result(DriveResult result);
  Task<> on_recheck_due();
  Task<> on_recheck_finished(ConnectivityRecheck::Outcome outcome);
  Task<> on_attempt_due();
  Task<> on_dns_restore_delay_elapsed();
  Task<> run_firewall_watcher_checks();
  Task<> try_extension();
  Task<> on_extension_tried(std::expected<bool, async::TaskFailure> has_started);
  Task<> reconcile_packet_tunnel();

  void log_state_change(std::string_view event);

  // ---- Flows ----
  Task<> connect_if_always_on();
  Task<ConnectOutcome> connect_with_dns_restore_delay();
  bool may_connect() const;
  bool dns_ready_for_connect_or_set_delay_timer();
  Task<ConnectOutcome> connect_now_and_update_status();
  Task<bool> install_connection();
  Task<ConnectOutcome> fail_connect(std::string logged_error);
  Task<ConnectOutcome> reconnect(DisconnectReason reason);
  Task<> disconnect(StatusAfterDisconnect after);
  Task<> stop_connection();
  StatusAfterDisconnect status_while_waiting() const;
  void follow_portal();
  void forget_portal();
  Task<> handle_connection_startup_failure(daemon_status::ConnectionStartupFailure failure);
  Task<> handle_connection_runtime_failure(daemon_status::ConnectionRuntimeFailure failure);
  Task<> begin_shutdown();

  Task<firewall::Result<>> align_firewall(ConnectionRules rules);
  Task<firewall::Result<>> align_firewall_after_stop();
  Task<std::vector<ip::Address>> calculate_api_ip_exclusion();

  DaemonStatus derived_daemon_status(const std::optional<DisconnectReason>& reason = {}) const;
  Task<> publish_status(DaemonStatus status);

  // ---- Steps of the reactions ----
  Task<> reapply_firewall_and_reconnect(PolicyChange change);
  Task<> stay_down(WhyDown why);
  void review_session_affinity(const settings::GlobalConfiguration& previous);
  Task<> respond_to(network_info::NetworkChanges changes);
  Task<> respond_while_connecting(network_info::NetworkChanges changes);
  Task<> catch_up_with_network();
  Task<> reconnect_if_lost_in_sleep();
  Task<vayl_ipc::IpcStatus> switch_frequent_stats(bool on);
  void invalidate_dynamic_split_tunnel_cache(CacheInvalidationReason reason);
  void discard_session_affinity(CacheInvalidationReason reason);
  void capture_path_evidence(snapshots::PathEvidenceTrigger trigger);

  std::shared_ptr<ConnectionHost> host_;
  DaemonStandIn stand_in_;
  Situation situation_;  // its settings are those that `stand_in_` has put in force
  async::WatchSender<network_info::NetworkInfo> network_info_channel_;  // for the connection
  daemon_status::NetworkHealthState network_health_;
  DaemonStatus current_status_ = daemon_status::Disconnected{daemon_status::Manual{}};
  bool shutting_down_ = false;
  State logged_state_ = State::Down;
  bool packet_tunnel_retired_ = false;
  async::Instant dns_restore_deadline_ = async::never;
  std::optional<async::Instant> last_path_evidence_;
  AttemptLog attempt_log_;
  // The last start failed because another program listens on one of the connection's ports.
  bool awaits_port_ = false;
  // The facts of the start that runs, or of the last one if it has failed.
  connect_attempt::ConnectionAttemptContext attempt_context_;
  network_info::NetworkInfo network_at_start_;

  // State that is kept from one connection to the next.
  split_tunnel::DynamicSplitTunnelCache split_tunnel_cache_;
  UplinkMemory uplink_memory_;
  VirtualNetworkChoice virtual_network_;
  PortalLimit portal_limit_;

  BaseFirewall firewall_;
  PortalSearch portal_search_;
  ConnectivityRecheck recheck_;
  std::optional<async::Receiver<daemon_status::ConnectionStatus>> status_receiver_;
  VaylConnectionController controller_;
  QlogSwitch qlog_;
  async::TaskSet<> log_flushes_;  // of the running connection
};

std::string_view to_text(ConnectionRunLoop::State state);

}  // namespace actor_connection
