/*
 * Gives bytes in memory and streamed bodies the same reading interface. Whether source_ is set
 * decides between them: memory comes as one whole chunk, a source is asked chunk by chunk. The
 * final answer is kept in end_ and repeated, so the source is not asked again after its end or a
 * failure.
 */
#include "http/body.h"

#include "error/try.h"
#include "text/bytes.h"

namespace http {

Body::Body(std::string bytes)
    : bytes_(std::make_shared<const std::string>(std::move(bytes))), size_(bytes_->size()) {}

Body::Body(std::span<const std::uint8_t> bytes) : Body(std::string(text::characters_of(bytes))) {}

Body::Body(std::unique_ptr<BodySource> source, std::optional<std::uint64_t> size)
    : source_(std::move(source)), size_(size) {}

std::optional<Chunk> Body::in_memory() const {
  if (source_) return std::nullopt;
  return bytes_ ? text::bytes_of(*bytes_) : Chunk();
}

std::optional<Body> Body::copy() const {
  if (source_) return std::nullopt;
  Body same;
  // Shares the bytes but not end_, so the copy reads from the start even if this body was already
  // read.
  same.bytes_ = bytes_;
  same.size_ = size_;
  return same;
}

async::Task<Result<Chunk>> Body::next() {
  if (end_) co_return *end_;
  if (!source_) {
    // Set before the content is returned, so that the next call reports the end.
    end_ = Chunk();
    co_return *in_memory();
  }
  Result<Chunk> chunk = co_await source_->next();
  if (!chunk || chunk->empty()) {
    end_ = chunk;
    trailers_ = source_->take_trailers();
  }
  co_return chunk;
}

async::Task<Result<std::string>> Body::read_to_end(std::size_t limit) {
  std::string all;
  for (;;) {
    const Chunk chunk = CO_TRY(co_await next());
    if (chunk.empty()) co_return all;
    // all never exceeds limit, so the subtraction cannot wrap. With a limit of 10 and 8 bytes
    // held, a chunk of 3 fails.
    if (chunk.size() > limit - all.size()) {
      co_return std::unexpected(
          Error(Error::Kind::body, "body is larger than " + std::to_string(limit) + " bytes"));
    }
    all += text::characters_of(chunk);
  }
}

Result<> AnnouncedLength::count(Chunk chunk) {
  if (!left_) return {};
  constexpr auto aborted = Error::Kind::body_write_aborted;
  if (chunk.size() > *left_)
    return std::unexpected(Error(aborted, "body is longer than announced"));
  // An empty chunk means the end: with 5 announced and 3 counted, it fails with 2 bytes still
  // expected.
  if (chunk.empty() && *left_ > 0) {
    return std::unexpected(
        Error(aborted, "early end, expected " + std::to_string(*left_) + " more bytes"));
  }
  *left_ -= chunk.size();
  return {};
}

}  // namespace http
