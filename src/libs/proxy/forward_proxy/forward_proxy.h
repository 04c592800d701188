// The local proxy: SOCKS4, SOCKS4a, SOCKS5, HTTP CONNECT and plain HTTP on one port.
//
//   auto socket = TRY(ForwardProxy::bind({loopback, 40000}));
//   auto proxy = TRY(ForwardProxy::listen(std::move(socket), {.connect_tcp = through_the_edge}));
//   auto task = async::spawn("proxy", run(std::move(proxy)));
//
// Each client has a task (client_session.h), which reads what it wants (greeting.h), has that
// opened (connector.h) and carries its bytes (relay.h).

#pragma once

#include "async/tcp.h"
#include "forward_proxy/connector.h"

namespace forward_proxy {

struct ForwardProxy {
  // Takes the address, at which clients are refused until the second call.
  static platform::Result<async::TcpSocket> bind(const ip::SocketAddress& address);
  static platform::Result<ForwardProxy> listen(async::TcpSocket socket, Connector connector);

  async::TcpListener listener;
  Connector connector;
};

// Ends only when the connector has failed fatally. That, or dropping the task, closes the port and
// the connections of all clients.
async::Task<error::IoError> run(ForwardProxy proxy);

}  // namespace forward_proxy
