/*
 * Lets tasks wait on one stream of an engine that they share behind a lock. Each poll function
 * takes the lock, answers at once if the stream's state allows it, and otherwise puts the waiter
 * on the list for reading or for writing, which on_readable() and on_writable() wake. Two adapters
 * sit on top: one turns the stream into a response body, the other into the byte stream of a
 * tunnel. Both hold the handle by shared_ptr, so the stream stays open until its last owner goes.
 */
#include "http2/stream_handle.h"

#include <algorithm>

#include "error/io_error.h"
#include "error/try.h"
#include "text/bytes.h"

namespace http2 {

using async::Context;
using async::Waiter;

namespace {

// A stream on top of a tunnel may use one waiter for reading and writing in turn. So the functions
// for both, unlike poll_response(), first take the waiter out of the list in which it last waited.
std::nullopt_t wait(async::WaitList& list, Waiter& waiter, Context& context) {
  // A waiter that is still on a list is left there, so polling poll_response() again does not add
  // it twice.
  if (!waiter.waiting()) list.add(waiter, context);
  return std::nullopt;
}

}  // namespace

StreamHandle::~StreamHandle() {
  // The flag is set once open() has succeeded and cleared when poll_response() has released the
  // stream itself. So a stream that never opened is not released, and none is released twice.
  if (needs_release_) shared_->lock()->release(*this);
}

Result<> StreamHandle::open(http::RequestHead request, std::optional<Bytes> whole_body) {
  auto engine = shared_->lock();
  TRY(engine->open(*this, std::move(request)));
  needs_release_ = true;
  if (whole_body) {
    // Head, body and end go in under the one lock taken above, so no other task can come between
    // them. Unlike poll_write(), this hands over the whole body without asking for room().
    engine->write(*this, *whole_body);
    engine->end(*this);
  }
  return {};
}

void StreamHandle::reset(Reason reason) { shared_->lock()->reset(*this, reason); }

http::HeaderMap StreamHandle::take_trailers() {
  auto engine = shared_->lock();
  // The return value is built before `engine` goes out of scope, so the move happens under the
  // lock.
  return std::move(trailers);
}

std::optional<Result<StreamHandle::Answer>> StreamHandle::poll_response(Waiter& waiter,
                                                                        Context& context) {
  auto engine = shared_->lock();
  // A response that has arrived wins over a failure; the failure then shows when the body is read.
  if (!response) {
    if (failure()) return std::unexpected(*failure());
    return wait(readers_, waiter, context);
  }
  Answer answer{*std::move(response), std::nullopt};
  // Releasing is possible only when both directions are over: earlier it would cut off an upload,
  // and trailers would go with the stream. A response without data gives an engaged, empty
  // `whole_body`, not nullopt.
  if (receiving() == Receiving::ended && sending() == Sending::ended && trailers.empty()) {
    engine->read(*this, answer.whole_body.emplace());
    engine->release(*this);
    needs_release_ = false;
  }
  return answer;
}

std::optional<Result<>> StreamHandle::poll_read(std::string& data, Waiter& waiter,
                                                Context& context) {
  // Without this, a waiter still on the writers' list would count as waiting, wait() would not add
  // it to the readers, and it would miss on_readable().
  waiter.leave();
  auto engine = shared_->lock();
  // Data that came before a failure is still delivered; the failure is told by the first call that
  // finds none left.
  if (has_data() || receiving() == Receiving::ended) {
    engine->read(*this, data);
    return Result<>();
  }
  if (failure()) return std::unexpected(*failure());
  return wait(readers_, waiter, context);
}

std::optional<Result<std::size_t>> StreamHandle::poll_write(Bytes data, Waiter& waiter,
                                                            Context& context) {
  waiter.leave();
  auto engine = shared_->lock();
  // Here the failure comes first, the reverse of poll_read().
  if (failure()) return std::unexpected(*failure());
  if (sending() != Sending::body) return std::unexpected(Error::io(error::IoKind::broken_pipe));
  // With 1000 bytes offered and room for 300, it takes 300 and the caller must offer the other 700
  // again. Empty `data` would give size 0 and wait, so Tunnel::poll_write() answers that case
  // before it gets here.
  const std::size_t size = std::min(data.size(), engine->room(*this));
  if (size == 0) return wait(writers_, waiter, context);
  engine->write(*this, data.first(size));
  return size;
}

std::optional<Result<>> StreamHandle::poll_end(Waiter& waiter, Context& context) {
  waiter.leave();
  auto engine = shared_->lock();
  // Polling again is fine, since end() is asked only while the state is still `body`. Success is
  // tested before failure, so a stream that has sent everything counts as ended even if it fails
  // afterwards.
  if (sending() == Sending::body && !failure()) engine->end(*this);
  if (sending() == Sending::ended) return Result<>();
  if (failure()) return std::unexpected(*failure());
  return wait(writers_, waiter, context);
}

namespace {

// A chunk is a view of `data_`, which the following next() refills, so it is valid only until
// then. An empty chunk is the end.
class ResponseBody final : public http::BodySource {
 public:
  ResponseBody(std::shared_ptr<StreamHandle> stream, async::TaskHandle<http::Result<>> upload)
      : stream_(std::move(stream)), upload_(std::move(upload)) {}

  async::Task<http::Result<http::Chunk>> next() override {
    auto read = co_await async::polled([this](Waiter& waiter, Context& context) {
      return stream_->poll_read(data_, waiter, context);
    });
    // Whatever the reason of a reset, a body without its END_STREAM is not whole.
    if (!read) co_return std::unexpected(http::Error(http::Error::Kind::body, read.error()));
    co_return text::bytes_of(data_);
  }
  http::HeaderMap take_trailers() override { return stream_->take_trailers(); }

 private:
  std::shared_ptr<StreamHandle> stream_;
  std::string data_;
  async::TaskHandle<http::Result<>> upload_;
};

// The two reasons with which a server ends a tunnel that it no longer wants.
bool is_orderly(const Error& error) {
  return error.has_reason(Reason::no_error) || error.has_reason(Reason::cancel);
}

// stream_closed becomes a broken pipe like the two orderly reasons, but poll_source() does not
// take it for a normal end.
std::unexpected<std::error_code> io_failure(const Error& error) {
  if (is_orderly(error) || error.has_reason(Reason::stream_closed))
    return std::unexpected(make_error_code(error::IoKind::broken_pipe));
  return std::unexpected(error.to_code());
}

class Tunnel final : public async::ByteStream {
 public:
  explicit Tunnel(std::shared_ptr<StreamHandle> stream) : stream_(std::move(stream)) {}

  std::optional<platform::Result<std::size_t>> poll_write(Bytes bytes, Waiter& waiter,
                                                          Context& context) noexcept override {
    if (bytes.empty()) return 0;
    auto count = stream_->poll_write(bytes, waiter, context);
    if (!count) return std::nullopt;
    if (!*count) return io_failure(count->error());
    return **count;
  }

  std::optional<platform::Result<>> poll_shutdown(Waiter& waiter,
                                                  Context& context) noexcept override {
    auto ended = stream_->poll_end(waiter, context);
    if (!ended) return std::nullopt;
    // Only no_error passes for a completed shutdown; cancel goes on to io_failure() and becomes a
    // broken pipe.
    if (*ended || ended->error().has_reason(Reason::no_error)) return platform::Result<>();
    return io_failure(ended->error());
  }

 private:
  std::optional<platform::Result<std::size_t>> poll_source(std::span<std::uint8_t> buffer,
                                                           Waiter& waiter,
                                                           Context& context) noexcept override {
    // The stream is asked only when the last piece is used up, because poll_read() refills the
    // string that `unread_` points into. If 10 bytes have arrived and the buffer holds 4, three
    // calls give 4, 4 and 2. At the end `data_` stays empty and the count is 0.
    if (unread_.empty()) {
      auto read = stream_->poll_read(data_, waiter, context);
      if (!read) return std::nullopt;
      if (!*read && is_orderly(read->error())) return 0;
      if (!*read) return io_failure(read->error());
      unread_ = text::bytes_of(data_);
    }
    const std::size_t count = std::min(buffer.size(), unread_.size());
    std::copy_n(unread_.begin(), count, buffer.begin());
    unread_ = unread_.subspan(count);
    return count;
  }

  std::shared_ptr<StreamHandle> stream_;
  std::string data_;
  Bytes unread_;  // of `data_`
};

}  // namespace

std::unique_ptr<http::BodySource> as_body(std::shared_ptr<StreamHandle> stream,
                                          async::TaskHandle<http::Result<>> upload) {
  return std::make_unique<ResponseBody>(std::move(stream), std::move(upload));
}

std::unique_ptr<async::ByteStream> as_byte_stream(std::shared_ptr<StreamHandle> stream) {
  return std::make_unique<Tunnel>(std::move(stream));
}

}  // namespace http2
