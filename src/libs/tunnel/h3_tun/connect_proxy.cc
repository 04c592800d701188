#include "h3_tun/connect_proxy.h"

#include <fmt/format.h>

#include "capsule/proxy_status.h"
#include "h3_tun/masque_tunnel.h"
#include "text/quote.h"

namespace h3_tun {
namespace {

using error::IoError;
using error::IoKind;

// By then the client has ended the sending side of the stream, which cannot fail.
IoError refusal_of(const http::ResponseHead& response) {
  auto status = response.headers.first("proxy-status");
  return {connect_failure_kind(response.headers),
          fmt::format("Invalid status code from CONNECT TCP endpoint: {} proxy_status: {} "
                      "shutdown_result: Ok(())",
                      response.status.to_text(),
                      status ? "Some(" + text::quoted(*status) + ")" : "None")};
}

async::Task<ConnectTcpProxy::Connected> connect(http3::SendRequest sender, std::string authority) {
  auto request = http::Request::create(http::Method::connect(), authority);
  if (!request) co_return std::unexpected(IoError(IoKind::other, request.error()));
  // Anything more would make it another kind of request.
  if (request->uri.host_and_port() != authority)
    co_return std::unexpected(IoError(IoKind::other, "the target is not a host and a port"));

  auto response = co_await sender.send_request(*std::move(request));
  if (!response) {
    if (auto failure = map_send_request_error(response.error()))
      co_return std::unexpected(*failure);
    co_return std::unexpected(StreamLimitHit());
  }
  if (response->status == 200) co_return std::move(response->upgraded);
  if (response->upgraded) std::ignore = co_await response->upgraded->shutdown();
  co_return std::unexpected(refusal_of(*response));
}

}  // namespace

std::optional<ConnectTcpProxy> ConnectTcpProxy::over(
    const tunnel_protocol::TunnelProtocol& protocol) {
  const auto* tunnel = dynamic_cast<const MasqueTunnel*>(&protocol);
  auto sender = tunnel ? tunnel->request_sender() : std::nullopt;
  if (!sender) return std::nullopt;
  return ConnectTcpProxy(*std::move(sender));
}

auto ConnectTcpProxy::connect_tcp(std::string authority) const -> async::Task<Connected> {
  return connect(sender_, std::move(authority));
}

IoKind connect_failure_kind(const http::HeaderMap& headers) {
  using enum capsule::ProxyErrorKind;
  for (const http::HeaderValue& value : headers.values("proxy-status")) {
    if (!value.text()) continue;
    auto status = capsule::parse_proxy_status_header(value.bytes());
    if (!status) continue;
    if (status->kind == DnsTimeout || status->kind == DnsError) return IoKind::host_unreachable;
    return status->kind == ConnectionRefused ? IoKind::connection_refused : IoKind::other;
  }
  return IoKind::other;
}

std::optional<IoError> map_send_request_error(const http3::SendRequestError& failure) {
  if (failure.is_stream_limit() || failure.is_going_away()) return std::nullopt;
  if (!failure.other) return IoError(IoKind::other, failure);
  if (const auto* io = failure.other->as<IoError>()) return *io;
  return IoError(IoKind::other, *failure.other);
}

}  // namespace h3_tun
