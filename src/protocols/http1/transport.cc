/*
 * Gathers the unread bytes at the front of one buffer and reads more behind them, so that a parser
 * finds them in one piece.
 */
#include "http1/transport.h"

#include <algorithm>
#include <cstring>

#include "error/try.h"

namespace http1 {

async::Task<platform::Result<std::size_t>> Transport::fill() {
  const std::size_t kept = unread.size();
  if (kept > 0 && unread.data() != buffer_.data())
    std::memmove(buffer_.data(), unread.data(), kept);
  if (buffer_.size() < kept + read_size_) buffer_.resize(kept + read_size_);
  // The resize may have moved the storage, and a read that fails must leave the kept bytes in
  // view.
  unread = std::span(buffer_).first(kept);

  const std::size_t count = CO_TRY(co_await stream_->read(std::span(buffer_).subspan(kept)));
  unread = std::span(buffer_).first(kept + count);
  if (count >= read_size_) read_size_ = std::min(2 * read_size_, largest_read);
  co_return count;
}

std::unique_ptr<async::ByteStream> Transport::release() && {
  stream_->put_back(unread);
  return std::move(stream_);
}

}  // namespace http1
