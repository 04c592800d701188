/*
 * Reads and writes messages behind an 8-byte length, keeping enough state that a dropped call can
 * be followed by another. The reader remembers in length_ a header it has consumed until the
 * message is read too; the writer keeps the frame and the count of bytes sent until all have gone.
 * next_length() may be called before read_framed(), or left out, since read_framed() calls it
 * itself.
 */
#include "ipc_socket/framing.h"

#include <array>

#include "async/time.h"
#include "error/try.h"
#include "events/log.h"
#include "text/bytes.h"

namespace ipc_socket {

using namespace std::chrono_literals;

namespace {

constexpr std::size_t header_size = 8;
// With pauses of 10, 20, 40, 80 and 160 ms, a lack of buffer space is borne for about 310 ms in
// one call before the error is returned.
constexpr int most_retries = 5;

bool is_end(const std::error_code& error) { return error == error::IoKind::unexpected_end; }

}  // namespace

async::Task<error::IoResult<std::size_t>> FramedRead::next_length(std::size_t limit) {
  if (!length_) {
    // Most messages are short, and come with their header in one call to the system.
    std::array<std::uint8_t, 512> ahead;
    auto count = co_await stream_->read(ahead);
    if (!count && !is_end(count.error())) co_return std::unexpected(count.error());
    if (count.value_or(0) == 0) co_return 0;
    // Everything goes back, header included, before the next suspension: a task dropped there
    // would otherwise take the bytes with it.
    stream_->put_back(std::span(ahead).first(*count));

    std::array<std::uint8_t, header_size> header;
    if (auto read = co_await stream_->read_exact(header); !read) {
      if (is_end(read.error())) co_return 0;
      co_return std::unexpected(read.error());
    }
    length_ = 0;
    // From the last byte down: 02 01 and six zeros give 0x01 << 8 | 0x02, which is 258.
    for (std::size_t i = header_size; i-- > 0;) *length_ = *length_ << 8 | header[i];
  }
  if (*length_ > limit) {
    LOG_ERROR("Received too big ipc message").with("length", *length_);
    co_return std::unexpected(error::IoError(
        error::IoKind::other,
        "The client received a unexpected large response over IPC. If records are being fetched "
        "via CLI, it is recommended you reduce the page size using the --per-page flag."));
  }
  co_return *length_;
}

async::Task<error::IoResult<std::size_t>> FramedRead::read_framed(std::span<char> buffer) {
  std::size_t length = CO_TRY(co_await next_length(buffer.size()));
  CO_TRY(co_await stream_->read_exact(text::writable_bytes_of(buffer.first(length))));
  // Only now: if the read above is dropped, the next call still knows the length and does not take
  // message bytes for a header.
  length_.reset();
  co_return length;
}

std::vector<std::uint8_t> FramedWrite::frame(std::string_view message) {
  std::vector<std::uint8_t> frame;
  frame.reserve(header_size + message.size());
  for (std::size_t i = 0; i < header_size; ++i) {
    frame.push_back(static_cast<std::uint8_t>(std::uint64_t{message.size()} >> (8 * i)));
  }
  frame.insert(frame.end(), message.begin(), message.end());
  return frame;
}

async::Task<error::IoResult<>> FramedWrite::write(std::vector<std::uint8_t> frame) {
  // frame_ may be replaced only once it is sent; otherwise the peer would count the new header as
  // part of the old message.
  CO_TRY(co_await finish_frame());
  frame_ = std::move(frame);
  co_return co_await finish_frame();
}

async::Task<error::IoResult<>> FramedWrite::finish_frame() {
  auto pause = 10ms;
  for (int retries = 0; written_ < frame_.size();) {
    auto written = co_await async::polled([this](async::Waiter& waiter, async::Context& context) {
      return stream_->poll_write(std::span(frame_).subspan(written_), waiter, context);
    });
    if (written) {
      written_ += *written;
    } else if (written.error() == std::errc::no_buffer_space && retries++ < most_retries) {
      LOG_DEBUG("IPC pipe full; backing off");
      co_await async::sleep(pause);
      pause *= 2;
    } else {
      // The unsent rest stays in frame_, and the next write begins with it.
      co_return std::unexpected(written.error());
    }
  }
  frame_ = {};
  written_ = 0;
  co_return {};
}

FramedDuplex split_framed_duplex(async::UnixStream stream) {
  auto shared = std::make_shared<async::UnixStream>(std::move(stream));
  return {FramedRead(shared), FramedWrite(shared)};
}

}  // namespace ipc_socket
