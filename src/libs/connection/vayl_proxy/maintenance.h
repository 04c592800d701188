#pragma once

#include <functional>
#include <memory>

#include "async/channel.h"
#include "tunnel_loop/loop_connection.h"
#include "tunnel_loop/messages.h"

namespace vayl_proxy {

struct Maintained {
  std::unique_ptr<tunnel_loop::LoopConnection> connection;
  ip::SocketAddress edge_address;
  async::Receiver<tunnel_loop::ConnectionMessage> messages;
  std::function<void(vayl_stats::TunnelConnectionStats)> network_monitor;  // does not wait
};

// Does the packet loop's work for a connection without packets: it notices the connection's end,
// reports statistics and answers the owner. Runs on the tunnel's thread and ends only by failing.
async::Task<tunnel_protocol::TunnelConnectionError> maintain(Maintained maintained);

}  // namespace vayl_proxy
