// The frames of QUIC as events show them. None has a length of its own: that of a payload stands in
// `raw.payload_length`.

#pragma once

#include <variant>

#include "qlog/text_out.h"
#include "qlog/values.h"

namespace qlog::quic {

// RFC 9000 section 20.1, in the order of the codes.
enum class TransportError : u8 {
  no_error,
  internal_error,
  connection_refused,
  flow_control_error,
  stream_limit_error,
  stream_state_error,
  final_size_error,
  frame_encoding_error,
  transport_parameter_error,
  connection_id_limit_error,
  protocol_violation,
  invalid_token,
  application_error,
  crypto_buffer_exceeded,
  key_update_error,
  aead_limit_reached,
  no_viable_path,
  unknown,
};
enum class ErrorSpace : u8 { transport, application };
enum class StreamType : u8 { bidirectional, unidirectional };

enum class CryptoError : u8 { prefix };
using ConnectionClosedFrameError = std::variant<TransportError, ApplicationError, CryptoError>;
using ConnectionClosedEventError = std::variant<TransportError, CryptoError>;

// A range of packet numbers that includes both its ends.
struct AckRange {
  u64 smallest = 0;
  u64 largest = 0;
};

namespace frame {

struct Padding {
  Opt<RawInfo> raw{};
};
struct Ping {
  Opt<RawInfo> raw{};
};
struct Ack {
  Opt<float> ack_delay;
  Opt<List<AckRange>> acked_ranges;
  Opt<u64> ect1;
  Opt<u64> ect0;
  Opt<u64> ce;
  Opt<RawInfo> raw{};
};
struct ResetStream {
  u64 stream_id = 0;
  ApplicationError error = ApplicationError::unknown;
  Opt<u64> error_code;
  u64 final_size = 0;
  Opt<RawInfo> raw{};
};
struct StopSending {
  u64 stream_id = 0;
  ApplicationError error = ApplicationError::unknown;
  Opt<u64> error_code;
  Opt<RawInfo> raw{};
};
struct Crypto {
  u64 offset = 0;
  Opt<RawInfo> raw{};
};
struct NewToken {
  Token token;
  Opt<RawInfo> raw{};
};
struct Stream {
  u64 stream_id = 0;
  Opt<u64> offset;
  Opt<bool> fin;
  Opt<RawInfo> raw{};
};
struct MaxData {
  u64 maximum = 0;
  Opt<RawInfo> raw{};
};
struct MaxStreamData {
  u64 stream_id = 0;
  u64 maximum = 0;
  Opt<RawInfo> raw{};
};
struct MaxStreams {
  StreamType stream_type{};
  u64 maximum = 0;
  Opt<RawInfo> raw{};
};
struct DataBlocked {
  u64 limit = 0;
  Opt<RawInfo> raw{};
};
struct StreamDataBlocked {
  u64 stream_id = 0;
  u64 limit = 0;
  Opt<RawInfo> raw{};
};
struct StreamsBlocked {
  StreamType stream_type{};
  u64 limit = 0;
  Opt<RawInfo> raw{};
};
struct NewConnectionId {
  u64 sequence_number = 0;
  u64 retire_prior_to = 0;
  Opt<u8> connection_id_length;
  HexSlice connection_id;
  Opt<HexSlice> stateless_reset_token;
  Opt<RawInfo> raw{};
};
struct RetireConnectionId {
  u64 sequence_number = 0;
  Opt<RawInfo> raw{};
};
struct PathChallenge {
  Opt<Text> data;
  Opt<RawInfo> raw{};
};
struct PathResponse {
  Opt<Text> data;
  Opt<RawInfo> raw{};
};
struct ConnectionClose {
  Opt<ErrorSpace> error_space;
  Opt<ConnectionClosedFrameError> error;
  Opt<u64> error_code;
  Opt<Text> reason;  // any bytes: what is no UTF-8 is written as U+FFFD
  Opt<Text> reason_bytes;
  Opt<u64> trigger_frame_type;
};
struct HandshakeDone {
  Opt<RawInfo> raw{};
};
struct Datagram {
  Opt<RawInfo> raw{};
};
struct Unknown {
  Opt<u64> frame_type_bytes;
  Opt<RawInfo> raw{};
};

}  // namespace frame

struct QuicFrame
    : std::variant<frame::Padding, frame::Ping, frame::Ack, frame::ResetStream, frame::StopSending,
                   frame::Crypto, frame::NewToken, frame::Stream, frame::MaxData,
                   frame::MaxStreamData, frame::MaxStreams, frame::DataBlocked,
                   frame::StreamDataBlocked, frame::StreamsBlocked, frame::NewConnectionId,
                   frame::RetireConnectionId, frame::PathChallenge, frame::PathResponse,
                   frame::ConnectionClose, frame::HandshakeDone, frame::Datagram, frame::Unknown> {
  using variant::variant;
};

// The frames of one packet. Each becomes text when it is added, so what it borrows need not last.
// Clear it for the next packet: it keeps its memory.
class QuicFrames {
 public:
  void add(const QuicFrame& frame);
  void clear() { text_.truncate(0); }
  Text text() const { return text_.view(); }  // a comma after each

 private:
  TextOut text_;
};

}  // namespace qlog::quic
