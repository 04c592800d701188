/*
 * Writes a frame as one line of text for logs and tests. `frame_text` visits the variant, and
 * overloading picks the `text_of` for the kind held, so a kind without one does not compile.
 * Stream ids, offsets and sizes are decimal, error codes hexadecimal without a prefix. Of CRYPTO,
 * STREAM, DATAGRAM and NEW_TOKEN only the length of the data is shown, not its bytes.
 */
#include <fmt/core.h>

#include "corvel_wire/frame.h"

namespace corvel_wire {
namespace {

using fmt::format;

std::string_view name(StreamKind kind) { return kind == StreamKind::bidi ? "bidi" : "uni"; }

// "[0a, ff]"
std::string hex_list(Bytes bytes) {
  std::string list;
  // An empty `list` marks the first byte, which gets no comma before it. No bytes at all give
  // "[]".
  for (std::uint8_t byte : bytes) list += format("{}{:02x}", list.empty() ? "" : ", ", byte);
  return "[" + list + "]";
}

std::string text_of(const frame::Padding& f) { return format("PADDING len={}", f.size); }
std::string text_of(const frame::Ping&) { return "PING"; }
std::string text_of(const frame::Ack& f) {
  std::string blocks;
  for (const Range& range : f.ranges) {
    // The end is one past the last packet, as in `Range`: packets 2 to 5 are shown as 2..6.
    blocks += format("{}{}..{}", blocks.empty() ? "" : ", ", range.start, range.end);
  }
  const auto& ecn = f.ecn_counts;
  // Doubled braces are how fmt writes a literal one. Missing counts show as "None", which keeps
  // them apart from counts that are all 0.
  return format(
      "ACK delay={} blocks=[{}] ecn_counts={}", f.delay, blocks,
      ecn ? format("Some(EcnCounts {{ ect0_count: {}, ect1_count: {}, ecn_ce_count: {} }})",
                   ecn->ect0_count, ecn->ect1_count, ecn->ecn_ce_count)
          : "None");
}
std::string text_of(const frame::ResetStream& f) {
  // Only the error is in hexadecimal: code 256 shows as err=100, while a size of 256 stays 256.
  return format("RESET_STREAM stream={} err={:x} size={}", f.stream_id, f.error_code, f.final_size);
}
std::string text_of(const frame::StopSending& f) {
  return format("STOP_SENDING stream={} err={:x}", f.stream_id, f.error_code);
}
std::string text_of(const frame::Crypto& f) {
  return format("CRYPTO off={} len={}", f.offset, f.data.size());
}
std::string text_of(const frame::NewToken& f) { return format("NEW_TOKEN len={}", f.token.size()); }
std::string text_of(const frame::Stream& f) {
  return format("STREAM id={} off={} len={} fin={}", f.stream_id, f.offset, f.data.size(), f.fin);
}
std::string text_of(const frame::MaxData& f) { return format("MAX_DATA max={}", f.max); }
std::string text_of(const frame::MaxStreamData& f) {
  return format("MAX_STREAM_DATA stream={} max={}", f.stream_id, f.max);
}
std::string text_of(const frame::MaxStreams& f) {
  return format("MAX_STREAMS type={} max={}", name(f.kind), f.max);
}
std::string text_of(const frame::DataBlocked& f) {
  return format("DATA_BLOCKED limit={}", f.limit);
}
std::string text_of(const frame::StreamDataBlocked& f) {
  return format("STREAM_DATA_BLOCKED stream={} limit={}", f.stream_id, f.limit);
}
std::string text_of(const frame::StreamsBlocked& f) {
  return format("STREAMS_BLOCKED type={} limit={}", name(f.kind), f.limit);
}
// Whoever knows the token can end the connection, and logs leave the machine.
std::string text_of(const frame::NewConnectionId& f) {
  return format("NEW_CONNECTION_ID seq_num={} retire_prior_to={} conn_id={} reset_token=REDACTED",
                f.sequence, f.retire_prior_to, hex_list(f.id.bytes()));
}
std::string text_of(const frame::RetireConnectionId& f) {
  return format("RETIRE_CONNECTION_ID seq_num={}", f.sequence);
}
std::string text_of(const frame::PathChallenge& f) {
  return "PATH_CHALLENGE data=" + hex_list(f.data);
}
std::string text_of(const frame::PathResponse& f) {
  return "PATH_RESPONSE data=" + hex_list(f.data);
}
std::string text_of(const frame::ConnectionClose& f) {
  // An application's close has no frame type on the wire, and the reader puts 0 there, so the
  // field is left out instead of shown as if it had been received.
  if (f.is_app)
    return format("APPLICATION_CLOSE err={:x} reason={}", f.error_code, hex_list(f.reason));
  return format("CONNECTION_CLOSE err={:x} frame={:x} reason={}", f.error_code, f.frame_type,
                hex_list(f.reason));
}
std::string text_of(const frame::HandshakeDone&) { return "HANDSHAKE_DONE"; }
std::string text_of(const frame::Datagram& f) { return format("DATAGRAM len={}", f.data.size()); }

}  // namespace

std::string frame_text(const Frame& frame) {
  // Each `text_of` must stand above this line: the frames live in the namespace `frame`, so
  // argument-dependent lookup would not find an overload declared further down.
  return std::visit([](const auto& kind) { return text_of(kind); }, frame);
}

}  // namespace corvel_wire
