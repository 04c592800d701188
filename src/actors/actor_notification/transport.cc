#include "actor_notification/transport.h"

#include <fmt/format.h>

#include "api_hosts/endpoint_manager.h"
#include "api_transport/client_auth.h"
#include "async/time.h"
#include "error/io_error.h"
#include "error/try.h"
#include "events/log.h"
#include "events/span.h"
#include "http_client/tcp_race.h"
#include "text/enum_table.h"
#include "tls/stream.h"
#include "tls_utilities/tls.h"
#include "websocket/connection.h"

namespace actor_notification {
namespace {

using namespace std::chrono_literals;
using api_session::GuildSessionContext;
using async::Task;

constexpr auto time_per_address = 10s;
constexpr auto time_for_handshakes = 10s;

TransportError stream_error(const error::Error& error) { return {TransportError::Stream, error}; }

class WebsocketTransport final : public NotificationTransport {
 public:
  explicit WebsocketTransport(std::unique_ptr<websocket::Connection> socket)
      : socket_(std::move(socket)) {}

  Task<Transported<TransportData>> read_data() override {
    auto received = co_await socket_->receive();
    if (!received) co_return std::unexpected(stream_error(received.error()));
    auto& message = *received;
    if (!message) co_return std::unexpected(TransportError{TransportError::EndOfStream});
    if (message->kind != websocket::Message::Kind::text) {
      LOG_WARN("got unexpected message from notification api: Binary({} bytes)",
               message->data.size());
      co_return std::unexpected(TransportError{TransportError::UnexpectedMessage});
    }
    if (message->data == "pong") co_return TransportData{.is_pong = true, .text = {}};
    co_return TransportData{.text = std::move(message->data)};
  }

  Task<Transported<>> send_text(std::string text) override {
    auto sent = co_await socket_->send_text(std::move(text));
    if (sent) co_return {};
    co_return std::unexpected(
        stream_error(sent.error().context("failed to send message on websocket")));
  }

  Task<Transported<>> close() override {
    auto closed = co_await socket_->close();
    if (closed) co_return {};
    co_return std::unexpected(stream_error(closed.error().context("failed to close websocket")));
  }

 private:
  const std::unique_ptr<websocket::Connection> socket_;
};

error::Result<http::Request> upgrade_request(const std::string& host,
                                             const GuildSessionContext& session) {
  auto request = TRY(http::Request::create(
      http::Method::get(), fmt::format("/notifications/v1/accounts/{}/reg/{}",
                                       session.account_id.to_text(), session.reg_id.to_text())));
  TRY(request.headers.append("host", host));
  if (session.api_token) {
    TRY(request.headers.append("authorization", session.api_token->bearer_token().reveal()),
        "cannot create header from bearer token");
  }
  return request;
}

Task<error::Result<std::unique_ptr<websocket::Connection>>> shake_hands(
    async::TcpStream tcp, std::string host, api_transport::ClientAuth identity,
    http::Request request) {
  auto name = CO_TRY(tls::ServerName::from_text(host));
  auto stream =
      CO_TRY(co_await tls::Stream::connect(tls_utilities::owned_fips_client_config(identity), name,
                                           std::make_unique<async::TcpStream>(std::move(tcp))));
  co_return co_await websocket::Connection::open(std::make_unique<tls::Stream>(std::move(stream)),
                                                 std::move(request));
}

Task<error::Result<std::unique_ptr<NotificationTransport>>> open(GuildSessionContext session) {
  auto hosts =
      co_await api_hosts::EndpointManager::get().get_config_for(session.compliance_environment);
  const std::string host = hosts.gf.api_sni.sni();
  auto identity = CO_TRY(co_await api_transport::client_auth_for_session(session),
                         "failed to build notifications mTLS config");
  auto request = CO_TRY(upgrade_request(host, session));

  SPAN_DEBUG(span, "notifications websocket");
  auto tcp = CO_TRY(co_await http_client::tcp_happy_eyeballs(hosts.gf.ips, 443, time_per_address));
  auto peer = async::peer_address(tcp.descriptor());
  auto socket = co_await async::timeout(
      time_for_handshakes, shake_hands(std::move(tcp), host, identity, std::move(request)));
  if (!socket) {
    co_return std::unexpected(error::IoError(error::IoKind::timed_out,
                                             "the TLS handshake and websocket upgrade timed out"));
  }
  auto opened = CO_TRY(std::move(*socket));
  LOG_DEBUG("connected to notification service")
      .with("peer_addr", peer ? peer->to_text() : "unknown");
  co_return std::make_unique<WebsocketTransport>(std::move(opened));
}

class WebsocketConnector final : public NotificationConnector {
 public:
  Task<error::Result<std::unique_ptr<NotificationTransport>>> connect(
      GuildSessionContext session) const override {
    return open(std::move(session));
  }
};

}  // namespace

std::string TransportError::to_text() const {
  constexpr text::EnumTable<Kind> names{{"Stream", "EndOfStream", "UnexpectedMessage", "Timeout"}};
  return cause ? fmt::format("{}({})", names[kind], cause->to_text()) : names[kind];
}

std::shared_ptr<const NotificationConnector> websocket_connector() {
  return std::make_shared<WebsocketConnector>();
}

}  // namespace actor_notification
