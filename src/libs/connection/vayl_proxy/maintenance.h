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

// What the packet loop does for a tunnel, but for the packets: notices the end of the connection,
// reports its statistics and answers its owner. On the tunnel's thread; ends only by failing.
async::Task<tunnel_protocol::TunnelConnectionError> maintain(Maintained maintained);

}  // namespace vayl_proxy
