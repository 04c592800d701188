// TCP connections through the edge, for the local proxy: each is a CONNECT stream of one
// connection.
//
//   auto proxy = h3_tun::ConnectTcpProxy::over(connection.protocol());
//   auto stream = co_await proxy->connect_tcp("example.com:443");

#pragma once

#include <variant>

#include "http3/client.h"
#include "tunnel_protocol/tunnel_protocol.h"

namespace h3_tun {

// The edge allows no further stream on this connection.
struct StreamLimitHit {
  std::string_view to_text() const { return "The connect proxy hit the stream limit"; }
};
// An IoError concerns only the one stream.
using ConnectFailure = std::variant<StreamLimitHit, error::IoError>;

// Copies may be used by any task, on any thread. They do not keep the connection alive, and do not
// follow a reconnect: take a new one from the new protocol.
class ConnectTcpProxy {
 public:
  using Connected = std::expected<std::unique_ptr<async::ByteStream>, ConnectFailure>;

  // None unless it is MASQUE over HTTP/3 and was connected with the usage L4Proxy.
  static std::optional<ConnectTcpProxy> over(const tunnel_protocol::TunnelProtocol& protocol);

  // `authority` is host:port. It has no time limit of its own. The proxy may go while this waits.
  async::Task<Connected> connect_tcp(std::string authority) const;

 private:
  explicit ConnectTcpProxy(http3::SendRequest sender) : sender_(std::move(sender)) {}

  http3::SendRequest sender_;
};

// Translates the header Proxy-Status of a refusal into an error for a client of sockets.
error::IoKind connect_failure_kind(const http::HeaderMap& headers);
// Nothing if the connection only takes no further stream.
std::optional<error::IoError> map_send_request_error(const http3::SendRequestError& failure);

}  // namespace h3_tun
