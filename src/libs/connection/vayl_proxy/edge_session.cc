/*
 * Runs one connection to the edge from the first attempt to its end. The inputs are gathered
 * beforehand from configuration and registration, and the connector turns them into a connection
 * or an error. That outcome is sent through reached; a connection is then handed to maintain(),
 * whose error goes out through ended.
 */
#include "vayl_proxy/edge_session.h"

#include "daemon_tunnel/bus_reports.h"
#include "error/try.h"
#include "h3_tun/connect_proxy.h"
#include "h3_tun/dialer.h"
#include "settings/global_configuration.h"
#include "vayl_proxy/maintenance.h"

namespace vayl_proxy {
namespace {

using forward_proxy::ConnectTcpError;
using tunnel_protocol::Result;

// Takes its parameters by value, since the coroutine can still be running when the caller's
// objects are gone.
async::Task<forward_proxy::Connected> connect_tcp(h3_tun::ConnectTcpProxy edge,
                                                  forward_proxy::Authority target) {
  auto stream = co_await edge.connect_tcp(target.to_text());
  if (stream) co_return *std::move(stream);
  // Reaching the stream limit is fatal for the proxy, whereas an I/O error concerns this target.
  // The last line expects an IoError, and std::get throws for another alternative.
  if (const auto* limit = std::get_if<h3_tun::StreamLimitHit>(&stream.error()))
    co_return std::unexpected(ConnectTcpError::fatal(*limit));
  co_return std::unexpected(std::get<error::IoError>(stream.error()));
}

// The proxy's connection never reconnects in place, so these values stay valid as long as it
// exists.
Result<EdgeReached> describe(vayl_edge::TunnelConnection& connection) {
  tunnel_protocol::TunnelProtocol& protocol = connection.protocol();
  ip::SocketAddress local = TRY(protocol.local_address());
  EdgeReached reached{connection.peer_address(), protocol.metal_info(), local.address, nullptr};
  // Otherwise connect_tcp stays null, and the owner refuses the connection.
  if (auto edge = h3_tun::ConnectTcpProxy::over(protocol))
    reached.connect_tcp = std::bind_front(connect_tcp, *edge);
  return reached;
}

}  // namespace

vayl_edge::ConnectorInputs connector_inputs(const connection_config::ConnectionConfig& config,
                                            const registration::Registration& registration) {
  using edge_dialer::EdgeTunnelRegistration;
  vayl_edge::ConnectorInputs inputs;
  inputs.endpoints = split_tunnel::gather_override_ips(*config.settings, registration);
  inputs.parameters.registration = std::make_shared<EdgeTunnelRegistration>(
      EdgeTunnelRegistration::of(registration, config.settings->pkix_config));
  // Copied first, because the two lines below override parts of it for the proxy.
  inputs.parameters.settings = config.tunnel_settings;
  inputs.parameters.settings.tunnel_usage = edge_dialer::TunnelUsage::L4Proxy;
  inputs.parameters.settings.on_masque_stats = daemon_tunnel::publish_masque_stats;
  inputs.status = config.status;
  return inputs;
}

async::Task<> run_session(EdgeSession session) {
  vayl_edge::EdgeConnector connector({&h3_tun::dialer()}, std::move(session.inputs));
  std::ignore = co_await connector.run({});  // the outcome says more
  auto connection = connector.take_outcome();
  Result<EdgeReached> reached =
      connection ? describe(**connection) : std::unexpected(connection.error());
  // Ends here if connecting failed or if the owner no longer waits for the result. The report is
  // sent as a copy because its peer address is needed below.
  if (!session.reached.send(reached) || !reached) co_return;
  session.ended.send(
      co_await maintain({.connection = *std::move(connection),
                         .edge_address = reached->peer,
                         .messages = std::move(session.messages),
                         .network_monitor = daemon_tunnel::bus_observers().network_monitor}));
}

}  // namespace vayl_proxy
