// The interfaces through which the actor starts and stops connections. The daemon implements them
// with real connections, tests with scripted ones.

#pragma once

#include <memory>
#include <optional>

#include "async/cancellation.h"
#include "async/watch.h"
#include "captive_portal/connectivity.h"
#include "connect_attempt/context.h"
#include "connection_errors/errors.h"
#include "connection_requests/requests.h"
#include "daemon_status/connecting_status_updater.h"
#include "edge_dialer/connection_id_cache.h"
#include "firewall/captive_lock.h"
#include "identifiers/identifiers.h"
#include "network_info/changes.h"
#include "settings/end_time.h"
#include "settings/receivers.h"
#include "split_tunnel/routing_plan.h"
#include "tunnel_protocol/tunnel_protocol.h"

namespace actor_connection {

// Everything that one connection is created and started from.
struct ConnectionOrder {
  settings::SharedConfiguration settings;
  std::shared_ptr<const registration::Registration> registration;
  std::optional<identifiers::VirtualNetworkId> virtual_network;
  async::WatchReceiver<network_info::NetworkInfo> network;
  split_tunnel::FixedIps fixed_ips;
  split_tunnel::ActiveSplitConfig split_config;
  split_tunnel::DynamicSplitTunnelCache split_tunnel_cache;
  edge_dialer::ConnectionIdCache connection_id_cache;
  firewall::FirewallCommander firewall;
  daemon_status::ConnectingStatusUpdater status;
  settings::EndTime captive_portal_fw_until;
  std::optional<firewall::CaptiveLock> captive_lock;
  connect_attempt::ConnectionAttemptContext attempt_context = {};
};

// One connection of any mode. Nothing else is called while `start` runs, and nothing after it
// unless it has succeeded. Dropping it ends it forcefully.
class VaylConnectionType {
 public:
  virtual ~VaylConnectionType() = default;

  // Empty when the start was cancelled. Unless it succeeds, it has stopped what it had begun.
  using Start = std::optional<connection_errors::StartupResult<>>;
  virtual async::Task<Start> start(async::CancellationToken cancelled) = 0;
  virtual async::Task<> stop() = 0;
  // Completes when a component has failed. Safe to lose in a select.
  virtual async::Task<connection_errors::VaylRuntimeError> get_next_task_map_error() = 0;

  virtual async::Task<bool> validate_connectivity() = 0;
  // Whether its routes were made for another local network, and lead astray in this one.
  virtual bool is_outdated_by(const network_info::NetworkInfo& network) const = 0;
  virtual void reapply_dns_and_fallbacks(const network_info::NetworkChanges& changes) = 0;

  // The local addresses of the connections to the edge: the tunnel's and the local proxy's.
  virtual std::optional<ip::Address> tunnel_local_endpoint() const = 0;
  virtual std::optional<ip::Address> proxy_local_endpoint() const = 0;
  virtual std::optional<std::string> tunnel_name() const = 0;
  virtual std::optional<edge::MetalInfo> tunnel_metal_info() const = 0;
  virtual std::optional<std::vector<ip::Network>> tunnel_exclude_addrs() const = 0;
  virtual std::optional<vayl_ipc::DefaultDnsFallbacks> default_fallbacks() const = 0;
  virtual async::Task<connection_requests::VaylConnectionInfo> connection_info() = 0;
  virtual async::Task<std::optional<vayl_ipc::DnsStats>> dns_stats() = 0;

  // The first two give nothing when no answer has come.
  virtual async::Task<std::optional<tunnel_protocol::ConnectionLogState>> set_connection_log(
      tunnel_protocol::ConnectionLogState state) = 0;
  virtual async::Task<std::optional<bool>> flush_connection_log() = 0;
  virtual async::Task<bool> set_frequent_connection_stats(bool enabled) = 0;
};

// The machine on which connections run. Any task may call it.
class ConnectionHost {
 public:
  virtual ~ConnectionHost() = default;

  virtual bool is_ready() const = 0;
  virtual std::unique_ptr<VaylConnectionType> build(ConnectionOrder order) = 0;

  // The addresses of the device API's hosts that registrations under these settings use.
  virtual async::Task<std::vector<ip::Address>> routable_api_ips(
      settings::SharedConfiguration settings) = 0;
  virtual async::Task<captive_portal::CaptivePortalConnectivityResult> check_connectivity(
      network_info::NetworkInfo network) = 0;
  // Whether the ports are free on which a connection with these settings listens.
  virtual bool can_listen(const settings::GlobalConfiguration& settings) = 0;
  virtual async::Task<> ensure_firewall_enabled() = 0;
};

}  // namespace actor_connection
