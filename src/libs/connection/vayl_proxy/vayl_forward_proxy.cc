/*
 * Brings up the local proxy and its connection to the edge, and takes both down again. Connecting
 * binds the port, starts the session on the tunnel's thread, waits for its report and then accepts
 * clients. From then on two tasks watch the proxy and the session, and the end of either becomes a
 * runtime error in tasks_. The session is reached through channels: one carries requests to it,
 * two bring back its start and its end. The connectivity check needs the listener's address and so
 * a successful connect() before it.
 */
#include "vayl_proxy/vayl_forward_proxy.h"

#include "bound_ports/bound_ports.h"
#include "connection_config/postcheck.h"
#include "error/try.h"
#include "events/log.h"
#include "events/span.h"
#include "forward_proxy/forward_proxy.h"
#include "vayl_proxy/edge_session.h"

namespace vayl_proxy {
namespace {

using async::Task;
using connection_errors::StartupResult;
using connection_errors::VaylRuntimeError;
using connection_errors::VaylStartupError;
using forward_proxy::HostnameResolution;
using tunnel_loop::ConnectionCommander;
using tunnel_loop::ConnectionMessage;
using tunnel_protocol::TunnelConnectionError;

// The error for a session that has ended without a report. It has thrown an exception, which is in
// the log.
TunnelConnectionError session_lost() { return {TunnelConnectionError::ConnectionDriverStopped}; }

std::unexpected<VaylStartupError> invalid_key(std::string why) {
  return std::unexpected(VaylStartupError{VaylStartupError::InvalidKey, std::move(why)});
}

// The edge applies an organisation's policies to the names that it resolves.
HostnameResolution resolution_for(const registration::Registration& registration) {
  return registration.config.account.organization() ? HostnameResolution::Edge
                                                    : HostnameResolution::Device;
}

// For the three errors that concern the address itself, the programs with sockets bound there are
// looked up and named in the error. Other codes say nothing about another program and become a
// plain I/O error.
Task<VaylStartupError> failure_to_listen(ip::SocketAddress address, std::error_code why) {
  using connection_errors::SocketBindError;
  if (why != std::errc::permission_denied && why != std::errc::address_in_use &&
      why != std::errc::address_not_available) {
    co_return VaylStartupError::io(why, "create forward proxy");
  }
  bound_ports::Addresses failed{address};
  auto processes = co_await bound_ports::log_bound_sockets(failed);
  co_return VaylStartupError::from_socket_bind_error({SocketBindError::Address, failed}, processes);
}

// There is no good end: whenever the proxy stops running, the result is a ProxyError. The proxy is
// held by value, so it lives as long as this task.
Task<VaylRuntimeError> serve(forward_proxy::ForwardProxy proxy) {
  co_return VaylRuntimeError{VaylRuntimeError::ProxyError, co_await run(std::move(proxy))};
}

// If the session drops its sender without a report, there is no value to receive and
// session_lost() takes its place.
Task<VaylRuntimeError> wait_for_end(async::OneshotReceiver<TunnelConnectionError> end) {
  co_return VaylRuntimeError{VaylRuntimeError::TunnelError,
                             (co_await end.receive()).value_or(session_lost())};
}

// The loopback address, so that programs on other devices cannot connect.
ip::SocketAddress listen_address(std::uint16_t port) { return {ip::Address(127, 0, 0, 1), port}; }

}  // namespace

bool can_listen(std::uint16_t port) {
  // The test socket is closed on return, which leaves the port free for connect_inner() but does
  // not reserve it.
  return forward_proxy::ForwardProxy::bind(listen_address(port)).has_value();
}

VaylForwardProxy::VaylForwardProxy(connection_config::SharedConnectionConfig config)
    : config_(std::move(config)), commander_(async::channel<ConnectionMessage>(1).sender) {}

VaylForwardProxy::~VaylForwardProxy() {
  // A task left here means that stop() has not been run to its end.
  if (!tasks_.empty()) LOG_WARN("Vayl dropped while task set contains tasks");
}

Task<StartupResult<>> VaylForwardProxy::connect(
    std::shared_ptr<const registration::Registration> registration, std::uint16_t port) {
  // Read before the registration is moved into connect_inner().
  auto protocol = registration->config.tunnel_key_data.tunnel_type;
  LOG_INFO("Initiate VAYL Proxy connection").with("protocol", to_debug(protocol));
  if (protocol != settings::VaylTunnelProtocol::Masque)
    co_return invalid_key("Proxy mode only supports MASQUE");
  auto connected = co_await connect_inner(std::move(registration), port);
  // Several failures come after the session has been started, and at those points tasks_ has
  // nothing to shut down yet. If this coroutine is dropped while it waits, the line is not reached
  // and the session is left to stop().
  if (!connected) session_.reset();
  co_return connected;
}

Task<StartupResult<>> VaylForwardProxy::connect_inner(
    std::shared_ptr<const registration::Registration> registration, std::uint16_t port) {
  SPAN_DEBUG(span, "connect_inner");
  // Before the edge is asked for a connection, which would be for nothing if another program has
  // the port.
  const ip::SocketAddress address = listen_address(port);
  // The socket is kept and later handed to listen(), so no other program can take the port while
  // the edge is being reached.
  auto socket = forward_proxy::ForwardProxy::bind(address);
  if (!socket) co_return std::unexpected(co_await failure_to_listen(address, socket.error()));

  auto messages = async::channel<ConnectionMessage>(ConnectionCommander::channel_capacity);
  auto start = async::oneshot<tunnel_protocol::Result<EdgeReached>>();
  auto end = async::oneshot<TunnelConnectionError>();
  // The inputs are gathered here, on the caller's side. The session gets its own ends of the three
  // channels and nothing that points back to this object.
  session_.emplace(
      config_->tunnel_thread, "proxy connection",
      run_session({connector_inputs(*config_, *registration), std::move(messages.receiver),
                   std::move(start.sender), std::move(end.sender)}));
  // Waits for the session's single report. A session that ends without one counts as lost.
  auto edge = (co_await start.receiver.receive()).value_or(std::unexpected(session_lost()));
  if (!edge)
    co_return std::unexpected(
        VaylStartupError{VaylStartupError::TunnelInitializationError, edge.error()});
  // Stored before the remaining steps, so these values can be asked for even if listening fails.
  peer_ = edge->peer;
  metal_info_ = edge->metal_info;
  source_ = edge->source;
  LOG_DEBUG("Connected to {} @ {}", *peer_, metal_info_ ? metal_info_->to_text() : "<unknown>");

  config_->status.advance_stage(daemon_status::ConfiguringForwardProxy{});
  if (!edge->connect_tcp) co_return invalid_key("Forward proxy requires a MASQUE tunnel");
  CO_TRY(co_await listen(address, *std::move(socket),
                         {std::move(edge->connect_tcp), resolution_for(*registration)}));
  // Replaces the placeholder once nothing can fail any more. On an earlier exit the sender goes
  // with this coroutine, and the session sees its owner gone.
  commander_ = ConnectionCommander(std::move(messages.sender));
  // If the session has ended in the meantime, its report waits in the channel and this task finds
  // it at once.
  tasks_.spawn("Proxy maintenence task", wait_for_end(std::move(end.receiver)));
  co_return {};
}

Task<StartupResult<>> VaylForwardProxy::listen(ip::SocketAddress address, async::TcpSocket socket,
                                               forward_proxy::Connector connector) {
  auto proxy = forward_proxy::ForwardProxy::listen(std::move(socket), std::move(connector));
  if (!proxy) co_return std::unexpected(co_await failure_to_listen(address, proxy.error()));
  // Asks the socket for its address instead of trusting the request: for port 0 the system chooses
  // a port, and clients need that one. It must happen before the proxy is moved into its task.
  listener_ = async::local_address(proxy->listener.descriptor()).value_or(address);
  tasks_.spawn("Proxy run task", serve(*std::move(proxy)));
  co_return {};
}

Task<StartupResult<>> VaylForwardProxy::run_connectivity_postcheck() {
  auto check = tunnel_postcheck_config(*config_);
  // Throws std::bad_optional_access if nothing listens yet, so this must follow a successful
  // connect().
  check.metadata.proxy_local_addr = listener_.value();
  CO_TRY(co_await connection_config::run_connectivity_postcheck(std::move(check), &tasks_));
  co_return {};
}

// The task that watches the session goes before the session, whose end it would take for a failure.
Task<> VaylForwardProxy::stop() {
  co_await tasks_.logging_shutdown("Forward Proxy");
  // There is no session if connecting failed or was not tried, or if stop() has already run.
  if (session_) co_await session_->stop();
  // Only after the stop has been awaited, so that the session is not destroyed while it is still
  // shutting down.
  session_.reset();
}

}  // namespace vayl_proxy
