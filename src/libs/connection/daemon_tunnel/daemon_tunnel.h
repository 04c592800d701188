#pragma once

#include "connection_config/connection_config.h"
#include "system_dns/dns_settings.h"
#include "tunnel_data_plane/data_plane.h"
#include "tunnel_loop/commander.h"
#include "vayl_edge/tunnel_task.h"

namespace daemon_tunnel {

// The tunnel that the daemon carries itself. This is its front, for the connection's task; the
// connection to the edge and the device live on the tunnel's thread (session.h). Dropped without a
// stop, it takes its network service back at once, and the rest goes a moment later.
class DaemonTunnel final : public tunnel_data_plane::TunnelDataPlane {
 public:
  // If the settings and the registration name different protocols, the registration's is used.
  DaemonTunnel(connection_config::SharedConnectionConfig config,
               const registration::Registration& registration);
  ~DaemonTunnel() override;

  async::Task<StartupResult<tunnel_data_plane::TunnelConnectionInfo>> connect(
      tunnel_data_plane::ConnectParameters parameters) override;
  async::Task<StartupResult<>> run_connectivity_postcheck() override;
  connection_config::ComponentTasks& component_task_map() override { return tasks_; }
  async::Task<> stop() override;

  async::Task<std::optional<vayl_stats::VaylStats>> vayl_stats() override { return loop_.stats(); }
  std::optional<edge::MetalInfo> metal_info() const override { return metal_info_; }
  std::optional<ip::SocketAddress> connected_peer() const override { return connected_peer_; }
  std::optional<ip::Address> current_local_endpoint() const override { return source_->value(); }
  std::optional<std::string> tunnel_name() const override { return tunnel_name_; }
  std::vector<ip::Network> exclude_addrs() const override;

  async::Task<std::optional<ConnectionLogState>> set_connection_log(
      ConnectionLogState state) override {
    return loop_.set_connection_log(state == ConnectionLogState::Enabled);
  }
  async::Task<std::optional<bool>> flush_connection_log() override {
    return loop_.flush_connection_log();
  }
  async::Task<bool> set_frequent_connection_stats(bool enabled) override {
    return loop_.set_frequent_connection_stats(enabled);
  }

 private:
  void warn_of_conflicts(bool proxies_dns) const;

  const connection_config::SharedConnectionConfig config_;
  const settings::VaylTunnelProtocol protocol_;
  // The local address of the connection to the edge, which the tunnel's thread writes.
  const std::shared_ptr<async::WatchSender<std::optional<ip::Address>>> source_;

  // Known once it is connected.
  std::optional<edge::MetalInfo> metal_info_;
  std::optional<ip::SocketAddress> connected_peer_;
  std::optional<std::string> tunnel_name_;
  std::optional<async::WatchReceiver<split_tunnel::IpRange>> include_range_;
  std::unique_ptr<system_dns::TunSettings> tun_settings_;
  tunnel_loop::ConnectionCommander loop_;  // until then, no command is answered

  std::optional<vayl_edge::TunnelTask> session_;
  connection_config::ComponentTasks tasks_;
};

}  // namespace daemon_tunnel
