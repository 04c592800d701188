// The frames of RFC 9000 section 19 and RFC 9221 section 4. None owns anything: they point into
// the packet that they were read from, or at what is to be written.

#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <variant>
#include <vector>

#include "corvel_wire/connection_id.h"
#include "corvel_wire/error.h"
#include "corvel_wire/packet_header.h"
#include "corvel_wire/range_set.h"

namespace corvel_wire {

enum class StreamKind : std::uint8_t { bidi, uni };
using ChallengeData = std::array<std::uint8_t, 8>;

struct EcnCounts {
  std::uint64_t ect0_count = 0;
  std::uint64_t ect1_count = 0;
  std::uint64_t ecn_ce_count = 0;
};

namespace frame {

struct Padding {
  std::size_t size;
};
struct Ping {};
struct Ack {
  std::uint64_t delay;            // as encoded, not scaled
  std::span<const Range> ranges;  // ascending, at least one
  std::optional<EcnCounts> ecn_counts{};

  std::uint64_t largest() const { return ranges.back().end - 1; }
};
struct ResetStream {
  std::uint64_t stream_id;
  std::uint64_t error_code;
  std::uint64_t final_size;
};
struct StopSending {
  std::uint64_t stream_id;
  std::uint64_t error_code;
};
struct Crypto {
  std::uint64_t offset;
  Bytes data;
};
struct NewToken {
  Bytes token;
};
struct Stream {
  std::uint64_t stream_id;
  std::uint64_t offset;
  Bytes data;
  bool fin;
};
struct MaxData {
  std::uint64_t max;
};
struct MaxStreamData {
  std::uint64_t stream_id;
  std::uint64_t max;
};
struct MaxStreams {
  StreamKind kind;
  std::uint64_t max;
};
struct DataBlocked {
  std::uint64_t limit;
};
struct StreamDataBlocked {
  std::uint64_t stream_id;
  std::uint64_t limit;
};
struct StreamsBlocked {
  StreamKind kind;
  std::uint64_t limit;
};
struct NewConnectionId {
  std::uint64_t sequence;
  std::uint64_t retire_prior_to;
  ConnectionId id;
  ResetToken reset_token;
};
struct RetireConnectionId {
  std::uint64_t sequence;
};
struct PathChallenge {
  ChallengeData data;
};
struct PathResponse {
  ChallengeData data;
};
struct ConnectionClose {
  bool is_app;
  std::uint64_t error_code;
  std::uint64_t frame_type;  // unless is_app
  Bytes reason;
};
struct HandshakeDone {};
struct Datagram {
  Bytes data;
};

}  // namespace frame

using Frame =
    std::variant<frame::Padding, frame::Ping, frame::Ack, frame::ResetStream, frame::StopSending,
                 frame::Crypto, frame::NewToken, frame::Stream, frame::MaxData,
                 frame::MaxStreamData, frame::MaxStreams, frame::DataBlocked,
                 frame::StreamDataBlocked, frame::StreamsBlocked, frame::NewConnectionId,
                 frame::RetireConnectionId, frame::PathChallenge, frame::PathResponse,
                 frame::ConnectionClose, frame::HandshakeDone, frame::Datagram>;

// Reads the frame at the start of `payload` and takes it off. The ranges of an ACK are kept in
// `ranges`, which callers reuse. `InvalidPacket` for a frame that `type` may not carry.
Result<Frame> read_frame(Bytes& payload, PacketType type, std::vector<Range>& ranges);

std::size_t wire_len(const Frame& frame);
// Tells the size. The data of CRYPTO, STREAM and DATAGRAM must be shorter than 16384 bytes: its
// length always takes two bytes, so that the size of a header is known before that of its data.
Result<std::size_t> write_frame(const Frame& frame, WritableBytes out);

// For senders that put the data behind the header themselves. `out` must have room.
std::size_t crypto_header_len(std::uint64_t offset);
std::size_t stream_header_len(std::uint64_t stream_id, std::uint64_t offset);
inline constexpr std::size_t dgram_header_len = 3;
void encode_crypto_header(std::uint64_t offset, std::size_t size, WritableBytes out);
void encode_stream_header(std::uint64_t stream_id, std::uint64_t offset, std::size_t size, bool fin,
                          WritableBytes out);
void encode_dgram_header(std::size_t size, WritableBytes out);

// RFC 9000 sections 13.2.1 and 9.1.
bool is_ack_eliciting(const Frame& frame);
bool is_probing(const Frame& frame);

std::string frame_text(const Frame& frame);  // "STREAM id=4 off=0 len=12 fin=true"

// Takes the frames that others have to send.
class FrameSink {
 public:
  // False when the frame does not fit.
  virtual bool place(const Frame& frame) = 0;

 protected:
  ~FrameSink() = default;
};

}  // namespace corvel_wire
