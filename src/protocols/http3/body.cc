/*
 * Fits the reader and the writer of a request's stream to the general interfaces: a response body
 * that is checked against its length, a two-way byte stream for an accepted CONNECT, and a loop
 * that pushes a request body into the writer. In all three an empty chunk marks the end. The two
 * adapters keep the current chunk as a member, because the bytes they hand out or copy from belong
 * to it.
 */
#include "http3/body.h"

#include "error/io_error.h"
#include "events/log.h"
#include "http3/fields.h"
#include "metrics/registry.h"

namespace http3 {
namespace {

using corvel_async::BodyChunk;
using corvel_async::SendRequestError;

class ResponseSource final : public http::BodySource {
 public:
  ResponseSource(corvel_async::RequestStream stream, std::optional<std::uint64_t> size)
      : stream_(std::move(stream)), left_(size) {}

  async::Task<http::Result<http::Chunk>> next() override {
    auto chunk = co_await stream_.response.next();
    if (!chunk) co_return std::unexpected(http::Error(http::Error::Kind::body, chunk.error()));
    chunk_ = std::move(*chunk);
    // With a known length, the end is right only when nothing is left, and a chunk may not be
    // larger than what is left. If 3 is announced and "hi" comes, 1 is left and the end fails; if
    // 1 is announced, the chunk of 2 fails at once.
    if (left_ && (chunk_.size() == 0 ? *left_ != 0 : chunk_.size() > *left_)) {
      stream_.response.abort();
      co_return std::unexpected(
          http::Error(http::Error::Kind::body, "the body is not as long as announced"));
    }
    if (left_) *left_ -= chunk_.size();
    co_return chunk_.bytes();
  }

  http::HeaderMap take_trailers() override {
    // Trailers that cannot be turned into headers count as none, rather than failing the response.
    return from_fields(stream_.response.take_trailers()).value_or(http::HeaderMap());
  }

 private:
  corvel_async::RequestStream stream_;
  std::optional<std::uint64_t> left_;
  BodyChunk chunk_;
};

class UpgradedStream final : public async::ByteStream {
 public:
  UpgradedStream(corvel_async::ResponseReader reader, corvel_async::BodyWriter writer)
      : reader_(std::move(reader)), writer_(std::move(writer)) {}

 private:
  using Size = platform::Result<std::size_t>;

  std::optional<Size> poll_source(std::span<std::uint8_t> buffer, async::Waiter& waiter,
                                  async::Context& context) noexcept override {
    // A new chunk is fetched only when the old one is used up, since replacing `chunk_` would
    // leave `unread_` pointing at bytes that are gone.
    if (unread_.empty()) {
      auto next = reader_.poll_chunk(waiter, context);
      if (!next) return std::nullopt;
      if (!*next) {
        bool is_reset = next->error().kind == SendRequestError::StreamReset;
        return std::unexpected(make_error_code(is_reset ? std::errc::connection_reset
                                                        : std::errc::connection_aborted));
      }
      chunk_ = std::move(**next);
      unread_ = chunk_.bytes();
    }
    std::size_t size = std::min(buffer.size(), unread_.size());
    std::copy_n(unread_.begin(), size, buffer.begin());
    unread_ = unread_.subspan(size);
    // Lets the chunk go as soon as it is copied out instead of keeping it until the next read,
    // which may be long in coming.
    if (unread_.empty()) chunk_ = {};
    return size;
  }

  std::optional<Size> poll_write(std::span<const std::uint8_t> bytes, async::Waiter& waiter,
                                 async::Context& context) noexcept override {
    auto written = writer_.poll_write(bytes, waiter, context);
    if (!written) return std::nullopt;
    if (!*written) return std::unexpected(make_error_code(std::errc::broken_pipe));
    return **written;
  }

  std::optional<platform::Result<>> poll_shutdown(async::Waiter&,
                                                  async::Context&) noexcept override {
    // Done on the first poll, without the waiter, whereas the HTTP/2 tunnel waits until its data
    // has left.
    writer_.finish();
    return platform::Result<>();
  }

  corvel_async::ResponseReader reader_;
  corvel_async::BodyWriter writer_;
  BodyChunk chunk_;
  octets::Bytes unread_;  // of it
};

void count_send(std::string_view result) {
  // Looked up on the first call only; later calls reuse the reference.
  static auto& sends = metrics::registry("sendrel").counters("http_body_sends",
                                                             "Http body transmissions", {"result"});
  sends.with({result}).increment();
}

}  // namespace

http::Body response_body(corvel_async::RequestStream stream, std::optional<std::uint64_t> size) {
  // The length goes to both: the source enforces it while reading, and the Body can tell it
  // beforehand.
  return http::Body(std::make_unique<ResponseSource>(std::move(stream), size), size);
}

std::unique_ptr<async::ByteStream> upgraded_stream(corvel_async::ResponseReader reader,
                                                   corvel_async::BodyWriter writer) {
  return std::make_unique<UpgradedStream>(std::move(reader), std::move(writer));
}

async::Task<> send_http_body(http::Body body, corvel_async::BodyWriter writer) {
  while (true) {
    auto chunk = co_await body.next();
    // A body that fails must not look finished to the peer, so the writer is aborted, not
    // finished.
    if (!chunk) {
      LOG_DEBUG("Received error when sending or receiving HTTP body").with("error", chunk.error());
      count_send("upstreamerror");
      co_return writer.abort();
    }
    if (chunk->empty()) break;
    // The writer may take only a part: of 5 bytes it may accept 3, and the loop then offers the
    // other 2. If it fails, the function returns without counting anything.
    for (http::Chunk rest = *chunk; !rest.empty();) {
      auto written = co_await writer.write(rest);
      if (!written) co_return;
      rest = rest.subspan(*written);
    }
  }
  // Trailers are asked for only after the empty chunk, when the body is over.
  writer.finish(body.trailers().empty() ? std::nullopt : std::optional(to_fields(body.trailers())));
  count_send("success");
}

}  // namespace http3
