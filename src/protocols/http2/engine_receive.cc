// Handles the frames that the server sends. A handler fails with a connection error; it deals with
// a stream error itself.

#include <algorithm>
#include <limits>

#include "error/try.h"
#include "events/log.h"
#include "http2/engine.h"
#include "text/bytes.h"
#include "text/hex.h"
#include "text/number.h"

namespace http2 {
namespace {

using Receiving = Stream::Receiving;

constexpr std::size_t most_stream_errors = 1024;
// 19 nines are still below 2^64, about 1.8 * 10^19, so a number of this length cannot overflow; 20
// digits could.
constexpr std::size_t longest_length = 19;  // digits
// The limit for one second. Far more than a server needs, and too few to keep a core busy.
constexpr std::size_t most_idle_frames = 10'000;

// Whether a frame may bring a stream forward.
struct IsOfUse {
  bool operator()(const frame::Data& data) const { return !data.data.empty() || data.ends_stream; }
  bool operator()(const frame::Headers& headers) const {
    return !headers.block.status || !headers.block.status->is_informational();
  }
  bool operator()(const frame::WindowUpdate&) const { return true; }
  bool operator()(const auto&) const { return false; }
};

// Empty unless all values are one number.
std::optional<std::uint64_t> parse_length(const std::vector<http::HeaderValue>& values) {
  // Needs at least one value. "5" twice gives 5, "5" and "6" give nothing, and an empty value
  // counts as 0.
  const std::string_view digits = values.front().bytes();
  if (digits.size() > longest_length ||
      std::ranges::count(values, values.front()) != std::ssize(values))
    return std::nullopt;
  return digits.empty() ? 0 : text::parse_natural(digits);
}

}  // namespace

// Takes at most one frame from `input`, so the caller repeats it while it returns true. False
// means that the frame is still incomplete or that the connection is over, be it from before or
// through this frame. `now` is kept for the handlers, which are not given the time.
bool Engine::receive(Bytes& input, async::Instant now) {
  now_ = now;
  if (outcome_) return false;
  auto frame = reader_.next(input);
  if (frame && !*frame) return false;
  const Result<> handled = frame ? handle(**frame) : std::unexpected(frame.error());
  if (!handled) go_away(handled.error());
  return handled.has_value();
}

// An acknowledgement is a type of its own, so it does not pass for the server's first SETTINGS
// either. Idle frames are counted before they are handled, so one too many has no effect of its
// own.
Result<> Engine::handle(Frame& frame) {
  pinger_.on_frame(now_);
  if (!has_server_settings_ && !std::holds_alternative<Settings>(frame))
    return violation("the server's preface is no SETTINGS frame");  // section 3.4
  if (!std::visit(IsOfUse(), frame)) TRY(count_idle_frame());
  return std::visit([this](auto& loaded) { return on_frame(loaded); }, frame);
}

// Counts within a second that starts with the first idle frame after the last such second ran out.
// 10,000 frames pass and the next one ends the connection.
Result<> Engine::count_idle_frame() {
  if (now_ - idle_frames_since_ >= std::chrono::seconds(1)) {
    idle_frames_since_ = now_;
    idle_frames_ = 0;
  }
  if (idle_frames_++ < most_idle_frames) return {};
  return violation("too many frames without content", Reason::enhance_your_calm,
                   "too_many_idle_frames");
}

// ---- Frames of the connection ----

Result<> Engine::on_frame(frame::Ignored) { return {}; }

Result<> Engine::on_frame(const Settings& settings) {
  // From the first SETTINGS on, a server that names no limit has none. Later SETTINGS without a
  // limit leave the former one in place.
  if (!std::exchange(has_server_settings_, true))
    max_streams_ = std::numeric_limits<std::size_t>::max();
  if (auto limit = settings.max_concurrent_streams) max_streams_ = *limit;
  if (auto size = settings.header_table_size) encoder_.set_max_table_size(*size);
  if (auto size = settings.max_frame_size) max_send_frame_size_ = *size;
  if (auto size = settings.initial_window_size) {  // section 6.9.2
    // A stream's window moves by the difference, as bytes already sent still count against it:
    // from 65,535 to 100,000, a stream with 5,000 left gets 39,465. A window may fall below zero
    // this way; schedule() and send_data() then hold the stream back.
    const std::int64_t change = *size - std::exchange(initial_send_window_, *size);
    for (auto [id, stream] : streams_) {
      if (stream->sending_ == Stream::Sending::ended) continue;
      stream->send_window_ += change;
      if (stream->send_window_ > largest_window)
        return violation("initial window overflows a stream's", Reason::flow_control_error);
      on_more_window(*stream);
    }
  }
  write_frame(control_, {FrameType::settings, flag::ack});
  return {};
}

// Our settings bind the server only once it acknowledges them; until then it may send by the old
// ones. Acknowledgements come in the order of the SETTINGS, so the oldest entry is the one meant.
Result<> Engine::on_frame(frame::SettingsAck) {
  if (unacknowledged_.empty()) return violation("received unexpected settings ack");
  const Settings settings = unacknowledged_.front();
  unacknowledged_.pop_front();
  if (auto size = settings.header_table_size) reader_.decoder().queue_size_update(*size);
  if (auto size = settings.initial_window_size) {
    const std::int64_t change = *size - std::exchange(initial_receive_window_, *size);
    for (auto [id, stream] : streams_) {
      stream->receive_window_.change_initial_size(change);
      give_back(*stream, 0);  // a window that has shrunk may owe an update now
    }
  }
  return {};
}

Result<> Engine::on_frame(frame::Ping ping) {
  const std::string_view payload = text::characters_of(ping.payload);
  if (!ping.is_ack) {
    write_frame(control_, {FrameType::ping, flag::ack}, payload);
  } else if (payload != ping_payload) {
    // Once: a server could fill the log with these.
    if (!std::exchange(has_had_stray_pong_, true))
      LOG_WARN("recv PING ack that we never sent: {}", text::to_hex(ping.payload));
  } else if (auto window = pinger_.on_pong(now_)) {
    grow_windows(*window);
  }
  return {};
}

// The connection's window is retargeted at once, as SETTINGS affect only the windows of streams.
// Those change in on_frame(SettingsAck), which needs the entry queued here to match the
// acknowledgement.
void Engine::grow_windows(std::uint32_t size) {
  receive_window_.retarget(size - std::exchange(receive_target_, size));
  unacknowledged_.push_back({.initial_window_size = size});
  write_settings(control_, unacknowledged_.back());
}

// The limit may stay or fall with a further GOAWAY, but not rise. Streams up to last_stream go on;
// those above fail with an error whose initiator is remote, so is_unprocessed() holds for them.
Result<> Engine::on_frame(const frame::GoAway& go_away) {
  if (go_away.last_stream > go_away_limit_)
    return violation("recv_go_away: last_stream_id is above that of the GOAWAY before");
  go_away_limit_ = go_away.last_stream;
  refusal_ = received_go_away_ = Error::go_away(
      go_away.reason, Initiator::remote, std::string(text::characters_of(go_away.debug_data)));
  fail_streams_above(go_away.last_stream, *refusal_);
  return {};
}

// Windows are 64 bits wide, so the sum is exact before it is compared with the limit. An overflow
// on stream 0 ends the connection, on another stream only that stream.
Result<> Engine::on_frame(frame::WindowUpdate update) {
  if (update.stream == 0) {
    send_window_ += update.increment;
    if (send_window_ > largest_window)
      return violation("connection window overflows", Reason::flow_control_error);
    for (auto [id, stream] : streams_) on_more_window(*stream);
    return {};
  }
  // find() gives nothing for idle and for closed streams alike, so idle ones are sorted out first.
  // For a closed one the frame may simply have been under way, and it is ignored.
  if (is_idle_id(update.stream)) return violation("WINDOW_UPDATE on an idle stream");
  Stream* stream = find(update.stream);
  if (!stream || stream->sending_ == Stream::Sending::ended) return {};
  stream->send_window_ += update.increment;
  if (stream->send_window_ > largest_window)
    return stream_error(*stream, "stream window overflows", Reason::flow_control_error);
  on_more_window(*stream);
  return {};
}

// ---- Frames of streams ----

Result<> Engine::on_frame(frame::Reset reset) {
  if (reset.stream == 0) return violation("recv_reset: invalid stream ID 0");
  if (is_idle_id(reset.stream)) return violation("RST_STREAM on an idle stream");
  if (Stream* stream = find(reset.stream))
    fail(*stream, Error::reset(reset.reason, Initiator::remote));
  return {};
}

Result<> Engine::on_frame(frame::BadPriority priority) {
  if (Stream* stream = find(priority.stream))
    return stream_error(*stream, "PRIORITY invalid dependency ID");
  // An idle stream cannot be reset (section 6.4).
  if (is_idle_id(priority.stream)) return violation("PRIORITY invalid dependency ID");
  return {};
}

// HEADERS or DATA.
Result<> Engine::on_frame_for_absent(StreamId id) {
  // A stream that we reset lately may still get frames sent before the server knew; these are
  // dropped without an answer. Other closed streams are answered with RST_STREAM.
  if (is_idle_id(id)) return violation("stream not found; id=" + std::to_string(id));
  if (std::ranges::count(recently_reset_, id, &ResetStream::id) == 0) {
    LOG_DEBUG("frame for old stream={}, sending STREAM_CLOSED", id);
    send_reset(id, Reason::stream_closed);
  }
  return {};
}

Result<> Engine::on_frame(frame::Headers& headers) {
  Stream* stream = find(headers.stream);
  if (!stream) return on_frame_for_absent(headers.stream);
  if (headers.block.is_malformed) return stream_error(*stream, "malformed header block");
  if (headers.block.is_over_size) return stream_error(*stream, "recv_headers: frame is over size");
  return stream->receiving_ == Receiving::head ? on_response(*stream, headers)
                                               : on_trailers(*stream, headers);
}

Result<> Engine::on_response(Stream& stream, frame::Headers& headers) {
  HeaderBlock& block = headers.block;
  if (!block.status) return stream_error(stream, "recv_headers: no status");
  const http::StatusCode status = *block.status;
  // receiving_ stays at head, so the next HEADERS is again taken for a response and not for
  // trailers.
  if (status.is_informational()) {
    if (headers.ends_stream) return stream_error(stream, "recv_headers: no final response");
    return {};
  }
  const http::Method& method = stream.request_.method;
  const auto& lengths = block.headers.values("content-length");
  const bool is_tunnel = method == http::Method::connect() && status == 200;
  if (method == http::Method::head()) {
    // A response to HEAD has no content whatever its content-length says, so a single byte of DATA
    // is an overflow.
    stream.content_left_ = 0;
  } else if (!lengths.empty() && !is_tunnel) {
    stream.content_left_ = parse_length(lengths);
    // A bad number fails even for 204 and 304; only then is the length dropped. An empty optional
    // compares as less than 0, so without a known length the checks here and in on_trailers()
    // pass.
    if (!stream.content_left_) return stream_error(stream, "could not parse content-length");
    // Responses with these codes tell the length of content that is not sent (section 8.1.1).
    if (status == 204 || status == 304) stream.content_left_.reset();
    if (headers.ends_stream && stream.content_left_ > 0)
      return stream_error(stream, "recv_headers with END_STREAM: content-length is not zero");
  }
  stream.response = {
      .status = status, .version = http::Version::http_2, .headers = std::move(block.headers)};
  stream.receiving_ = Receiving::body;
  if (headers.ends_stream) end_receiving(stream);
  stream.on_readable();
  return {};
}

Result<> Engine::on_trailers(Stream& stream, frame::Headers& headers) {
  if (!headers.ends_stream) return stream_error(stream, "recv_headers: trailers frame was not EOS");
  // Reached when the response has ended but our request has not, as the stream is then still in
  // streams_.
  if (stream.receiving_ == Receiving::ended) return violation("recv_close: in unexpected state");
  if (headers.block.has_pseudo_headers()) return stream_error(stream, "pseudo-header in trailers");
  if (stream.content_left_ > 0)
    return stream_error(stream, "recv_trailers: content-length is not zero");
  stream.trailers = std::move(headers.block.headers);
  end_receiving(stream);
  stream.on_readable();
  return {};
}

Result<> Engine::on_frame(const frame::Data& data) {
  Stream* stream = find(data.stream);
  if (stream && stream->receiving_ != Receiving::body) return violation("unexpected DATA frame");
  if (!stream) TRY(on_frame_for_absent(data.stream));
  // Charged even if the stream is gone, since the server has counted the bytes too. Without the
  // release below, such bytes would shrink the connection's window for good. on_data() returns
  // success after a stream error, hence the look at failure_.
  if (!receive_window_.consume(data.flow_size))
    return violation("DATA beyond the connection's window", Reason::flow_control_error);
  pinger_.on_data(data.flow_size, now_);
  if (stream) TRY(on_data(*stream, data));
  if (!stream || stream->failure_) receive_window_.release(data.flow_size);  // nobody will read it
  return {};
}

Result<> Engine::on_data(Stream& stream, const frame::Data& data) {
  if (!stream.receive_window_.consume(data.flow_size))
    return stream_error(stream, "DATA beyond the stream's window", Reason::flow_control_error);
  // With a content-length of 10, DATA of 4 bytes leaves 6; then 7 more are an overflow, and an end
  // with 6 left is an underflow.
  if (auto& left = stream.content_left_) {
    if (data.data.size() > *left) return stream_error(stream, "recv_data: content-length overflow");
    *left -= data.data.size();
    if (data.ends_stream && *left > 0)
      return stream_error(stream, "recv_data: content-length underflow");
  }
  stream.incoming_ += text::characters_of(data.data);
  if (data.ends_stream) end_receiving(stream);
  give_back(stream, data.flow_size - data.data.size());  // the padding
  stream.on_readable();
  return {};
}

void Engine::end_receiving(Stream& stream) {
  // Whichever side ends second, here or in end_sending(), takes the stream out of streams_, which
  // also makes room for a waiting one. Only the pointer goes; callers still use the Stream
  // afterwards.
  stream.receiving_ = Receiving::ended;
  if (stream.sending_ == Stream::Sending::ended) streams_.erase(stream.id_);
}

Result<> Engine::stream_error(Stream& stream, std::string_view what, Reason reason) {
  LOG_DEBUG("stream error {} -- {}; stream={};", to_debug(reason), what, stream.id_);
  // 1,024 stream errors pass and the next one ends the connection. Up to then the result is
  // success, so a caller that needs to know looks at failure_.
  if (stream_errors_++ == most_stream_errors) {
    LOG_WARN("reset_on_recv_stream_err; locally-reset streams reached limit ({})",
             most_stream_errors);
    return violation("too many stream errors", Reason::enhance_your_calm,
                     "too_many_internal_resets");
  }
  send_reset(stream.id_, reason);
  fail(stream, Error::reset(reason, Initiator::library));
  return {};
}

}  // namespace http2
