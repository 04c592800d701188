// The frames that the streams send, and what their acknowledgement or loss leads to. No frame is
// sent again as it was: a loss puts back the reason for it (RFC 9000 section 13.3).

#include <algorithm>

#include "corvel_streams/streams.h"

namespace corvel_streams {

using corvel_wire::FrameSink;
using Move = MoveObserver::Move;

namespace {

constexpr std::array kinds = {StreamKind::bidi, StreamKind::uni};

// Requests that do not fit stay for the next packet.
template <class Requests>
void place_all(Requests& requests, FrameSink& sink) {
  std::erase_if(requests, [&](const auto& request) { return sink.place(request.second); });
}

}  // namespace

// A DATA_BLOCKED noted within a second of the last one stays noted and becomes due later.
bool Streams::data_blocked_is_due(Instant now) const {
  return data_blocked_at_ &&
         (!data_blocked_sent_at_ || now - *data_blocked_sent_at_ > std::chrono::seconds(1));
}

// Has to cover each reason on which place_control_frames() acts, since a frame without its reason
// here would not be announced; the tests compare the two.
bool Streams::has_control_frames(Instant now) const {
  for (StreamKind kind : kinds) {
    const StreamCounts& counts = map_.counts(kind);
    if (counts.should_send_max_streams() || counts.should_send_streams_blocked()) return true;
  }
  return flow_.should_update(unread()) || max_data_wanted_ || max_data_repeat_wanted_ ||
         data_blocked_is_due(now) || !window_update_ids_.empty() || !stop_requests_.empty() ||
         !reset_requests_.empty() || !blocked_limits_.empty();
}

// Stream windows come before MAX_DATA because a grown one raises the connection's window, which
// the MAX_DATA in the same call can then grant.
void Streams::place_control_frames(FrameSink& sink, Instant now, Duration rtt) {
  place_stream_limits(sink, now);
  place_window_updates(sink, now, rtt);
  place_max_data(sink, now, rtt);
  place_all(stop_requests_, sink);
  place_all(reset_requests_, sink);
  place_all(blocked_limits_, sink);
}

void Streams::place_stream_limits(FrameSink& sink, Instant now) {
  for (StreamKind kind : kinds) {
    StreamCounts& counts = map_.counts(kind);
    // With an initial limit of 4, two streams opened and over make the next limit 6, and 4 - 2 <=
    // 4 / 2 makes it due. The limit changes only once the frame is placed.
    if (counts.should_send_max_streams() &&
        sink.place(frame::MaxStreams{kind, counts.local_limit_next})) {
      counts.local_limit = counts.local_limit_next;
      counts.max_streams_lost = false;
    }
  }
  if (data_blocked_is_due(now) && sink.place(frame::DataBlocked{*data_blocked_at_})) {
    data_blocked_at_.reset();
    data_blocked_sent_at_ = now;
  }
  for (StreamKind kind : kinds) {
    StreamCounts& counts = map_.counts(kind);
    if (counts.should_send_streams_blocked() &&
        sink.place(frame::StreamsBlocked{kind, *counts.refused_at_limit})) {
      counts.reported_at_limit = counts.refused_at_limit;
    }
  }
}

void Streams::request_window_update(std::uint64_t id) {
  // The ids stay sorted and unique, so a stream gets one frame however often it asks.
  const auto place = std::ranges::lower_bound(window_update_ids_, id);
  if (place == window_update_ids_.end() || *place != id) window_update_ids_.insert(place, id);
}

// A stream's window grows only while little is unread on all streams together. A Mac with many
// paused downloads then holds no more for each of them than its window at that time.
//
// Here and below a copy is tuned: a frame that does not fit must not double the window each time.
void Streams::place_window_updates(FrameSink& sink, Instant now, Duration rtt) {
  std::erase_if(window_update_ids_, [&](std::uint64_t id) {
    Stream* stream = map_.get(id);
    if (!stream) return true;
    FlowControl tuned = stream->recv.flow();
    // After a loss the window may still be more than half open; the frame then repeats the grant
    // without growth.
    if (!stream->recv.has_final_size() && tuned.should_update() &&
        unread() < settings_.connection_window_ceiling) {
      tuned.autotune_window(now, rtt);
    }
    if (!sink.place(frame::MaxStreamData{id, tuned.max_data_next()})) return false;
    tuned.on_update_sent(now);
    stream->recv.flow() = tuned;
    // A stream window of 2000 asks for at least 3000 on the connection, so that one fast stream is
    // not held up by the shared limit.
    flow_.ensure_window_lower_bound(tuned.window() + tuned.window() / 2);
    return true;
  });
}

void Streams::place_max_data(FrameSink& sink, Instant now, Duration rtt) {
  // A loss alone leads to a newly computed limit but not to a larger window.
  if (max_data_wanted_ || flow_.should_update(unread())) {
    FlowControl tuned = flow_;
    if (tuned.should_update(unread())) tuned.autotune_window(now, rtt);
    if (sink.place(frame::MaxData{tuned.max_data_next(unread())})) {
      tuned.on_update_sent(now, unread());
      flow_ = tuned;
      max_data_wanted_ = max_data_repeat_wanted_ = false;
    }
  }
  // The limit is repeated unchanged, and the time holds back further answers for a second.
  if (max_data_repeat_wanted_ && sink.place(frame::MaxData{flow_.max_data()})) {
    max_data_repeat_wanted_ = false;
    max_data_repeated_at_ = now;
  }
}

std::optional<StreamPiece> Streams::write_stream_frame(WritableBytes& out) {
  Stream* stream = map_.flushable.first();
  if (!stream) return std::nullopt;
  SendBuffer& buffer = stream->send;
  const std::size_t header = corvel_wire::stream_header_len(stream->id, buffer.off_front());
  // A frame needs room for one byte of data unless it only carries the end of the stream. Nothing
  // has been emitted yet, so the stream stays queued.
  if (out.size() < header + (buffer.empty_fin_next() ? 0 : 1)) {
    map_.flushable.requeue(*stream);
    return std::nullopt;
  }

  // The data goes behind the space kept for the header, which is written afterwards because emit()
  // decides size and fin.
  const Piece piece = buffer.emit(out.subspan(header));
  corvel_wire::encode_stream_header(stream->id, piece.offset, piece.size, piece.fin, out);
  out = out.subspan(header + piece.size);
  // tx_data_ stays, as it counted the bytes when the application handed them over.
  tx_buffered_ -= piece.size;
  buffer.is_flushable() ? map_.flushable.requeue(*stream) : map_.flushable.remove(*stream);
  return StreamPiece{stream->id, piece};
}

void Streams::on_acked(const StreamPiece& sent) {
  observe(sent.stream_id, {sent.piece.offset, sent.piece.size}, Move::dropped);
  Stream* stream = map_.get(sent.stream_id);
  if (!stream || stream->send.is_abandoned()) return;
  const std::uint64_t was_pending = stream->send.pending();
  // The piece may have been declared lost and be waiting to go again; its late acknowledgement
  // then lowers what is pending.
  stream->send.on_acked(sent.piece);
  tx_buffered_ -= was_pending - stream->send.pending();
  if (!stream->send.is_flushable()) map_.flushable.remove(*stream);
  map_.collect_if_over(*stream);
}

void Streams::on_acked(const frame::ResetStream& sent) {
  if (Stream* stream = map_.get(sent.stream_id)) map_.collect_if_over(*stream);
}

bool Streams::on_lost(const StreamPiece& sent) {
  Stream* stream = map_.get(sent.stream_id);
  // RESET_STREAM has taken the place of the data, so nothing is sent again.
  if (!stream || stream->send.is_abandoned()) {
    observe(sent.stream_id, {sent.piece.offset, sent.piece.size}, Move::dropped);
    return false;
  }
  const std::uint64_t was_pending = stream->send.pending();
  stream->send.on_lost(sent.piece);
  tx_buffered_ += stream->send.pending() - was_pending;
  if (stream->send.is_flushable()) map_.flushable.insert(*stream);
  return true;
}

void Streams::on_lost(const frame::ResetStream& sent) { reset_requests_[sent.stream_id] = sent; }

void Streams::on_lost(const frame::StopSending& sent) {
  const Stream* stream = map_.get(sent.stream_id);
  if (stream && !stream->recv.is_finished()) stop_requests_[sent.stream_id] = sent;
}

// Just the need is noted; place_max_data() works out the limit afresh, so it may exceed the lost
// one.
void Streams::on_lost(const frame::MaxData&) { max_data_wanted_ = true; }

void Streams::on_lost(const frame::MaxStreamData& sent) {
  if (map_.get(sent.stream_id)) request_window_update(sent.stream_id);
}

void Streams::on_lost(const frame::MaxStreams& sent) {
  map_.counts(sent.kind).max_streams_lost = true;
}

void Streams::on_lost(const frame::StreamsBlocked& sent) {
  auto& reported = map_.counts(sent.kind).reported_at_limit;
  // If a later limit has been reported since, the lost frame is out of date.
  if (reported == sent.limit) reported.reset();
}

}  // namespace corvel_streams
