// Sockets that are connected to one address of the edge.

#pragma once

#include "async/tcp.h"
#include "async/udp.h"
#include "edge_dialer/socket_configurator.h"
#include "settings/tunnel.h"
#include "tunnel_protocol/errors.h"

namespace edge_dialer {

struct SocketPlan {
  ip::SocketAddress destination;
  std::optional<ip::SocketAddress> preferred_source;       // any other will do if this can't be had
  std::shared_ptr<const SocketConfigurator> configurator;  // may be null
};

template <class Socket>
struct Connected {
  Socket socket;
  ip::SocketAddress local;  // for TCP as it was bound, so perhaps only a port
};

tunnel_protocol::EstablishmentResult<Connected<async::UdpSocket>> connect_udp_socket(
    const SocketPlan& plan);
// A size that the system refuses is logged.
void set_receive_buffer(async::UdpSocket& socket, settings::TunnelReceiveBuffer buffer);

// Without `keepalive` the configurator's holds, or else the default. Connecting may take its
// tcp_timeout().
async::Task<tunnel_protocol::EstablishmentResult<Connected<async::TcpStream>>> connect_tcp_socket(
    SocketPlan plan, std::optional<TcpKeepaliveConfig> keepalive);

}  // namespace edge_dialer
