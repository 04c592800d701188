// Writes the engine's output: control frames first, then new requests, then data, stream by stream.

#include <algorithm>

#include "http2/engine.h"
#include "text/bytes.h"

namespace http2 {
namespace {

using Sending = Stream::Sending;

// Whatever is urgent waits behind no more than this.
constexpr std::size_t write_size = 65536;

}  // namespace

// With a stream window of 100, a larger connection window and buffer, and 40 bytes unsent, there
// is room for 60. The numbers are signed because a stream's window may be below zero; the result
// is then 0.
std::size_t Engine::room(const Stream& stream) const {
  const std::int64_t allowed = std::min(
      {stream.send_window_, send_window_, static_cast<std::int64_t>(config_.max_send_buffer_size)});
  return static_cast<std::size_t>(
      std::max<std::int64_t>(allowed - static_cast<std::int64_t>(stream.unsent()), 0));
}

void Engine::write(Stream& stream, Bytes data) {
  // Sent bytes are cut off only when they are at least half the buffer: 60 sent of 100 go, 40 of
  // 100 stay. This keeps the moving of unsent bytes rare.
  if (stream.sent_ >= stream.unsent()) stream.outgoing_.erase(0, std::exchange(stream.sent_, 0));
  stream.outgoing_ += text::characters_of(data);
  schedule(stream);
}

void Engine::end(Stream& stream) {
  stream.sending_ = Sending::ending;
  // A stream not yet started gets its END_STREAM from start_stream() or, like one with data left,
  // from send_data().
  if (stream.id_ == 0 || stream.unsent() > 0) return;
  write_frame(control_, {FrameType::data, flag::end_stream, stream.id_});  // needs no window
  end_sending(stream);
}

bool Engine::can_start_stream() const {
  return !waiting_.empty() && streams_.size() < max_streams_;
}

bool Engine::wants_to_send() const {
  if (outcome_) return !control_.empty();
  return !control_.empty() || receive_window_.owes_update() || can_start_stream() ||
         (!scheduled_.empty() && send_window_ > 0) || is_finished();
}

void Engine::send(std::string& out) {
  out += control_;
  control_.clear();
  if (outcome_) return;
  if (receive_window_.owes_update()) write_window_update(out, 0, receive_window_.take_increment());
  // The size is checked before each frame, so the last may go beyond write_size. What is left over
  // keeps wants_to_send() true.
  while (can_start_stream() && out.size() < write_size) {
    Stream& stream = *waiting_.front();
    waiting_.pop_front();
    start_stream(stream, out);
  }
  while (!scheduled_.empty() && send_window_ > 0 && out.size() < write_size) {
    // Looked up by ID, as the stream may have ended since it was queued.
    Stream* stream = find(scheduled_.front());
    scheduled_.pop_front();
    if (stream) send_data(*stream, out);
  }
}

void Engine::start_stream(Stream& stream, std::string& out) {
  // The ID is given when the request goes out, since IDs must rise in the order of the frames; the
  // encoder's table needs that same order.
  stream.id_ = next_id_;
  next_id_ += 2;
  stream.send_window_ = initial_send_window_;
  stream.receive_window_ = ReceiveWindow(initial_receive_window_);
  streams_.emplace(stream.id_, &stream);

  const bool has_no_body = stream.sending_ == Sending::ending && stream.unsent() == 0;
  block_.clear();
  encode_request(stream.request_, encoder_, block_);
  write_header_block(out, stream.id_, block_, has_no_body, max_send_frame_size_);
  if (has_no_body) end_sending(stream);
  on_more_window(stream);

  // next_id_ still fits into 32 bits when it passes the largest ID. The stream just started lives
  // on; those still without an ID cannot get one.
  if (next_id_ > largest_stream_id) {
    refusal_ = {.kind = Error::Kind::user, .detail = "stream ID overflowed"};
    fail_streams_above(largest_stream_id, *refusal_);
  }
}

void Engine::send_data(Stream& stream, std::string& out) {
  // Cleared first, so on_more_window() can queue the stream again, at the back: streams take
  // turns, one frame at a time.
  stream.is_scheduled_ = false;
  const std::int64_t size =
      std::min({static_cast<std::int64_t>(std::min(stream.unsent(), max_send_frame_size_)),
                stream.send_window_, send_window_});
  if (size <= 0) return;  // the server has made the window smaller meanwhile
  const auto data =
      std::string_view(stream.outgoing_).substr(stream.sent_, static_cast<std::size_t>(size));
  stream.sent_ += data.size();
  stream.send_window_ -= size;
  send_window_ -= size;

  const bool is_last = stream.sending_ == Sending::ending && stream.unsent() == 0;
  write_frame(out, {FrameType::data, is_last ? flag::end_stream : std::uint8_t{0}, stream.id_},
              data);
  if (is_last) return end_sending(stream);
  on_more_window(stream);
}

void Engine::schedule(Stream& stream) {
  // A stream is queued at most once. The connection's window is left to send(), which keeps the
  // queue until there is some.
  if (stream.is_scheduled_ || stream.unsent() == 0 || stream.send_window_ <= 0) return;
  stream.is_scheduled_ = true;
  scheduled_.push_back(stream.id_);
}

void Engine::on_more_window(Stream& stream) {
  schedule(stream);
  if (stream.sending_ == Sending::body && room(stream) > 0) stream.on_writable();
}

void Engine::end_sending(Stream& stream) {
  stream.sending_ = Sending::ended;
  if (stream.receiving_ == Stream::Receiving::ended) streams_.erase(stream.id_);
  stream.on_writable();
}

}  // namespace http2
