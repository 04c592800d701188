/*
 * Streams a file as a request body, in pieces of up to 256 KiB. Each read runs as a blocking call,
 * so that a slow disk does not hold up the other tasks of the thread.
 */
#include "http_client/file_body.h"

#include <vector>

#include "async/blocking.h"

namespace http_client {
namespace {

constexpr std::size_t piece_size = 256 << 10;

class FileSource final : public http::BodySource {
 public:
  explicit FileSource(fs::File file) : reading_(std::make_shared<Reading>(std::move(file))) {}

  async::Task<http::Result<http::Chunk>> next() override {
    auto count = co_await async::blocking(
        [reading = reading_] { return reading->file.read(reading->piece); });
    if (!count) co_return std::unexpected(http::Error(http::Error::Kind::io, count.error()));
    // At the end of the file the count is 0, and the empty chunk ends the body.
    co_return std::span(reading_->piece).first(*count);
  }

 private:
  // A read that has begun goes on when the body is dropped.
  struct Reading {
    fs::File file;
    std::vector<std::uint8_t> piece = std::vector<std::uint8_t>(piece_size);
  };
  std::shared_ptr<Reading> reading_;
};

}  // namespace

http::Body file_body(fs::File file, std::optional<std::uint64_t> size) {
  return http::Body(std::make_unique<FileSource>(std::move(file)), size);
}

}  // namespace http_client
