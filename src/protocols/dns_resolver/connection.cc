/*
 * Opens connections for each protocol and holds the checks on queries and responses. The provider
 * returns a UDP connection at once; for the others it connects a TCP socket, which then either
 * carries DNS directly or goes through a TLS handshake first. One deadline covers both of these
 * steps. The functions at the end encode a query, and decode a response only if it belongs to the
 * query.
 */
#include "dns_resolver/connection.h"

#include <netinet/in.h>
#include <netinet/tcp.h>

#include "async/tcp.h"
#include "dns_resolver/transports.h"
#include "error/try.h"
#include "platform/random.h"
#include "tls/stream.h"

namespace dns_resolver {
namespace {

using async::Task;
using Kind = NetError::Kind;

class StandardProvider final : public ConnectionProvider {
 public:
  explicit StandardProvider(ConnectionSettings settings) : settings_(std::move(settings)) {}

  Task<Result<std::shared_ptr<Connection>>> new_connection(NameServer server,
                                                           async::Instant deadline) override {
    if (server.protocol == Protocol::udp) co_return udp_connection(std::move(server), settings_);
    auto tcp = CO_TRY(co_await connect_tcp(server, deadline));
    if (server.protocol == Protocol::tcp) co_return stream_connection(std::move(tcp));
    // The deadline is a point in time, not a span, so the handshake gets what the TCP connect has
    // left: with 5 s in all and 2 s spent, 3 s remain.
    co_return co_await until(deadline, encrypt(std::move(tcp), std::move(server)));
  }

 private:
  Task<Result<std::unique_ptr<async::ByteStream>>> connect_tcp(NameServer server,
                                                               async::Instant deadline) {
    auto socket = CO_TRY(async::TcpSocket::open(server.address.address));
    int descriptor = socket.descriptor().get();
    // Must come before `bind` and `connect`, so that the callback has the socket before any packet
    // leaves it. An error ends the attempt here.
    if (settings_.protect) CO_TRY(settings_.protect(descriptor, server.address));
    if (server.bind_address) CO_TRY(socket.bind(*server.bind_address));
    // Without this, Nagle's algorithm may hold a small query back until earlier data is
    // acknowledged.
    if (int on = 1; setsockopt(descriptor, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on) != 0)
      co_return platform::last_error();

    // Two layers come back: the outer one is empty when the deadline has passed, the inner one
    // holds the result of the connect, which `CO_TRY` unwraps below.
    auto stream = co_await async::timeout_at(deadline, std::move(socket).connect(server.address));
    if (!stream) co_return std::unexpected(NetError(Kind::timeout, "TCP connect timed out"));
    co_return std::make_unique<async::TcpStream>(CO_TRY(*std::move(stream)));
  }

  // The parameters are taken by value, so the coroutine's frame owns the stream and the server
  // across every suspension.
  Task<Result<std::shared_ptr<Connection>>> encrypt(std::unique_ptr<async::ByteStream> tcp,
                                                    NameServer server) {
    auto name = tls::ServerName::from_text(server.tls_name);
    if (!name)
      co_return std::unexpected(NetError(Kind::message, "bad server name: " + server.tls_name));
    if (!settings_.tls)
      co_return std::unexpected(NetError(Kind::fixed_message, "no TLS configuration"));

    std::vector<std::string> protocols;
    // HTTPS offers HTTP/2 alone in ALPN, as `https_connection` speaks nothing else; for DNS over
    // TLS the list stays empty.
    if (server.protocol == Protocol::https) protocols = {"h2"};
    auto stream = co_await tls::Stream::connect(*settings_.tls, *name, std::move(tcp), protocols);
    if (!stream) co_return std::unexpected(NetError::of_handshake(stream.error()));
    auto encrypted = std::make_unique<tls::Stream>(*std::move(stream));
    if (server.protocol == Protocol::tls) co_return stream_connection(std::move(encrypted));
    co_return https_connection(std::move(encrypted), server, settings_);
  }

  const ConnectionSettings settings_;
};

}  // namespace

std::shared_ptr<ConnectionProvider> standard_provider(ConnectionSettings settings) {
  return std::make_shared<StandardProvider>(std::move(settings));
}

std::uint16_t random_u16() {
  std::array<std::uint8_t, 2> bytes;
  platform::fill_random(bytes);
  // Either byte order will do, since both bytes are random.
  return std::bit_cast<std::uint16_t>(bytes);
}

Result<std::string> encode_query(const dns::Message& query) {
  auto bytes = query.encode();
  if (!bytes) return std::unexpected(NetError(Kind::protocol, std::string(to_text(bytes.error()))));
  return *std::move(bytes);
}

bool is_response_to(const dns::Message& query, const dns::Message& response) {
  if (!response.header.is_response || response.header.id != query.header.id) return false;
  // A server that will not read a query need not repeat it.
  using enum dns::ResponseCode;
  auto code = response.header.code;
  // Without a question to compare, the id alone has matched, so only these three codes pass: an
  // empty FormErr is accepted, an empty NoError is not.
  if (response.questions.empty()) return code == FormErr || code == NotImp || code == Refused;
  return response.questions == query.questions;
}

// `query` must carry the id that went out on the wire, because the response is compared with it.
// Bytes that cannot be parsed and a response to something else both give the kind `decode`.
Result<dns::Message> decode_response(const dns::Message& query, std::string_view bytes) {
  auto response = dns::Message::decode(bytes);
  if (!response)
    return std::unexpected(NetError(Kind::decode, std::string(to_text(response.error()))));
  if (!is_response_to(query, *response))
    return std::unexpected(NetError(Kind::decode, "the response is not one to the query"));
  return *std::move(response);
}

}  // namespace dns_resolver
