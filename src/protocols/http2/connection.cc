/*
 * Puts each request on an engine as a stream of its own and turns what comes back into a response,
 * a body to read from or a tunnel. The driver task, the stream handles and the `Owner` behind the
 * connection's copies share that engine and lock it for access. `exchange` prepares the headers,
 * opens the stream, sends the body with the head or through an upload task, and waits for the
 * answer. When the last copy goes, the `Owner` tells the engine to close once it is idle.
 */
#include "http2/connection.h"

#include "error/io_error.h"
#include "error/try.h"
#include "events/log.h"
#include "http/field_syntax.h"
#include "http2/driver.h"
#include "http2/stream_handle.h"

namespace http2 {
namespace {

using async::Context;
using async::Waiter;
using http::Method;
using Kind = http::Error::Kind;

// Up to this size a body in memory is handed to the engine with its head, and needs no task.
constexpr std::size_t small_body = 65536;

std::unexpected<http::Error> failure(const Error& error) {
  return std::unexpected(error.to_http());
}

// Makes the headers fit for HTTP/2.
http::Result<> prepare(http::Request& request) {
  trim_values(request.headers);
  strip_connection_headers(request.headers);
  const Method& method = request.method;
  if (method == Method::connect()) {
    // Both sizes are optional. A body of unknown size differs from 0 and is refused as well, while
    // a missing content-length is not greater than 0 and passes.
    if (http::content_length(request.headers) > 0 || request.body.size() != 0) {
      LOG_WARN("h2 connect request with non-zero body not supported");
      return failure({.reason = Reason::internal_error});
    }
  } else if (auto size = request.body.size(); size && !request.headers.contains("content-length")) {
    // An empty POST says `content-length: 0`; an empty GET, HEAD or DELETE says nothing.
    if (*size > 0 ||
        (method != Method::get() && method != Method::head() && method != Method::delete_()))
      std::ignore = request.headers.set("content-length", std::to_string(*size));
  }
  if (request.uri.authority().empty() && request.version == http::Version::http_2)
    return failure(
        {.kind = Error::Kind::user, .detail = "request URI missing scheme and authority"});
  return {};
}

// Fails only for the body's own fault: of the stream's failure the reader learns too.
async::Task<http::Result<>> copy_body(std::shared_ptr<StreamHandle> stream, http::Body body,
                                      http::AnnouncedLength length) {
  for (;;) {
    auto chunk = co_await body.next();
    if (!chunk) co_return std::unexpected(http::Error(Kind::user_body, chunk.error()));
    // Counted before it is written, so that a chunk that breaks the announced length does not go
    // out. The empty chunk at the end is counted too, before `poll_end` can finish the stream.
    CO_TRY(length.count(*chunk));
    if (chunk->empty()) break;
    while (!chunk->empty()) {
      auto count = co_await async::polled([&](Waiter& waiter, Context& context) {
        return stream->poll_write(*chunk, waiter, context);
      });
      if (!count) co_return {};
      chunk = chunk->subspan(*count);
    }
  }
  std::ignore = co_await async::polled(
      [&](Waiter& waiter, Context& context) { return stream->poll_end(waiter, context); });
  co_return {};
}

async::Task<http::Result<>> upload(std::shared_ptr<StreamHandle> stream, http::Body body,
                                   http::AnnouncedLength length) {
  auto copied = co_await copy_body(stream, std::move(body), length);
  // A body that broke off must not look complete to the server. `exchange`, if still waiting, sees
  // the reset as the user's and fetches the real cause from this task.
  if (!copied) stream->reset(Reason::cancel);
  co_return copied;
}

http::Result<http::Response> accept_tunnel(std::shared_ptr<StreamHandle> stream,
                                           http::ResponseHead head) {
  if (http::content_length(head.headers) > 0) {
    LOG_WARN("h2 connect response with non-zero body not supported");
    stream->reset(Reason::internal_error);
    return failure({.reason = Reason::internal_error});
  }
  return http::Response{std::move(head), {}, as_byte_stream(std::move(stream))};
}

// Takes the engine and not the `Owner`, whose destructor has to run for an idle connection to
// close.
async::Task<http::Result<>> wait_for_end(std::shared_ptr<SharedEngine> shared) {
  co_return co_await async::polled(
      [&](Waiter& waiter, Context& context) -> std::optional<http::Result<>> {
        auto engine = shared->lock();
        if (shared->has_ended) {
          const Result<>& outcome = *engine->outcome();
          return outcome ? http::Result<>() : failure(outcome.error());
        }
        // Added under the same lock that found no end, so the end cannot slip in between. Once is
        // enough, however often this is polled.
        if (!waiter.waiting()) shared->waiting_for_end.add(waiter, context);
        return std::nullopt;
      });
}

}  // namespace

// Held by the connection's copies alone. The driver gets just the engine: if it held the `Owner`
// too, the destructor would not run when the last copy goes.
struct Connection::Owner {
  explicit Owner(const Config& config) : shared(std::make_shared<SharedEngine>(config)) {}
  ~Owner() { shared->lock()->close_when_idle(); }

  const std::shared_ptr<SharedEngine> shared;
};

Connection Connection::start(std::unique_ptr<async::ByteStream> transport, const Config& config) {
  auto owner = std::make_shared<const Owner>(config);
  async::spawn("HTTP/2 connection",
               drive(owner->shared, std::move(transport), config.max_frame_size))
      .detach();
  return Connection(std::move(owner));
}

async::Task<http::Result<http::Response>> Connection::send(http::Request request) const {
  return exchange(*this, std::move(request));
}

// Takes the connection by value, for a coroutine that kept only `this` would dangle if the handle
// went before the task was done.
async::Task<http::Result<http::Response>> Connection::exchange(Connection connection,
                                                               http::Request request) {
  CO_TRY(prepare(request));
  const bool is_connect = request.method == Method::connect();
  const bool is_head = request.method == Method::head();
  const auto length = http::content_length(request.headers);
  std::optional<Bytes> whole_body = request.body.in_memory();
  // A body of 65536 bytes still goes with the head; one more byte needs the task. So does a body
  // whose size differs from its announced length, which `copy_body` then checks chunk by chunk.
  if (is_connect || request.body.size() > small_body || (length && length != request.body.size()))
    whole_body.reset();

  auto stream = std::make_shared<StreamHandle>(connection.owner_->shared);
  // The cast hands over the head alone; the body stays for the upload.
  if (auto opened = stream->open(static_cast<http::RequestHead&&>(request), whole_body); !opened) {
    co_return std::unexpected(http::Error(
        Kind::canceled, error::Error(opened.error()).context("connection was not ready")));
  }
  async::TaskHandle<http::Result<>> uploading;
  if (!whole_body && !is_connect) {
    uploading = async::spawn(
        "HTTP/2 upload", upload(stream, std::move(request.body), http::AnnouncedLength(length)));
  }

  auto answer = co_await async::polled(
      [&](Waiter& waiter, Context& context) { return stream->poll_response(waiter, context); });
  if (!answer) {
    // The stream's error only echoes the upload's reset, so the body's own error goes first.
    if (uploading && answer.error().initiator == Initiator::user) {  // the upload has given up
      if (auto uploaded = co_await uploading.wait()) CO_TRY(*uploaded);
    }
    co_return failure(answer.error());
  }
  if (is_connect && answer->head.status == 200)
    co_return accept_tunnel(std::move(stream), std::move(answer->head));

  http::Response response{std::move(answer->head), {}, nullptr};
  if (!answer->whole_body) {
    auto size = is_head ? 0 : http::content_length(response.headers);
    // A 304 may carry `content-length: 9` and no bytes; as the size of the body it would promise
    // content that never comes.
    if (response.status == 204 || response.status == 304) size.reset();  // of content not sent
    response.body = http::Body(as_body(std::move(stream), std::move(uploading)), size);
  } else if (!answer->whole_body->empty()) {
    response.body = *std::move(answer->whole_body);
  }
  co_return response;
}

bool Connection::is_usable() const { return owner_->shared->lock()->accepts_streams(); }

async::Task<http::Result<>> Connection::closed() const { return wait_for_end(owner_->shared); }

void Connection::demand_answer(async::Duration patience) const {
  owner_->shared->lock()->demand_answer(async::now(), patience);
  owner_->shared->work.notify_one();
}

void Connection::abort() const {
  owner_->shared->lock()->abort(Error::io(error::IoKind::connection_aborted));
}

}  // namespace http2
