/*
 * Writes the sending half of HTTP/3 onto QUIC streams: stream types, SETTINGS, HEADERS, DATA,
 * GOAWAY and grease. The frames other than DATA pass through send_whole(), which asks for room
 * first, while send_body() cuts a body to the room there is. Ids and stream flags change only once
 * the write they record has succeeded, so a blocked call can be repeated. On a request stream the
 * first HEADERS must precede body and trailers, and nothing may follow the trailers.
 */
#include "corvel_h3/connection.h"
#include "corvel_h3/qpack.h"
#include "corvel_h3/trace.h"
#include "error/try.h"
#include "events/log.h"
#include "text/bytes.h"

namespace corvel_h3 {
namespace {

constexpr std::string_view grease_payload = "ignore this stream";

// Urgencies of QUIC streams. The default of HTTP, 3, meets that of QUIC, 127.
constexpr std::uint8_t critical_urgency = 0;
constexpr std::uint8_t first_request_urgency = 124;
constexpr std::uint8_t grease_urgency = 255;

Result<> set_priority(corvel::Connection& quic, std::uint64_t id, Priority priority) {
  // HTTP urgencies 0 to 7 land on 124 to 131, so 3 gives 127, and anything above 7 counts as 7.
  // Requests thus stay behind the critical streams at 0 and ahead of grease at 255.
  auto urgency =
      static_cast<std::uint8_t>(first_request_urgency + std::min<int>(priority.urgency, 7));
  return quic.stream_priority(id, urgency, priority.incremental);
}

// Half of a frame or a number would derail the peer.
corvel::Result<> send_whole(corvel::Connection& quic, std::uint64_t id, octets::Bytes bytes,
                            bool fin = false) {
  // The room is checked before anything is written, so Done means that the caller can try the same
  // bytes again later.
  if (!TRY(quic.stream_writable(id, bytes.size()))) return corvel::fail(corvel::Error::Done);
  TRY(quic.stream_send(id, bytes, fin));
  return {};
}

}  // namespace

Result<std::uint64_t> Connection::open_uni_stream(Quic& quic, std::uint64_t type) {
  // The id is taken up only after the type has been sent. A failed attempt leaves
  // next_uni_stream_id_ alone, and the next one uses the same id.
  std::uint64_t id = next_uni_stream_id_;
  // The types up to QpackDecoder, 3, are critical here. Any larger number is grease and yields to
  // all other traffic.
  bool is_grease = type > std::to_underlying(StreamKind::QpackDecoder);
  TRY(quic.stream_priority(id, is_grease ? grease_urgency : critical_urgency, false));
  // Eight bytes hold the longest QUIC varint.
  std::uint8_t room[8];
  TRY(send_whole(quic, id, *octets::ByteWriter(room).put_varint(type)));
  // The two low bits of a stream id tell its initiator and direction, so streams of one sort are 4
  // apart.
  next_uni_stream_id_ += 4;
  trace_stream_type(quic, Direction::Sent, id, type);
  return id;
}

Result<> Connection::open_control_stream(Quic& quic) {
  control_stream_id_ = TRY(open_uni_stream(quic, std::to_underlying(StreamKind::Control)));
  // A copy, so that the grease goes out on the wire without entering local_settings_.
  ConnectionSettings settings = local_settings_;
  if (quic.config().grease) {
    settings.additional_settings.emplace(settings.additional_settings.begin(), grease_value(),
                                         grease_value());
  }
  std::vector<std::uint8_t> payload = settings.to_bytes();
  Frame frame{.type = FrameType::Settings, .rest = payload};
  std::vector<std::uint8_t> bytes = frame.to_bytes();
  TRY(send_whole(quic, control_stream_id_, bytes));
  LOG_TRACE("{} tx frm SETTINGS stream={} len={}", quic.trace_id(), control_stream_id_,
            bytes.size());
  trace_frame(quic, Direction::Sent, control_stream_id_, frame);
  return {};
}

// Returns nothing on purpose: a failure is only logged, since no other stream depends on this one.
void Connection::open_grease_stream(Quic& quic) {
  auto id = open_uni_stream(quic, grease_value());
  if (id && quic.stream_send(*id, text::bytes_of(grease_payload), true)) {
    LOG_TRACE("{} open GREASE stream {}", quic.trace_id(), *id);
  } else {
    LOG_TRACE("{} GREASE stream blocked", quic.trace_id());
  }
}

Result<> Connection::send_grease_frames(Quic& quic, std::uint64_t id) {
  auto capacity = quic.stream_capacity(id);
  if (!capacity) return sending_failed(id, capacity.error());
  // Cleared before the room is compared: if both frames do not fit, they are dropped rather than
  // tried again with the next HEADERS.
  grease_frames_due_ = false;
  const Frame frames[] = {
      {.type = FrameType{grease_value()}},
      {.type = FrameType{grease_value()}, .rest = text::bytes_of(grease_payload)}};
  // The sum is compared, so that the first frame is not sent when there is no room for the second.
  if (*capacity < frames[0].to_bytes().size() + frames[1].to_bytes().size()) return {};
  for (const Frame& frame : frames) {
    TRY(send_whole(quic, id, frame.to_bytes()));
    LOG_TRACE("{} tx frm GREASE stream={} len={}", quic.trace_id(), id, frame.rest.size());
    trace_frame(quic, Direction::Sent, id, frame);
  }
  return {};
}

Result<> Connection::send_headers(Quic& quic, std::uint64_t id, std::span<const Header> headers,
                                  bool fin) {
  if (grease_frames_due_) TRY(send_grease_frames(quic, id));
  std::vector<std::uint8_t> section = qpack::encode(headers);
  Frame frame{.type = FrameType::Headers, .rest = section};
  // Done becomes StreamBlocked and leaves the stream as it was, so the caller may repeat the call.
  // Any other error goes through sending_failed(), which finishes the local side.
  if (auto sent = send_whole(quic, id, frame.to_bytes(), fin); !sent) {
    return sent.error() == corvel::Error::Done ? fail(Error::StreamBlocked)
                                               : sending_failed(id, sent.error());
  }
  LOG_TRACE("{} tx frm HEADERS stream={} len={} fin={}", quic.trace_id(), id, section.size(), fin);
  trace_headers(quic, Direction::Sent, id, headers, section.size());
  // Set only after the frame has gone out, as this flag is what admits send_body() and trailers,
  // and bars a second first response.
  find_or_add(id).local_initialized = true;
  if (fin) finish_local_stream(id);
  return {};
}

Result<std::uint64_t> Connection::send_request(Quic& quic, std::span<const Header> headers,
                                               bool fin) {
  if (peer_goaway_id_) return fail(Error::FrameUnexpected);
  std::uint64_t id = next_request_stream_id_;
  // An empty write opens the stream before any headers are encoded, so a lack of streams shows up
  // here as StreamBlocked.
  if (auto opened = quic.stream_send(id, {}, false); !opened) {
    return fail(opened.error() == corvel::Error::Done ? Error::StreamBlocked
                                                      : Error(opened.error()));
  }
  // Stays set if the headers are blocked. The id is not advanced then, and the next call uses the
  // stream that is already open.
  next_request_stream_open_ = true;
  TRY(send_headers(quic, id, headers, fin));
  next_request_stream_open_ = false;
  next_request_stream_id_ += 4;
  return id;
}

std::uint64_t Connection::requests_left(const Quic& quic) const {
  // A stream opened ahead of its headers no longer counts among those left in QUIC but can still
  // carry a request: with 0 left and one open, the answer is 1.
  return quic.peer_streams_left_bidi() + next_request_stream_open_;
}

Result<> Connection::send_response_with_priority(Quic& quic, std::uint64_t id,
                                                 std::span<const Header> headers, Priority priority,
                                                 bool fin) {
  Stream* stream = find(id);
  if (!stream || stream->local_initialized) return fail(Error::FrameUnexpected);
  TRY(send_headers(quic, id, headers, fin));
  return set_priority(quic, id, priority);
}

Result<> Connection::send_additional_headers_with_priority(Quic& quic, std::uint64_t id,
                                                           std::span<const Header> headers,
                                                           Priority priority,
                                                           bool is_trailer_section, bool fin) {
  Stream* stream = find(id);
  // Only a server may send further HEADERS that are not trailers, such as the final response after
  // an interim one.
  if (!is_server_ && !is_trailer_section) return fail(Error::FrameUnexpected);
  if (!stream || !stream->local_initialized || stream->trailers_sent)
    return fail(Error::FrameUnexpected);
  TRY(send_headers(quic, id, headers, fin));
  // Looked up again, because send_headers() with fin calls finish_local_stream(), after which the
  // earlier pointer may no longer hold.
  if (Stream* again = find(id)) again->trailers_sent = is_trailer_section;
  return set_priority(quic, id, priority);
}

Result<std::size_t> Connection::send_body(Quic& quic, std::uint64_t id, octets::Bytes body,
                                          bool fin) {
  Stream* stream = find(id);
  // Ids divisible by 4 are the bidirectional streams that the client opens, the ones that carry
  // requests.
  if (id % 4 != 0 || !stream || !stream->local_initialized || stream->trailers_sent)
    return fail(Error::FrameUnexpected);
  if (body.empty() && !fin) return fail(Error::Done);

  auto capacity = quic.stream_capacity(id);
  if (!capacity) return sending_failed(id, capacity.error());
  // One byte of type plus the length of the whole body, which is an upper bound, as a shorter
  // piece never needs a longer varint. For 100 bytes it is 1 + 2 = 3; with a capacity of 50 the
  // piece is 47 bytes, its head takes 2, and 49 are used.
  std::size_t overhead = 1 + octets::varint_len(body.size());
  // Asking has the stream reported once there is room.
  auto ask_for_room = [&] { std::ignore = quic.stream_writable(id, overhead + 1); };
  // At least one byte of the body must fit beside the head. An empty body with fin needs only the
  // head.
  if (*capacity < overhead + !body.empty()) {
    ask_for_room();
    return fail(Error::Done);
  }
  std::size_t size = std::min(body.size(), *capacity - overhead);
  // A piece of the body must not end the stream; the caller passes fin again with the rest.
  fin = fin && size == body.size();

  std::uint8_t head[9] = {std::to_underlying(FrameType::Data)};
  std::size_t head_size =
      1 + octets::ByteWriter(std::span(head).subspan(1)).put_varint(size)->size();
  TRY(quic.stream_send(id, {head, head_size}, false));
  // The head has already promised `size` bytes, so a shorter write would leave the frame broken.
  // The capacity was checked above, which makes this an internal error.
  if (TRY(quic.stream_send(id, body.first(size), fin)) != size) return fail(Error::InternalError);
  LOG_TRACE("{} tx frm DATA stream={} len={} fin={}", quic.trace_id(), id, size, fin);
  trace_data(quic, Direction::Sent, id, size);

  if (size < body.size()) ask_for_room();
  if (fin) finish_local_stream(id);
  // Counts bytes of the body without the head, so the caller can advance by it.
  return size;
}

Result<> Connection::send_goaway(Quic& quic, std::uint64_t id) {
  // The id sent by a client would name a push, not a request, and is fixed at 0.
  if (!is_server_) id = 0;
  // A later GOAWAY may repeat or lower the id but not raise it: after 8, 4 is accepted and 12 is
  // an IdError. Before the first, only the largest varint limits it.
  if (id % 4 != 0 || id > local_goaway_id_.value_or(octets::max_varint))
    return fail(Error::IdError);
  Frame frame{.type = FrameType::GoAway, .id = id};
  if (auto sent = send_whole(quic, control_stream_id_, frame.to_bytes()); !sent) {
    return fail(sent.error() == corvel::Error::Done ? Error::StreamBlocked : Error(sent.error()));
  }
  trace_frame(quic, Direction::Sent, control_stream_id_, frame);
  local_goaway_id_ = id;
  return {};
}

// The peer has stopped the stream, or it is gone.
std::unexpected<Error> Connection::sending_failed(std::uint64_t id, corvel::Error error) {
  // Done merely means no room for now, so the stream stays open for another attempt.
  if (error != corvel::Error::Done) finish_local_stream(id);
  return fail(error);
}

}  // namespace corvel_h3
