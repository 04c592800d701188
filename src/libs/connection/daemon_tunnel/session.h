// The part of the daemon's tunnel that runs on the tunnel's thread. It owns all that it uses.
//
//   1. The firewall closes what will go through the tunnel, and lets the edge's endpoints through.
//   2. Attempts are made until one connects.
//   3. The device is made, allowed in the firewall together with what passes beside it, started and
//      given its routes.
//   4. The packet loop runs until it fails.
//
// Wherever it ends or is dropped, the connection and the device with its routes go; the firewall
// keeps what it was given, but for the holes of attempts that came to nothing.

#pragma once

#include "connection_config/connection_config.h"
#include "edge/connection_choices.h"
#include "system_dns/dns_settings.h"
#include "tunnel_data_plane/data_plane.h"
#include "tunnel_loop/commander.h"

namespace daemon_tunnel {

using SourceAddress = async::WatchSender<std::optional<ip::Address>>;

// The result that the front receives after the third step.
struct RunningTunnel {
  tunnel_data_plane::TunnelConnectionInfo info;
  ip::SocketAddress peer;
  std::optional<edge::MetalInfo> metal_info;
  std::string interface_name;
  async::WatchReceiver<split_tunnel::IpRange> include_range;
  std::unique_ptr<system_dns::TunSettings> tun_settings;
  tunnel_loop::ConnectionCommander loop;
};

struct Session {
  connection_config::SharedConnectionConfig config;
  tunnel_data_plane::ConnectParameters parameters;
  edge::EdgeProtocolChoice choice;
  std::shared_ptr<SourceAddress> source;
  async::Spawner daemon;  // for work that would hold packets up

  async::OneshotSender<connection_errors::StartupResult<RunningTunnel>> started;
  async::OneshotSender<tunnel_protocol::TunnelConnectionError> ended;  // if it has started
};

async::Task<> run_session(Session session);

}  // namespace daemon_tunnel
