// The life of the connection and of its streams.

#include "http2/engine.h"

#include <algorithm>
#include <vector>

#include "error/io_error.h"

namespace http2 {
namespace {

constexpr std::chrono::seconds reset_memory(30);
constexpr std::size_t most_unsent_answers = 65536;

}  // namespace

Engine::Engine(const Config& config, async::Instant now)
    : config_(config),
      now_(now),
      reader_(config.max_frame_size, config.max_header_list_size),
      pinger_(config, now),
      control_(preface),
      max_streams_(config.initial_max_send_streams),
      receive_target_(config.initial_connection_window) {
  unacknowledged_.push_back({.header_table_size = config.header_table_size,
                             .enable_push = 0,
                             .max_concurrent_streams = config.max_concurrent_streams,
                             .initial_window_size = config.initial_stream_window,
                             .max_frame_size = config.max_frame_size,
                             .max_header_list_size = config.max_header_list_size});
  write_settings(control_, unacknowledged_.back());
  receive_window_.retarget(receive_target_ - default_window);
}

// ---- The connection ----

void Engine::advance(async::Instant now) {
  now_ = now;
  if (outcome_) return;
  while (!recently_reset_.empty() && now - recently_reset_.front().at > reset_memory)
    recently_reset_.pop_front();
  if (pinger_.has_expired(now)) return abort({.kind = Error::Kind::keep_alive});
  if (is_finished()) return go_away(Error::go_away(Reason::no_error, Initiator::library));
  if (pinger_.take_ping(now, is_idle())) write_frame(control_, {FrameType::ping}, ping_payload);
}

bool Engine::wants_input() const { return !outcome_ && control_.size() < most_unsent_answers; }

void Engine::receive_end() {
  if (outcome_) return;
  constexpr auto broken_pipe = error::IoKind::broken_pipe;
  if (!refusal_) refusal_ = Error::io(broken_pipe, "connection closed because of a broken pipe");
  close(Error::io(broken_pipe, "stream closed because of a broken pipe"), {});
}

void Engine::abort(Error error) {
  if (outcome_) return;
  control_.clear();
  close(error, std::unexpected(error));
}

void Engine::go_away(Error error) {
  write_go_away(control_, 0, error.reason, error.detail);  // the server opens no streams
  close(error, error.reason == Reason::no_error ? Result<>() : std::unexpected(error));
}

void Engine::close(const Error& for_streams, Result<> outcome) {
  fail_streams_above(0, for_streams);
  if (!refusal_) refusal_ = for_streams;
  // An error in the server's GOAWAY explains whatever came after.
  if (received_go_away_ && received_go_away_->reason != Reason::no_error)
    outcome = std::unexpected(*received_go_away_);
  outcome_ = std::move(outcome);
}

// ---- Streams ----

Stream* Engine::find(StreamId id) const {
  auto found = streams_.find(id);
  return found == streams_.end() ? nullptr : found->second;
}

Result<> Engine::open(Stream& stream, http::RequestHead request) {
  if (refusal_) return std::unexpected(*refusal_);
  stream.request_ = std::move(request);
  waiting_.push_back(&stream);
  return {};
}

void Engine::release(Stream& stream) {
  reset(stream, Reason::cancel);
  receive_window_.release(stream.incoming_.size());
  stream.incoming_.clear();
}

void Engine::reset(Stream& stream, Reason reason) {
  if (stream.id_ == 0) {
    if (std::erase(waiting_, &stream) == 0) return;
  } else {
    if (!streams_.contains(stream.id_)) return;
    send_reset(stream.id_, reason);
  }
  fail(stream, Error::reset(reason, Initiator::user));
}

void Engine::send_reset(StreamId id, Reason reason) {
  write_reset(control_, id, reason);
  if (recently_reset_.size() < config_.max_concurrent_reset_streams)
    recently_reset_.push_back({id, now_});
}

void Engine::fail(Stream& stream, Error error) {
  streams_.erase(stream.id_);
  stream.failure_ = std::move(error);
  stream.outgoing_ = {};
  stream.sent_ = 0;
  stream.on_readable();
  stream.on_writable();
}

void Engine::fail_streams_above(StreamId last, const Error& error) {
  std::vector<Stream*> failing(waiting_.begin(), waiting_.end());
  waiting_.clear();
  for (auto [id, stream] : streams_) {
    if (id > last) failing.push_back(stream);
  }
  for (Stream* stream : failing) fail(*stream, error);
}

void Engine::read(Stream& stream, std::string& data) {
  data.clear();
  data.swap(stream.incoming_);
  give_back(stream, data.size());
}

void Engine::give_back(Stream& stream, std::size_t size) {
  receive_window_.release(size);
  stream.receive_window_.release(size);
  if (stream.receiving_ == Stream::Receiving::body && !stream.failure_ &&
      stream.receive_window_.owes_update()) {
    write_window_update(control_, stream.id_, stream.receive_window_.take_increment());
  }
}

}  // namespace http2
