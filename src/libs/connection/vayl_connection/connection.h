#pragma once

#include <memory>
#include <optional>
#include <set>
#include <variant>

#include "async/broadcast.h"
#include "async/cancellation.h"
#include "connect_attempt/context.h"
#include "connection_config/connection_config.h"
#include "connection_errors/errors.h"
#include "dns_log/entry.h"
#include "edge/location.h"
#include "firewall/captive_lock.h"
#include "network_info/changes.h"
#include "settings/end_time.h"
#include "tunnel_protocol/tunnel_protocol.h"
#include "vayl_ipc/answers.h"
#include "vayl_stats/vayl_stats.h"

namespace vayl_connection {

struct Components;

struct ConnectionStartParameters {
  std::shared_ptr<const registration::Registration> registration;
  // Until when failed attempts are repeated, with portal detection. Empty for a single attempt.
  settings::EndTime captive_portal_fw_until;
  async::BroadcastSender<dns_log::DnsLogEntry> dns_log_sender;
  // Passed to the first component that must reach the service.
  std::optional<firewall::CaptiveLock> captive_lock = {};
  connect_attempt::ConnectionAttemptContext attempt_context = {};
};

struct Started {};
struct Cancelled {};
using VaylConnectionStart = std::variant<Started, connection_errors::VaylStartupError, Cancelled>;

// One connection, made of the components that its mode has. They start from left to right:
//
//                           tunnel   DNS proxy   identity   local proxy
//   doh, dot                         x
//   vayl, vayl+doh, +dot    x        x
//   tunnel_only             x
//   posture_only                                 x
//   proxy                                                   x
//
//   VaylConnection connection(inputs, *registration);
//   if (!holds_alternative<Started>(co_await connection.start(parameters, token))) co_return;
//   VaylRuntimeError broken = co_await connection.get_next_task_map_error();
//   co_await connection.stop();
//
// A connection is started once. One task calls it, and keeps it alive while any of its tasks runs.
// The rules that it has given the firewall stay when it stops: they are the owner's to change.
class VaylConnection {
 public:
  template <class T = void>
  using StartupResult = connection_errors::StartupResult<T>;
  using ConnectionLogState = tunnel_protocol::ConnectionLogState;

  // Starts nothing and cannot fail.
  VaylConnection(connection_config::ConnectionInputs inputs,
                 const registration::Registration& registration);
  VaylConnection(connection_config::SharedConnectionConfig config, Components components);
  ~VaylConnection();

  // ---- Its life ----

  // Unless the result is Started, the connection has been stopped again when this completes.
  async::Task<VaylConnectionStart> start(ConnectionStartParameters parameters,
                                         async::CancellationToken token);
  // Completes when a task of a component ends, and the connection with it. Safe to drop.
  async::Task<connection_errors::VaylRuntimeError> get_next_task_map_error();
  // Repeats the checks at the end of the start, without reporting stages. Can be dropped.
  async::Task<StartupResult<>> validate_connectivity();
  // Gives the system its resolvers back while the tunnel is still there, then stops all components.
  async::Task<> stop();

  // Whether the tunnel's routes were made for another local network, and lead astray in this one.
  bool is_outdated_by(const network_info::NetworkInfo& network) const;
  // Called after each change of the network. Never waits.
  void reapply_dns_and_fallbacks(const network_info::NetworkChanges& changes);

  // ---- Questions. Nothing where the mode has no answer, or has none yet. ----

  const connection_config::ConnectionConfig& config() const { return *config_; }
  bool has_tunnel() const;
  bool has_dns() const;

  // From the tunnel, or from the local proxy's connection.
  std::optional<edge::MetalInfo> metal_info() const;
  std::optional<ip::SocketAddress> peer_addr() const;
  async::Task<std::optional<vayl_stats::VaylStats>> vayl_stats();

  std::optional<edge::MetalInfo> tunnel_metal_info() const;
  std::optional<std::string> tunnel_name() const;
  std::optional<std::vector<ip::Network>> tunnel_exclude_addrs() const;
  std::optional<ip::Address> tunnel_local_endpoint() const;
  std::optional<ip::Address> proxy_local_endpoint() const;  // of its connection to the edge

  // The statistics since the last call, but of at most ten seconds. All zero without a DNS proxy.
  async::Task<vayl_ipc::DnsStats> dns_stats();
  // Also nothing when the automatic fallback is off.
  std::optional<std::set<ip::SocketAddress>> default_fallbacks() const;

  // ---- Commands to the connection to the edge. Nothing, or false, when none has answered. ----

  async::Task<std::optional<ConnectionLogState>> set_connection_log(ConnectionLogState state);
  async::Task<std::optional<bool>> flush_connection_log();
  async::Task<bool> set_frequent_connection_stats(bool enabled);

 private:
  async::Task<StartupResult<>> start_inner(ConnectionStartParameters parameters);
  async::Task<StartupResult<>> start_components(ConnectionStartParameters parameters);
  async::Task<StartupResult<>> validate_connection_component_startup(std::string component);
  async::Task<StartupResult<>> validate(bool report_stages);
  async::Task<StartupResult<>> run_checks(bool report_stages);
  void follow_network_resolvers(const network_info::NetworkChanges& changes);

  const connection_config::SharedConnectionConfig config_;
  std::unique_ptr<Components> parts_;  // never null; empty once stopped
};

// Fails when there is no network, or one on which the settings want no connection.
connection_errors::StartupResult<> check_network(const network_info::NetworkInfo& network,
                                                 const settings::GlobalConfiguration& settings);

}  // namespace vayl_connection
