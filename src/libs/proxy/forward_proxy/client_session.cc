/*
 * Takes a client from its first byte to its last. serve_client alternates between greet(), which
 * reads a request and connects its upstream, and carry(), which relays until the exchange or the
 * connection is over. The upstream and the request it belongs to stay in the session between
 * rounds, so carry() may only follow a successful greet(). A client that is done or refused is
 * parted from gently, while a failed relay just lets go of it.
 */
#include "forward_proxy/client_session.h"

#include <vector>

#include "async/yield.h"
#include "error/try.h"
#include "events/log.h"
#include "forward_proxy/greeting.h"
#include "forward_proxy/relay.h"
#include "text/bytes.h"

namespace forward_proxy {
namespace {

using async::Task;
using error::IoResult;

// Only a start: read_request() doubles the buffer when a message doesn't fit.
constexpr std::size_t usual_greeting_size = 1024;
constexpr std::chrono::seconds parting_time(30);

// Greets and relays in turn. Only a client of plain HTTP sends a further request; one for another
// host gets a new upstream.
class ClientSession {
 public:
  ClientSession(async::ByteStream& client, const Connector& connector)
      : client_(client), connector_(connector) {}

  Task<std::expected<void, ConnectTcpError>> greet();
  // Whether another request waits.
  Task<IoResult<bool>> carry();

 private:
  Task<IoResult<ClientRequest>> read_request();
  Task<IoResult<>> confirm();

  async::ByteStream& client_;
  const Connector& connector_;
  std::optional<ClientRequest> request_;  // for which there is the upstream
  Upstream upstream_;
};

// The time limit covers reading the request, not connecting to the upstream.
Task<std::expected<void, ConnectTcpError>> ClientSession::greet() {
  auto read = co_await async::timeout(greeting_time, read_request());
  if (!read) co_return std::unexpected(error::IoError(error::IoKind::timed_out));
  ClientRequest request = CO_TRY(*std::move(read));
  // The same request again keeps its upstream, and nothing is confirmed a second time.
  if (request == request_) co_return {};

  // The old upstream goes before the new connection is tried. If that fails, `request_` still
  // names the old one, which does no harm because serve_client ends the session on any error.
  upstream_.reset();
  auto connected = co_await connector_.connect_upstream(request.target);
  if (!connected) {
    auto told = co_await client_.write_all(request.failure_reply(connected.error().cause.kind()));
    // A client that has gone must not hide that the proxy is of no more use.
    if (!told && !connected.error().is_fatal) co_return std::unexpected(told.error());
    co_return std::unexpected(connected.error());
  }
  upstream_ = *std::move(connected);
  // Must come before confirm(), which takes its reply from `request_`.
  request_ = std::move(request);
  CO_TRY(co_await confirm());
  co_return {};
}

// Bytes that have come behind the request go back into the stream.
Task<IoResult<ClientRequest>> ClientSession::read_request() {
  Greeting greeting(request_.has_value());
  std::vector<std::uint8_t> buffer(usual_greeting_size);
  std::size_t filled = 0;
  while (std::size_t size = CO_TRY(co_await client_.read(std::span(buffer).subspan(filled)))) {
    auto received = std::span(buffer).first(filled += size);
    Greeting::Step step = greeting.next(text::characters_of(received));
    // Written before the outcome is looked at, so that a refused client still gets its reply.
    if (!step.reply.empty()) CO_TRY(co_await client_.write_all(step.reply));
    if (auto* refusal = std::get_if<error::IoError>(&step.outcome))
      co_return std::unexpected(*refusal);

    auto* request = std::get_if<ClientRequest>(&step.outcome);
    // Nothing consumed means that the message is incomplete: the bytes stay and the next read
    // appends to them. A full buffer has to grow, from 1024 to 2048 bytes at first, since a read
    // into an empty span would look like the end of the stream.
    if (!request && step.consumed == 0) {
      if (filled == buffer.size()) buffer.resize(2 * filled);
      continue;
    }
    // If 10 bytes came and the step took 3, the other 7 go back. They are read again from the
    // front of the buffer, by the next step or by the relay.
    client_.put_back(received.subspan(step.consumed));
    filled = 0;
    if (request) co_return std::move(*request);
  }
  co_return std::unexpected(error::IoKind::unexpected_end);
}

Task<IoResult<>> ClientSession::confirm() {
  auto told = co_await client_.write_all(request_->connected_reply());
  if (told) co_return {};
  // The client can't be told, so the upstream is ended in an orderly way. A failure of that is
  // only logged, and the caller gets the client's error.
  if (auto ended = co_await upstream_->shutdown(); !ended)
    LOG_WARN("Failed to shutdown upstream connection").with("e", error::IoError(ended.error()));
  co_return std::unexpected(told.error());
}

Task<IoResult<bool>> ClientSession::carry() {
  if (request_->protocol == Protocol::plain_http)
    co_return co_await relay_http_exchange(&client_, upstream_.get());
  // For other protocols the relay lasts until the connection is over, so no further request can
  // follow.
  CO_TRY(co_await relay(&client_, upstream_.get()));
  co_return false;
}

void log_failed_greeting(const ConnectTcpError& failure, const ip::SocketAddress& address,
                         ClientLogLimits& limits) {
  // A fatal failure is logged whatever the limits say, as it ends more than this client.
  if (failure.is_fatal) {
    LOG_WARN("Socks greeting failed and connection error is fatal")
        .with("error", failure)
        .with("local_addr", address);
    return;
  }
  if (limits.lines.take_if_now()) {
    LOG_WARN_TO("dns_log", "Socks greeting failed")
        .with("error", failure)
        .with("local_addr", address);
  }
  const std::string_view kind = to_text(failure.cause.kind());
  if (auto suppressed = limits.failed_greetings.should_log(kind))
    LOG_WARN("Socks greeting failed").with("kind", kind).with("trace_log_count", *suppressed);
}

// Stops at the end of the stream or at a failure, which value_or() turns into the same zero. The
// yield lets other tasks run while a client sends without pause.
Task<> drop_what_comes(async::ByteStream* client) {
  std::vector<std::uint8_t> buffer(64 * 1024);
  while ((co_await client->read(buffer)).value_or(0) != 0) co_await async::yield();
}

// Lets the client close first. A connection on which more arrives after it is closed is reset, and
// the client loses what it has not read yet: often the reason why its upload was refused.
Task<> part_from(async::ByteStream* client) {
  std::ignore = co_await client->shutdown();
  std::ignore = co_await async::timeout(parting_time, drop_what_comes(client));
}

}  // namespace

Task<std::optional<ConnectTcpError>> serve_client(std::shared_ptr<async::ByteStream> client,
                                                  ip::SocketAddress address,
                                                  const Connector* connector,
                                                  ClientLogLimits* log) {
  std::optional<ClientSession> session(std::in_place, *client, *connector);
  for (bool has_more = true; has_more;) {
    if (auto greeted = co_await session->greet(); !greeted) {
      const ConnectTcpError& failure = greeted.error();
      log_failed_greeting(failure, address, *log);
      if (failure.is_fatal) co_return failure;
      break;
    }
    auto carried = co_await session->carry();
    if (!carried) {
      if (log->lines.take_if_now()) {
        LOG_WARN("Proxied request encountered error")
            .with("err", carried.error())
            .with("local_addr", address);
      }
      // Leaves without part_from(): an exchange that broke off must not look like an orderly end
      // to the client.
      co_return std::nullopt;
    }
    has_more = *carried;
  }
  // Lets go of the upstream first, since parting can take another 30 seconds.
  session.reset();
  co_await part_from(client.get());
  co_return std::nullopt;
}

}  // namespace forward_proxy
