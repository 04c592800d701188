// The part of the proxy mode that runs on the tunnel's thread: it connects to the edge, once, and
// keeps that connection. It owns all that it uses.

#pragma once

#include "connection_config/connection_config.h"
#include "forward_proxy/connector.h"
#include "tunnel_loop/messages.h"
#include "vayl_edge/connector.h"

namespace vayl_proxy {

struct EdgeReached {
  ip::SocketAddress peer;
  std::optional<edge::MetalInfo> metal_info;
  ip::Address source;
  // For any thread. Null if the connection carries no streams.
  std::function<async::Task<forward_proxy::Connected>(forward_proxy::Authority)> connect_tcp;
};

struct EdgeSession {
  vayl_edge::ConnectorInputs inputs;
  async::Receiver<tunnel_loop::ConnectionMessage> messages;
  async::OneshotSender<tunnel_protocol::Result<EdgeReached>> reached;
  async::OneshotSender<tunnel_protocol::TunnelConnectionError> ended;  // if it was reached
};

vayl_edge::ConnectorInputs connector_inputs(const connection_config::ConnectionConfig& config,
                                            const registration::Registration& registration);

async::Task<> run_session(EdgeSession session);

}  // namespace vayl_proxy
