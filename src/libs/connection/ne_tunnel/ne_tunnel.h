#pragma once

#include "connection_config/connection_config.h"
#include "edge_dialer/edge_tunnel_registration.h"
#include "extension_commands/provider_cycle.h"
#include "tunnel_data_plane/data_plane.h"

namespace ne_tunnel {

// The tunnel that the packet-tunnel extension carries, as one connect cycle. The extension has the
// connection to the edge, the device and the packet loop; all around them stays here:
//
//   1. The firewall closes what will go through the tunnel, and lets the edge's endpoints through.
//   2. The network-extension actor is given the start document, until the extension has connected.
//   3. The firewall allows the extension's device.
//   4. The device gets its routes: from the daemon, or, if they are enforced, from the extension.
//
// Questions are answered from what the extension has last reported; switches count as made once
// they are on the bus.
class NeTunnel final : public tunnel_data_plane::TunnelDataPlane {
 public:
  NeTunnel(connection_config::SharedConnectionConfig config,
           const registration::Registration& registration);

  async::Task<StartupResult<tunnel_data_plane::TunnelConnectionInfo>> connect(
      tunnel_data_plane::ConnectParameters parameters) override;
  async::Task<StartupResult<>> run_connectivity_postcheck() override;
  connection_config::ComponentTasks& component_task_map() override { return tasks_; }
  async::Task<> stop() override;

  async::Task<std::optional<vayl_stats::VaylStats>> vayl_stats() override;
  std::optional<edge::MetalInfo> metal_info() const override;
  std::optional<ip::SocketAddress> connected_peer() const override { return connected_peer_; }
  std::optional<ip::Address> current_local_endpoint() const override;
  std::optional<std::string> tunnel_name() const override { return tunnel_name_; }
  std::vector<ip::Network> exclude_addrs() const override;

  async::Task<std::optional<ConnectionLogState>> set_connection_log(
      ConnectionLogState state) override;
  async::Task<std::optional<bool>> flush_connection_log() override;
  async::Task<bool> set_frequent_connection_stats(bool enabled) override;

 private:
  struct Start;

  async::Task<StartupResult<>> connect_through_firewall(Start* start);
  // Keeps what the extension has reported of its connection, and plans the routes for that edge.
  void on_connected(Start* start, const packet_tunnel_types::Connected& connected);
  firewall::FirewallTransactionBuilder device_rules(const Start& start) const;
  async::Task<StartupResult<tunnel_data_plane::TunnelConnectionInfo>> start_serving(Start* start);

  const connection_config::SharedConnectionConfig config_;
  const edge_dialer::EdgeTunnelRegistration registration_;
  const extension_commands::ProviderCycle cycle_;

  // Known once it is connected.
  std::optional<edge::MetalInfo> traced_metal_info_;
  std::optional<ip::SocketAddress> connected_peer_;
  std::optional<std::string> tunnel_name_;
  std::optional<async::WatchReceiver<split_tunnel::IpRange>> include_range_;

  connection_config::ComponentTasks tasks_;
};

}  // namespace ne_tunnel
