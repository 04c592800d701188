/*
 * Sets up one end of HTTP/3 on a QUIC connection and keeps the table of its streams.
 * with_transport() opens the streams this end needs, and the two finish functions decide when an
 * entry leaves the table: a request goes once both directions have ended, other streams as soon as
 * receiving ends. Erasing an entry leaves pointers from find() dangling, so nothing may use them
 * afterwards.
 */
#include "corvel_h3/connection.h"

#include "events/log.h"

namespace corvel_h3 {
namespace {

constexpr std::uint64_t default_max_field_section_size = 32768;

// Compression can make a section larger, but not by more than half.
FrameLimits limits_of(const Config& config) {
  // The cap keeps the sum below from overflowing: a varint stays under 2^62, and one and a half
  // times that fits in 64 bits. A setting of 100 gives a limit of 150.
  std::uint64_t size =
      config.settings.max_field_section_size.value_or(default_max_field_section_size);
  size = std::min(size, octets::max_varint);
  return {.headers = size + size / 2, .priority_update = config.max_priority_update_size};
}

}  // namespace

Connection::Connection(const Quic& quic, const Config& config)
    : is_server_(quic.is_server()),
      local_settings_(config.settings),
      limits_(limits_of(config)),
      next_uni_stream_id_(is_server_ ? 3 : 2),
      grease_frames_due_(quic.config().grease) {
  // Whatever the caller put here is dropped, because the setting must agree with the transport
  // parameters.
  local_settings_.h3_datagram.reset();
  if (quic.local_transport_params().max_datagram_frame_size) local_settings_.h3_datagram = 1;
}

Result<Connection> Connection::with_transport(Quic& quic, const Config& config) {
  if (!quic.is_server() && !quic.is_established() && !quic.is_in_early_data()) {
    LOG_TRACE(
        "{} QUIC connection must be established or in early data before creating an HTTP/3 "
        "connection",
        quic.trace_id());
    return fail(Error::InternalError);
  }
  Connection h3(quic, config);
  if (auto opened = h3.open_control_stream(quic); !opened) {
    LOG_TRACE("{} Control stream blocked", quic.trace_id());
    // `Done` would read as nothing left to do, so a blocked stream is reported as an internal
    // error.
    return h3.close(quic, opened.error() == Error::Done ? Error::InternalError : opened.error(),
                    "Error opening control stream");
  }
  // The two QPACK streams will carry nothing, so a peer that has no room for them does without.
  std::ignore = h3.open_uni_stream(quic, std::to_underlying(StreamKind::QpackEncoder));
  std::ignore = h3.open_uni_stream(quic, std::to_underlying(StreamKind::QpackDecoder));
  if (quic.config().grease) h3.open_grease_stream(quic);
  return h3;
}

void Connection::shutdown_stream(Quic& quic, std::uint64_t id, corvel::Shutdown direction,
                                 std::uint64_t error_code) {
  Stream* stream = find(id);
  if (direction == corvel::Shutdown::Write) {
    std::ignore = quic.stream_shutdown(id, direction, error_code);
    return finish_local_stream(id);
  }
  if (stream && stream->state() != Stream::State::Finished)
    std::ignore = quic.stream_shutdown(id, direction, error_code);
  // An end that is queued but not yet polled must go too, or poll() would still report the stream.
  std::erase(finished_streams_, id);
  finish_remote_stream(id);
}

void Connection::finish_local_stream(std::uint64_t id) {
  Stream* stream = find(id);
  if (!stream) return;
  stream->local_finished = true;
  if (stream->state() == Stream::State::Finished) streams_.erase(id);
}

void Connection::finish_remote_stream(std::uint64_t id) {
  Stream* stream = find(id);
  if (!stream) return;
  stream->finish();
  if (stream->local_finished || stream->kind() != StreamKind::Request) streams_.erase(id);
}

std::optional<std::string> Connection::take_last_priority_update(std::uint64_t id) {
  Stream* stream = find(id);
  return stream ? std::exchange(stream->last_priority_update, std::nullopt) : std::nullopt;
}

std::unexpected<Error> Connection::close(Quic& quic, Error error, std::string_view reason) {
  auto closed = quic.close(true, error.to_wire(), reason);
  if (closed) error_ = error;
  return fail(closed ? error : Error(closed.error()));
}

Stream* Connection::find(std::uint64_t id) {
  auto found = streams_.find(id);
  return found == streams_.end() ? nullptr : &found->second;
}

Stream& Connection::find_or_add(std::uint64_t id) {
  // The lowest bit of a stream id is 1 if the server opened it, so 3 is local to a server and 2 is
  // not. An id already in the table keeps its stream as it is.
  bool is_local = (id & 1) == is_server_;
  return streams_.try_emplace(id, id, is_local, limits_).first->second;
}

}  // namespace corvel_h3
