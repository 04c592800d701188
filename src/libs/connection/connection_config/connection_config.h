// Everything that the components of one connection share: its configuration (here), the operating
// system (connection_platform.h), their tasks (component_tasks.h), the choice of resolvers
// (resolver_split.h), and the check at the end of their start (postcheck.h).

#pragma once

#include <memory>
#include <optional>

#include "async/runtime.h"
#include "async/watch.h"
#include "daemon_status/connecting_status_updater.h"
#include "edge_dialer/connection_settings.h"
#include "firewall/transaction.h"
#include "network_info/network_info.h"
#include "registration/registration.h"
#include "settings/operation_mode.h"
#include "settings/receivers.h"
#include "split_tunnel/active_config.h"
#include "split_tunnel/cache.h"
#include "split_tunnel/routing_plan.h"

namespace connection_config {

class ConnectionPlatform;

// The values with which the connection actor creates a connection.
struct ConnectionInputs {
  settings::SharedConfiguration settings;
  // Must follow the network also while the connection starts.
  async::WatchReceiver<network_info::NetworkInfo> network_info;
  firewall::FirewallCommander firewall;
  daemon_status::ConnectingStatusUpdater status;
  std::shared_ptr<const ConnectionPlatform> platform;
  // Starts tasks on the tunnel's thread, which outlives the connection.
  async::Spawner tunnel_thread;

  std::optional<identifiers::VirtualNetworkId> virtual_network = {};
  split_tunnel::FixedIps fixed_ips = {};
  split_tunnel::ActiveSplitConfig split_config = {};
  split_tunnel::DynamicSplitTunnelCache split_cache = {};
  edge_dialer::ConnectionIdCache connection_id_cache = {};
};

// Never changes once it is made; any task may read it.
struct ConnectionConfig : ConnectionInputs {
  ConnectionConfig(ConnectionInputs inputs, const registration::Registration& registration);

  settings::OperationMode operation_mode;
  registration::VaylEndpoint interface;  // the device's addresses in the tunnel
  std::optional<registration::VaylConnectorConfig> connector;
  edge_dialer::TunnelConnectionSettings tunnel_settings;
  // Whether the extension carries the packets, or installs the resolvers in a mode without a
  // tunnel.
  bool use_network_extension;
};

using SharedConnectionConfig = std::shared_ptr<const ConnectionConfig>;

}  // namespace connection_config
