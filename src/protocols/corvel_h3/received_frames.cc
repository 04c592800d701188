/*
 * Acts on complete frames other than DATA. process_frame() takes the frame from its stream and
 * passes it to the handler for its type, which checks it against the connection's role and what
 * came before. A handler returns an event for the application, nothing if reading should simply go
 * on, or the error with which it has closed the connection. What the peer announced is kept in the
 * connection, so that later frames can be held against it.
 */
#include "corvel_h3/connection.h"
#include "corvel_h3/qpack.h"
#include "corvel_h3/trace.h"
#include "events/log.h"
#include "text/bytes.h"

namespace corvel_h3 {

Connection::Outcome Connection::process_frame(Quic& quic, std::uint64_t id, Stream& stream) {
  // Read before take_frame(), which moves the stream on from this frame.
  std::uint64_t size = stream.payload_size();
  auto frame = stream.take_frame();
  if (!frame) return close(quic, frame.error(), "Error handling frame.");
  LOG_TRACE("{} rx frm {} stream={} payload_len={}", quic.trace_id(), *frame, id, size);
  // Leaves before the general trace, because on_headers() traces the decoded fields itself.
  if (frame->type == FrameType::Headers) return on_headers(quic, id, stream, *frame);

  trace_frame(quic, Direction::Received, id, *frame);
  switch (frame->type) {
    case FrameType::Settings:
      return on_settings(quic, *frame);
    case FrameType::GoAway:
      // The id can be dereferenced because frames of this type are only built with one.
      return on_goaway(quic, *frame->id);
    case FrameType::MaxPushId:
      return on_max_push_id(quic, *frame->id);
    case FrameType::PriorityUpdateRequest:
    case FrameType::PriorityUpdatePush:
      return on_priority_update(quic, *frame);
    case FrameType::PushPromise:
      if (is_server_) return close(quic, Error::FrameUnexpected, "PUSH_PROMISE received by server");
      // Streams opened by the client for requests have ids divisible by 4. On those a client
      // accepts the promise but reports nothing.
      if (id % 4 != 0)
        return close(quic, Error::FrameUnexpected, "PUSH_PROMISE received on non-request stream");
      return std::nullopt;
    default:
      return std::nullopt;
  }
}

Connection::Outcome Connection::on_settings(Quic& quic, const Frame& frame) {
  auto settings = ConnectionSettings::from_bytes(frame.rest);
  if (!settings) return close(quic, settings.error(), "Error handling frame.");
  peer_settings_ = std::move(*settings);
  // False if the setting is absent. Datagrams of HTTP/3 travel in those of QUIC, so the peer
  // cannot offer the one without the other.
  if (peer_settings_->h3_datagram == 1u && !quic.dgram_max_writable_len()) {
    return close(quic, Error::SettingsError,
                 "H3_DATAGRAM sent with value 1 but max_datagram_frame_size TP not set.");
  }
  return std::nullopt;
}

Connection::Outcome Connection::on_headers(Quic& quic, std::uint64_t id, Stream& stream,
                                           const Frame& frame) {
  // A request has one header section and at most one of trailers. A client has no such limit,
  // since interim responses may come before the final one.
  if (is_server_ && stream.headers_received == 2)
    return close(quic, Error::FrameUnexpected, "Too many HEADERS frames");
  // Stops at the largest value, as a long run of interim responses would otherwise wrap the count
  // to 0.
  if (stream.headers_received < UINT8_MAX) ++stream.headers_received;

  // Without a local limit the budget is the largest integer, which in effect is none.
  auto headers =
      qpack::decode(frame.rest, local_settings_.max_field_section_size.value_or(UINT64_MAX));
  if (!headers) {
    bool too_large = headers.error() == qpack::Error::HeaderListTooLarge;
    return close(quic, too_large ? Error::ExcessiveLoad : Error::QpackDecompressionFailed,
                 "Error parsing headers.");
  }
  trace_headers(quic, Direction::Received, id, *headers, frame.rest.size());
  // The last value tells whether more may follow on the stream.
  return Event{Event::Headers, id, std::move(*headers), !quic.stream_finished(id)};
}

Connection::Outcome Connection::on_goaway(Quic& quic, std::uint64_t id) {
  // A server names a request stream here, while a client names a push, whose number need not be
  // divisible by 4.
  if (!is_server_ && id % 4 != 0)
    return close(quic, Error::IdError, "GOAWAY received with ID of non-request stream");
  // The id may repeat or fall but not grow: after 8, both 8 and 4 are accepted and 12 closes the
  // connection.
  if (peer_goaway_id_ && id > *peer_goaway_id_)
    return close(quic, Error::IdError, "GOAWAY received with ID larger than previously received");
  peer_goaway_id_ = id;
  return Event{Event::GoAway, id};
}

Connection::Outcome Connection::on_max_push_id(Quic& quic, std::uint64_t push_id) {
  if (!is_server_) return close(quic, Error::FrameUnexpected, "MAX_PUSH_ID received by client");
  // The same limit again is allowed.
  if (push_id < max_push_id_) return close(quic, Error::IdError, "MAX_PUSH_ID reduced limit");
  max_push_id_ = push_id;
  return std::nullopt;
}

Connection::Outcome Connection::on_priority_update(Quic& quic, const Frame& frame) {
  std::uint64_t id = *frame.id;
  if (!is_server_) return close(quic, Error::FrameUnexpected, "PRIORITY_UPDATE received by client");
  if (frame.type == FrameType::PriorityUpdatePush) {
    if (id % 3 != 0)
      return close(quic, Error::FrameUnexpected,
                   "PRIORITY_UPDATE for push stream type with wrong ID");
    return std::nullopt;
  }
  if (id % 4 != 0)
    return close(quic, Error::FrameUnexpected,
                 "PRIORITY_UPDATE for request stream type with wrong ID");
  if (id / 4 > quic.local_max_streams_bidi())
    return close(quic, Error::IdError,
                 "PRIORITY_UPDATE for request stream beyond max streams limit");
  // Must come before find_or_add(), which would create an entry for a stream that is already over.
  if (quic.stream_closed(id)) return std::nullopt;

  // The update may arrive before its request, hence the adding. The text is copied because the
  // frame only borrows it.
  auto before = std::exchange(find_or_add(id).last_priority_update,
                              std::string(text::characters_of(frame.rest)));
  // If an earlier update was still held, the new one replaces it without a second event.
  if (before) return std::nullopt;
  return Event{Event::PriorityUpdate, id};
}

}  // namespace corvel_h3
