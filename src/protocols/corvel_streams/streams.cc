// The application's side.

#include "corvel_streams/streams.h"

#include <algorithm>
#include <cmath>

namespace corvel_streams {

using Move = MoveObserver::Move;

Streams::Streams(BlockPool& pool, const Settings& settings,
                 const corvel_wire::TransportParams& local)
    : settings_(settings),
      map_(pool, settings.is_server, local, settings.stream_window_ceiling),
      flow_(local.initial_max_data, settings.connection_window_ceiling) {}

// The new credit reaches send() only through the next update_tx_cap(), because tx_cap_ is not
// recomputed here.
void Streams::set_peer_params(const corvel_wire::TransportParams& peer) {
  max_tx_data_ = peer.initial_max_data;
  map_.set_peer_params(peer);
}

// Takes the smaller of the peer's credit and the free congestion window, then multiplies it by the
// scale and rounds up: a window of 101 at scale 2.5 gives 253. The result replaces tx_cap_, which
// send() counts down in between.
void Streams::update_tx_cap(std::size_t cwnd_available) {
  const std::uint64_t credit = tx_credit();
  tx_cap_ = std::min<std::uint64_t>(credit, cwnd_available);
  if (settings_.send_capacity_scale == 1.0) return;
  // No factor lifts the peer's limit.
  const double scaled = std::ceil(static_cast<double>(tx_cap_) * settings_.send_capacity_scale);
  // The comparison also turns a NaN or negative product into zero, which the cast to an unsigned
  // integer could not take.
  const double limited = scaled > 0 ? std::min(scaled, static_cast<double>(credit)) : 0;
  // A credit beyond 2^53 may round up as a double, so the limit is applied once more in integers.
  tx_cap_ = std::min(credit, static_cast<std::uint64_t>(limited));
}

Result<Stream*> Streams::open(std::uint64_t id) {
  auto stream = map_.get_or_create(id, true);
  if (!stream && stream.error() == Error::StreamLimit && settings_.track_peer_stream_limit) {
    StreamCounts& counts = map_.counts(kind_of(id));
    // Refusals at one limit lead to one STREAMS_BLOCKED, because it is due only while this exceeds
    // reported_at_limit; an empty reported_at_limit is below any number.
    counts.refused_at_limit = counts.peer_limit;
  }
  return stream;
}

// The stream may be gone after an error.
Result<> Streams::refuse_if_stopped(Stream& stream) {
  const auto code = stream.send.stop_code();
  if (!code) return {};
  map_.collect_if_over(stream);
  return fail(Error::StreamStopped, *code);
}

void Streams::note_blocked(Stream& stream) {
  const std::uint64_t limit = stream.send.send_limit();
  // blocked_at remembers the limit after the queued frame has left, so further calls at that limit
  // queue nothing until send() clears it.
  if (std::exchange(stream.blocked_at, limit) != limit) {
    blocked_limits_[stream.id] = {stream.id, limit};
  }
}

Result<std::size_t> Streams::send(std::uint64_t id, Bytes data, bool fin) {
  if (!map_.can_send(id)) return fail(Error::InvalidStreamState, id);
  // Only the peer's credit counts here: data that just the congestion window holds back must not
  // cause a DATA_BLOCKED.
  if (tx_credit() < data.size()) data_blocked_at_ = max_tx_data_;
  const auto opened = open(id);
  if (!opened) return std::unexpected(opened.error());
  Stream& stream = **opened;
  if (auto allowed = refuse_if_stopped(stream); !allowed) return std::unexpected(allowed.error());

  // writable_next() may have taken the stream out of the queue, and must offer it again.
  const bool is_cut = tx_cap_ < data.size();
  if (is_cut && stream.is_writable()) map_.writable.insert(stream);
  // Empty data is never cut, so a lone fin gets through to write() even when tx_cap_ is zero.
  if (is_cut && tx_cap_ == 0) return fail(Error::Done);
  if (is_cut) data = data.first(tx_cap_);
  // The end of the stream lies in the part cut off, so the caller has to pass fin again with the
  // rest.
  fin = fin && !is_cut;

  const std::uint64_t offset = stream.send.end_off();
  const auto sent = stream.send.write(data, fin);
  if (!sent) {
    map_.writable.remove(stream);
    return sent;
  }
  if (*sent < data.size()) {
    note_blocked(stream);
  } else if (std::exchange(stream.blocked_at, std::nullopt)) {
    blocked_limits_.erase(id);
  }
  if (stream.send.is_flushable()) map_.flushable.insert(stream);
  if (!stream.is_writable()) {
    map_.writable.remove(stream);
  } else if (stream.incremental) {
    map_.writable.requeue(stream);
  }

  tx_cap_ -= *sent;
  tx_data_ += *sent;
  tx_buffered_ += *sent;
  observe(id, {offset, *sent, fin}, Move::written);
  if (*sent == 0 && !data.empty()) return fail(Error::Done);
  return sent;
}

Result<Read> Streams::recv(std::uint64_t id, std::uint8_t* out, std::size_t size) {
  Stream* stream = map_.can_receive(id) ? map_.get(id) : nullptr;
  if (!stream) return fail(Error::InvalidStreamState, id);
  if (!stream->recv.is_ready()) return fail(Error::Done);

  const std::uint64_t offset = stream->recv.read_off();
  const auto read = stream->recv.read(out, size);
  if (read) {
    flow_.consume(read->size);
    // Once the final size is known, further credit for this stream is of no use; the connection's
    // is returned above regardless.
    if (!stream->recv.has_final_size() && stream->recv.flow().should_update()) {
      request_window_update(id);
    }
    observe(id, {offset, read->size, read->fin}, out || size == 0 ? Move::read : Move::dropped);
  }
  stream->recv.is_ready() ? map_.readable.requeue(*stream) : map_.readable.remove(*stream);
  map_.collect_if_over(*stream);
  return read;
}

Result<> Streams::shutdown_read(std::uint64_t id, std::uint64_t error_code) {
  if (!map_.can_receive(id)) return fail(Error::InvalidStreamState, id);
  Stream* stream = map_.get(id);
  if (!stream) return fail(Error::Done);

  const std::uint64_t read_before = stream->recv.read_off();
  if (auto shut = stream->recv.shutdown(); !shut) return shut;
  // shutdown() may move the read offset over data that nobody will read; that credit goes back to
  // the connection.
  flow_.consume(stream->recv.read_off() - read_before);
  if (!stream->recv.is_finished()) stop_requests_[id] = {id, error_code};
  map_.readable.remove(*stream);
  map_.collect_if_over(*stream);
  return {};
}

Result<> Streams::shutdown_write(std::uint64_t id, std::uint64_t error_code) {
  if (!map_.can_send(id)) return fail(Error::InvalidStreamState, id);
  Stream* stream = map_.get(id);
  if (!stream) return fail(Error::Done);

  // Read first, because shutdown() changes what is pending and reset() needs the old amount.
  const std::uint64_t was_pending = stream->send.pending();
  const auto unsent = stream->send.shutdown();
  if (!unsent) return std::unexpected(unsent.error());
  reset(*stream, error_code, was_pending, *unsent);
  map_.writable.remove(*stream);
  return {};
}

// Adjusts the counters and asks for a RESET_STREAM after the sending side has been abandoned.
void Streams::reset(Stream& stream, std::uint64_t error_code, std::uint64_t was_pending,
                    std::uint64_t unsent) {
  // Unsent bytes lie beyond the final size and use none of the peer's credit. Of 500 bytes written
  // with 100 sent, 400 are taken off and tx_data_ becomes 100. tx_cap_ follows at the next
  // update_tx_cap().
  tx_data_ -= unsent;
  tx_buffered_ -= was_pending;
  map_.flushable.remove(stream);
  blocked_limits_.erase(stream.id);
  reset_requests_[stream.id] = {stream.id, error_code, stream.send.end_off()};
  observe(stream.id, {stream.send.end_off(), unsent}, Move::dropped);
}

Result<> Streams::set_priority(std::uint64_t id, std::uint8_t urgency, bool incremental) {
  const auto stream = map_.get_or_create(id, true);
  if (stream) map_.set_priority(**stream, urgency, incremental);
  // A priority for a stream that is over has no effect and is no error. A refusal at the stream
  // limit is returned but, unlike in open(), not noted for STREAMS_BLOCKED.
  if (stream || stream.error() == Error::Done) return {};
  return std::unexpected(stream.error());
}

Result<std::size_t> Streams::capacity(std::uint64_t id) {
  Stream* stream = map_.get(id);
  if (!stream) return fail(Error::InvalidStreamState, id);
  if (auto allowed = refuse_if_stopped(*stream); !allowed) return std::unexpected(allowed.error());
  return std::min<std::uint64_t>(stream->send.capacity(), tx_cap_);
}

Result<bool> Streams::writable(std::uint64_t id, std::size_t size) {
  const auto room = capacity(id);
  if (!room) return std::unexpected(room.error());
  if (*room >= size) return true;

  Stream& stream = *map_.get(id);
  stream.send_lowat = size;
  if (tx_credit() < size) data_blocked_at_ = max_tx_data_;
  // If the stream's own limit is short, MAX_STREAM_DATA will queue it again. Otherwise tx_cap_ is
  // short, and the stream must be queued here, as writable_next() may have taken it out.
  if (stream.send.capacity() < size) {
    note_blocked(stream);
  } else if (!stream.send.is_finished()) {
    map_.writable.insert(stream);
  }
  return false;
}

std::optional<std::uint64_t> Streams::writable_next() {
  // A stop cannot wait for room: the stream is forgotten once its reset is acknowledged.
  if (tx_cap_ == 0 && !stop_untold_) return std::nullopt;
  for (Stream* stream = map_.writable.first(); stream; stream = map_.writable.after(*stream)) {
    const std::uint64_t room = std::min<std::uint64_t>(stream->send.capacity(), tx_cap_);
    if (stream->send.stop_code() || room >= stream->send_lowat) {
      // Each stream is offered once; send(), writable() or a frame puts it back.
      map_.writable.remove(*stream);
      return stream->id;
    }
  }
  // Cleared only after a full pass, as several stopped streams may wait and each call returns just
  // one.
  stop_untold_ = false;
  return std::nullopt;
}

}  // namespace corvel_streams
