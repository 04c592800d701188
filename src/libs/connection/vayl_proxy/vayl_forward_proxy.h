#pragma once

#include <optional>

#include "async/tcp.h"
#include "connection_config/component_tasks.h"
#include "connection_config/connection_config.h"
#include "edge/location.h"
#include "forward_proxy/connector.h"
#include "tunnel_loop/commander.h"
#include "vayl_edge/tunnel_task.h"

namespace vayl_proxy {

// Whether the local proxy could listen on that port now.
bool can_listen(std::uint16_t port);

// The component of a connection in the proxy mode: the local proxy on 127.0.0.1, and one connection
// to the edge on which each of its clients gets a stream. It touches neither routes nor firewall.
//
// For the task that owns the connection. It connects once, and is stopped before it goes, also when
// connecting has failed or was dropped.
class VaylForwardProxy {
 public:
  template <class T = void>
  using StartupResult = connection_errors::StartupResult<T>;

  explicit VaylForwardProxy(connection_config::SharedConnectionConfig config);
  ~VaylForwardProxy();

  async::Task<StartupResult<>> connect(
      std::shared_ptr<const registration::Registration> registration, std::uint16_t port);
  // Fetches the trace through the proxy, as a client would.
  async::Task<StartupResult<>> run_connectivity_postcheck();
  async::Task<> stop();

  connection_config::ComponentTasks& tasks() { return tasks_; }
  const tunnel_loop::ConnectionCommander& commander() const { return commander_; }

  // About the connection to the edge, once there has been one.
  const std::optional<ip::SocketAddress>& peer_addr() const { return peer_; }
  const std::optional<edge::MetalInfo>& metal_info() const { return metal_info_; }
  const std::optional<ip::Address>& current_local_endpoint() const { return source_; }
  // Where clients connect.
  const std::optional<ip::SocketAddress>& listener_address() const { return listener_; }

 private:
  async::Task<StartupResult<>> connect_inner(
      std::shared_ptr<const registration::Registration> registration, std::uint16_t port);
  async::Task<StartupResult<>> listen(ip::SocketAddress address, async::TcpSocket socket,
                                      forward_proxy::Connector connector);

  connection_config::SharedConnectionConfig config_;
  tunnel_loop::ConnectionCommander commander_;
  std::optional<ip::SocketAddress> peer_, listener_;
  std::optional<edge::MetalInfo> metal_info_;
  std::optional<ip::Address> source_;
  std::optional<vayl_edge::TunnelTask> session_;
  connection_config::ComponentTasks tasks_;
};

}  // namespace vayl_proxy
