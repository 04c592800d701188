#include "forward_proxy/client_session.h"

#include <array>

#include "error/try.h"
#include "events/log.h"
#include "forward_proxy/greeting.h"
#include "forward_proxy/relay.h"
#include "text/bytes.h"

namespace forward_proxy {
namespace {

using async::Task;
using error::IoResult;

// Greets and relays in turn. Only plain HTTP comes round again, for each request: one that names
// another host than the last gets another upstream.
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

Task<std::expected<void, ConnectTcpError>> ClientSession::greet() {
  auto read = co_await async::timeout(greeting_time, read_request());
  if (!read) co_return std::unexpected(error::IoError(error::IoKind::timed_out));
  ClientRequest request = CO_TRY(*std::move(read));
  if (request == request_) co_return {};

  upstream_.reset();
  auto connected = co_await connector_.connect_upstream(request.target);
  if (!connected) {
    auto told = co_await client_.write_all(request.failure_reply(connected.error().cause.kind()));
    // A client that has gone must not hide that the proxy is of no more use.
    if (!told && !connected.error().is_fatal) co_return std::unexpected(told.error());
    co_return std::unexpected(connected.error());
  }
  upstream_ = *std::move(connected);
  request_ = std::move(request);
  CO_TRY(co_await confirm());
  co_return {};
}

// Bytes that have come behind the request go back into the stream.
Task<IoResult<ClientRequest>> ClientSession::read_request() {
  Greeting greeting(request_.has_value());
  std::array<std::uint8_t, Greeting::longest_message> buffer;
  std::size_t filled = 0;
  while (filled < buffer.size()) {
    std::size_t size = CO_TRY(co_await client_.read(std::span(buffer).subspan(filled)));
    if (size == 0) break;
    auto received = std::span(buffer).first(filled += size);
    Greeting::Step step = greeting.next(text::characters_of(received));
    if (!step.reply.empty()) CO_TRY(co_await client_.write_all(step.reply));
    if (auto* refusal = std::get_if<error::IoError>(&step.outcome))
      co_return std::unexpected(*refusal);

    auto* request = std::get_if<ClientRequest>(&step.outcome);
    if (!request && step.consumed == 0) continue;
    client_.put_back(received.subspan(step.consumed));
    filled = 0;
    if (request) co_return std::move(*request);
  }
  co_return std::unexpected(error::IoKind::unexpected_end);
}

Task<IoResult<>> ClientSession::confirm() {
  auto told = co_await client_.write_all(request_->connected_reply());
  if (told) co_return {};
  if (auto ended = co_await upstream_->shutdown(); !ended)
    LOG_WARN("Failed to shutdown upstream connection").with("e", error::IoError(ended.error()));
  co_return std::unexpected(told.error());
}

Task<IoResult<bool>> ClientSession::carry() {
  if (request_->protocol == Protocol::plain_http)
    co_return co_await relay_http_exchange(&client_, upstream_.get());
  CO_TRY(co_await relay(&client_, upstream_.get()));
  co_return false;
}

void log_failed_greeting(const ConnectTcpError& failure, const ip::SocketAddress& address,
                         ClientLogLimits& limits) {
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

}  // namespace

Task<std::optional<ConnectTcpError>> serve_client(std::unique_ptr<async::ByteStream> client,
                                                  ip::SocketAddress address,
                                                  const Connector* connector,
                                                  ClientLogLimits* log) {
  ClientSession session(*client, *connector);
  while (true) {
    if (auto greeted = co_await session.greet(); !greeted) {
      const ConnectTcpError& failure = greeted.error();
      log_failed_greeting(failure, address, *log);
      co_return failure.is_fatal ? std::optional(failure) : std::nullopt;
    }
    auto has_more = co_await session.carry();
    if (!has_more && log->lines.take_if_now()) {
      LOG_WARN("Proxied request encountered error")
          .with("err", has_more.error())
          .with("local_addr", address);
    }
    if (!has_more.value_or(false)) co_return std::nullopt;
  }
}

}  // namespace forward_proxy
