/*
 * Drives the receiving side: poll() finds a stream with something to tell, and recv_body() copies
 * body bytes out. Both go through process_readable_stream(), which repeats step() on the stream's
 * state until there is an event or an error. Done is the error that means nothing more for now;
 * partly read numbers and payloads stay in the stream, so a later call resumes them. A Data event
 * asks the application to call recv_body(), and the end of a request is queued in
 * finished_streams_ for poll() to report.
 */
#include "corvel_h3/connection.h"
#include "corvel_h3/trace.h"
#include "error/try.h"
#include "events/log.h"

namespace corvel_h3 {
namespace {

using State = Stream::State;

constexpr std::string_view critical_stream_closed = "Critical stream closed.";

// Errors of HTTP/3 itself leave `transport` at Done, so they never match.
bool is_reset(const Error& error) { return error.transport == corvel::Error::StreamReset; }

// Reads until the number or the payload that the stream expects is complete.
Result<> try_fill_buffer(corvel::Connection& quic, std::uint64_t id, Stream& stream) {
  for (auto room = stream.spare_state_buf(); !room.empty(); room = stream.spare_state_buf()) {
    // The bytes gathered so far stay in the stream, and the next call goes on after them.
    if (!quic.stream_readable(id)) return fail(Error::Done);
    std::size_t size = TRY(quic.stream_recv(id, room)).size;
    LOG_TRACE("{} read {} bytes on stream {}", quic.trace_id(), size, id);
    stream.fill(size);
  }
  return {};
}

Result<std::size_t> discard(corvel::Connection& quic, std::uint64_t id, std::uint64_t most) {
  if (!quic.stream_readable(id)) return fail(Error::Done);
  std::size_t size = TRY(quic.stream_discard(id, most)).size;
  LOG_TRACE("{} discarded {} bytes on stream {}", quic.trace_id(), size, id);
  return size;
}

// Whether all has been read, the end included. Before that it could still turn out to be a reset.
bool has_ended(const corvel::Connection& quic, std::uint64_t id) {
  return !quic.stream_readable(id) && quic.stream_finished(id);
}

}  // namespace

Result<Event> Connection::poll(Quic& quic) {
  if (quic.local_error()) return fail(Error::Done);
  // These streams are served before the listed ones on every call, whatever order the transport
  // gives.
  for (auto id :
       {peer_control_stream_id_, peer_qpack_encoder_stream_id_, peer_qpack_decoder_stream_id_}) {
    if (!id) continue;
    // Done moves on to the next stream; an event or a real error goes straight to the caller.
    if (auto event = poll_critical_stream(quic, *id); event || event.error() != Error::Done)
      return event;
  }
  // Goes through what is left of the old list first, then fetches at most one new list per call,
  // so the loop ends. A stream that finishes on the way also ends it.
  for (bool list_is_fresh = false; finished_streams_.empty();) {
    if (next_readable_ == readable_.size()) {
      if (std::exchange(list_is_fresh, true)) return fail(Error::Done);
      quic.readable(readable_);
      next_readable_ = 0;
      continue;
    }
    auto event = poll_readable_stream(quic, readable_[next_readable_]);
    // The position does not advance here, so the next call asks the same stream again until it
    // says Done.
    if (event || event.error() != Error::Done) return event;
    ++next_readable_;
  }
  return pop_finished_stream();
}

Result<Event> Connection::poll_critical_stream(Quic& quic, std::uint64_t id) {
  auto event = process_readable_stream(quic, id, true);
  // These streams must stay open as long as the connection, so both a reset and a plain end close
  // it.
  if (!event &&
      (is_reset(event.error()) || (event.error() == Error::Done && quic.stream_finished(id)))) {
    return close(quic, Error::ClosedCriticalStream, critical_stream_closed);
  }
  return event;
}

Result<Event> Connection::poll_readable_stream(Quic& quic, std::uint64_t id) {
  // The list may date from an earlier call, and the stream may have been read since.
  if (!quic.stream_readable(id)) return fail(Error::Done);
  LOG_TRACE("{} stream id {} is readable", quic.trace_id(), id);
  // RFC 9114 section 6.1.
  if (!is_server_ && id % 4 == 1)
    return close(quic, Error::StreamCreationError, "Received a bidirectional stream.");
  auto event = process_readable_stream(quic, id, true);
  // Done and a reset go on, because the stream may have ended and that has to be dealt with below.
  if (!event && event.error() != Error::Done && !is_reset(event.error())) return event;

  // Looked up afresh, because step() erases a stream that it drains.
  Stream* stream = find(id);
  if (!stream) return event;
  // The stream may have become a critical one just now.
  if (stream->is_critical()) {
    if (event || !(is_reset(event.error()) || quic.stream_finished(id))) return event;
    return close(quic, Error::ClosedCriticalStream, critical_stream_closed);
  }
  if (!event && is_reset(event.error())) {
    // Read before the stream is finished. Only requests are known to the application, so the reset
    // of another stream is not reported.
    bool is_request = stream->kind() == StreamKind::Request;
    finish_remote_stream(id);
    if (!is_request) return fail(Error::Done);
    return Event{.kind = Event::Reset, .id = id, .error_code = event.error().transport.value};
  }
  // Done even when there is an event: the end is only queued, so Finished is reported after the
  // event returned here.
  TRY(process_finished_stream(quic, id));
  return event;
}

Event Connection::pop_finished_stream() {
  std::uint64_t id = finished_streams_.front();
  finished_streams_.pop_front();
  return {Event::Finished, id};
}

Result<> Connection::process_finished_stream(Quic& quic, std::uint64_t id) {
  Stream* stream = find(id);
  // The state check keeps the end from being queued twice.
  if (!stream || stream->state() == State::Finished || !has_ended(quic, id)) return {};
  if (stream->kind() == StreamKind::Request) {
    // RFC 9114 section 7.1. Otherwise a body that was cut off would pass for a whole one.
    if (!stream->is_between_frames())
      return close(quic, Error::FrameError, "Stream ended within a frame.");
    finished_streams_.push_back(id);
  }
  finish_remote_stream(id);
  return {};
}

// Without `polling` it only steps over what lies between two pieces of a body, and tells nothing.
Result<Event> Connection::process_readable_stream(Quic& quic, std::uint64_t id, bool polling) {
  Stream& stream = find_or_add(id);
  while (true) {
    auto outcome = step(quic, id, stream, polling);
    if (!outcome) return fail(outcome.error());
    // An empty outcome means that a step was completed and the next state can be tried at once.
    if (*outcome) return std::move(**outcome);
  }
}

Connection::Outcome Connection::step(Quic& quic, std::uint64_t id, Stream& stream, bool polling) {
  // Once the stream has left a body, the next piece of body may raise a Data event again.
  if (stream.state() != State::Data && polling) stream.data_event_triggered = false;
  switch (stream.state()) {
    case State::StreamType:
      TRY(try_fill_buffer(quic, id, stream));
      TRY(on_stream_type(quic, id, stream));
      return std::nullopt;

    case State::FrameType: {
      TRY(try_fill_buffer(quic, id, stream));
      std::uint64_t type = stream.number();
      auto accepted = stream.set_frame_type(FrameType{type});
      if (accepted) return std::nullopt;
      return close(quic, accepted.error(),
                   accepted.error() == Error::FrameUnexpected
                       ? "Unexpected frame type " + std::to_string(type)
                       : "Error handling frame.");
    }

    case State::FramePayloadLen: {
      TRY(try_fill_buffer(quic, id, stream));
      std::uint64_t size = stream.number();
      // The payload of DATA never becomes a frame, so it is logged and traced here and not in
      // process_frame().
      if (stream.frame_type() == FrameType::Data) {
        LOG_TRACE("{} rx frm DATA stream={} wire_payload_len={}", quic.trace_id(), id, size);
        trace_data(quic, Direction::Received, id, size);
      }
      if (auto accepted = stream.set_payload_len(size); !accepted)
        return close(quic, accepted.error(), "");
      return std::nullopt;
    }

    case State::FramePayload:
      // A complete payload could yield an event, which recv_body() has no way to pass on. It is
      // left for poll().
      if (!polling) return fail(Error::Done);
      TRY(try_fill_buffer(quic, id, stream));
      return process_frame(quic, id, stream);

    case State::Data:
      if (!polling || !quic.stream_readable(id)) return fail(Error::Done);
      // Without bytes, the end or a reset is readable, and is told even if nobody reads the body.
      if (quic.stream_readable_size(id) == 0) {
        // Asking for one byte makes the transport hand over the end, or return the reset as an
        // error.
        TRY(discard(quic, id, 1));
        return fail(Error::Done);
      }
      // One event is enough until recv_body() has emptied the stream and cleared the flag.
      if (std::exchange(stream.data_event_triggered, true)) return fail(Error::Done);
      return Event{Event::Data, id};

    case State::SkipFramePayload:
      // Fewer bytes than asked for may have come, so only those are counted and the state is tried
      // again.
      stream.passed(TRY(discard(quic, id, stream.payload_left())));
      return std::nullopt;

    case State::QpackInstruction:
      // Repeats until nothing is readable, when discard() fails with Done.
      TRY(discard(quic, id, octets::max_varint));
      return std::nullopt;

    case State::Drain:
      std::ignore = quic.stream_shutdown(id, corvel::Shutdown::Read, h3_no_error);
      // This destroys the object that `stream` refers to, so nothing after it may touch the
      // stream.
      streams_.erase(id);
      break;

    case State::Finished:
      break;
  }
  return fail(Error::Done);
}

Result<> Connection::on_stream_type(Quic& quic, std::uint64_t id, Stream& stream) {
  std::uint64_t type = stream.number();
  stream.set_kind(type);
  trace_stream_type(quic, Direction::Received, id, type);
  // The first stream of a kind is remembered, and poll() serves it separately from then on. A
  // second one closes the connection.
  auto claim = [&](std::optional<std::uint64_t>& only_one, std::string_view reason) -> Result<> {
    if (only_one) return close(quic, Error::StreamCreationError, reason);
    only_one = id;
    return {};
  };
  switch (stream.kind()) {
    case StreamKind::Control:
      LOG_TRACE("{} open peer's control stream {}", quic.trace_id(), id);
      return claim(peer_control_stream_id_, "Received multiple control streams");
    case StreamKind::QpackEncoder:
      return claim(peer_qpack_encoder_stream_id_, "Received multiple QPACK encoder streams");
    case StreamKind::QpackDecoder:
      return claim(peer_qpack_decoder_stream_id_, "Received multiple QPACK decoder streams");
    // Refused in either role, so no push is ever received.
    case StreamKind::Push:
      return close(quic, Error::StreamCreationError, "Received push stream.");
    default:
      return {};
  }
}

Result<std::size_t> Connection::recv_body(Quic& quic, std::uint64_t id, octets::WritableBytes out) {
  Stream* stream = find(id);
  if (!stream) return fail(Error::Done);
  std::size_t total = 0;
  // The end and a reset are left to poll(), unless they come with the bytes.
  while (total < out.size() && stream->state() == State::Data &&
         quic.stream_readable_size(id) > 0) {
    // Never reads past the current DATA frame, so no frame header ends up in the body. With room
    // for 10 bytes and frames of 6 and 8, it reads 6, steps over the header, then reads 4.
    std::size_t most = std::min<std::uint64_t>(out.size() - total, stream->payload_left());
    std::size_t size = TRY(quic.stream_recv(id, out.subspan(total, most))).size;
    stream->passed(size);
    total += size;
    if (stream->state() == State::Data) continue;
    // Without polling no state yields an event, so the result is always an error and error() may
    // be called. Done covers both a new piece of body and a frame left for poll().
    Error stopped = process_readable_stream(quic, id, false).error();
    if (is_reset(stopped)) finish_remote_stream(id);
    if (stopped != Error::Done) return fail(stopped);
  }
  // All that had arrived is read, so new bytes deserve a new Data event.
  if (quic.stream_readable_size(id) == 0) stream->data_event_triggered = false;
  // The end may have come with the last bytes, in which case Finished is queued now.
  TRY(process_finished_stream(quic, id));
  // No bytes is reported as Done, so a successful result is always above zero.
  if (total == 0) return fail(Error::Done);
  return total;
}

}  // namespace corvel_h3
