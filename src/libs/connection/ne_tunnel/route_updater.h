#pragma once

#include "ne_tunnel/settings_updater.h"
#include "split_tunnel/live_routes.h"
#include "split_tunnel/routing_plan.h"

namespace ne_tunnel {

// Updates the routes that the extension enforces with the addresses that the DNS proxy learns. Used
// by one task at a time.
class NeRouteUpdater {
 public:
  NeRouteUpdater(split_tunnel::ConnectionRouting connection, split_tunnel::TunnelRouting routing,
                 ip::Address peer, PacketTunnelSettingsUpdater settings,
                 async::WatchSender<split_tunnel::IpRange> include_range);

  std::unique_ptr<split_tunnel::RouteManager> route_manager() const;

  // The routes with which the tunnel begins.
  async::Task<Updated> apply_connected_routes() { return push(live_->pending_update().routing); }
  // Sends one update at a time, each with all addresses that have arrived since the last. Ends when
  // an update fails.
  static async::Task<connection_errors::VaylRuntimeError> follow_resolved_hosts(
      NeRouteUpdater updater);

 private:
  async::Task<Updated> push(split_tunnel::TunnelRouting routing);

  split_tunnel::ConnectionRouting connection_;
  ip::Address peer_;
  PacketTunnelSettingsUpdater settings_;
  async::WatchSender<split_tunnel::IpRange> include_range_;
  async::WatchSender<split_tunnel::RouteUpdateStatus> status_{split_tunnel::RouteUpdateStatus{}};
  std::shared_ptr<split_tunnel::LiveSplitRoutes> live_;
};

}  // namespace ne_tunnel
