/*
 * Takes one frame at a time off a packet's payload, and sorts frames by what they mean for
 * acknowledgement and path probing. `read_frame` reads the type, `read_content` picks the reader
 * for what follows, and `is_allowed` then holds the type against the packet. They share one
 * `ByteReader`, which each read moves on; `TRY` hands a failed read straight to the caller. Data
 * stays in the packet and ACK ranges in the caller's vector, so both must outlive the frame.
 */
#include <algorithm>

#include "corvel_wire/frame.h"
#include "error/try.h"
#include "octets/octets.h"

namespace corvel_wire {

using octets::ByteReader;

namespace {

// A frame that consists of `count` integers, after what its type tells.
template <class F, std::size_t count, class... Told>
Result<Frame> read_numbers(ByteReader& reader, Told... told) {
  std::array<std::uint64_t, count> numbers;
  for (auto& number : numbers) number = TRY(reader.get_varint());
  // The numbers fill the members in the order of declaration, so a struct read this way must
  // declare them in wire order, with the `told` ones first. 04 04 41 0c 07 gives stream 4, error
  // 0x10c, size 7.
  return std::apply([&](auto... number) { return F{told..., number...}; }, numbers);
}

template <std::size_t size>
Result<std::array<std::uint8_t, size>> read_array(ByteReader& reader) {
  // A copy, so that unlike the result of `read_data` it does not point into the packet.
  std::array<std::uint8_t, size> bytes;
  std::ranges::copy(TRY(reader.get_bytes(size)).buf(), bytes.begin());
  return bytes;
}

// Without a length the data is all that is left, so such a frame is the last of its packet.
Result<Bytes> read_data(ByteReader& reader, bool has_length = true) {
  return TRY(has_length ? reader.get_bytes_with_varint_length() : reader.get_bytes(reader.cap()))
      .buf();
}

Result<Frame> read_padding(ByteReader& reader) {
  const Bytes rest = reader.as_ref();
  // A run of padding becomes one frame. The type was itself the first zero, hence the 1 added
  // below: 00 00 00 has two zeros left here and gives size 3.
  const std::size_t zeros =
      std::ranges::find_if(rest, [](auto byte) { return byte != 0; }) - rest.begin();
  TRY(reader.skip(zeros));
  return frame::Padding{1 + zeros};
}

// The wire lists ranges from the highest down, each by its length less one. For 02 0a 05 01 02 01
// 03, largest 10 and length 2 give [8, 11); gap 1 moves `largest` to 5, and length 3 gives [2, 6).
Result<Frame> read_ack(ByteReader& reader, bool has_ecn, std::vector<Range>& ranges) {
  std::uint64_t largest = TRY(reader.get_varint());
  const std::uint64_t delay = TRY(reader.get_varint());
  ranges.clear();
  // `more` counts the ranges after the first, so there is at least one, as `Ack::largest` needs.
  // The break comes before `--more` could wrap below 0.
  for (std::uint64_t more = TRY(reader.get_varint());; --more) {
    const std::uint64_t length = TRY(reader.get_varint());
    if (length > largest) return fail(Error::InvalidFrame);
    const std::uint64_t smallest = largest - length;
    ranges.push_back({smallest, largest + 1});
    if (more == 0) break;
    const std::uint64_t gap = TRY(reader.get_varint());
    // Checked before the subtraction, which is unsigned and would wrap. `gap + 2` cannot overflow,
    // as a varint stays below 2^62.
    if (smallest < gap + 2) return fail(Error::InvalidFrame);
    // A gap is one less than the count of missing packets: after 8, gap 1 leaves out 7 and 6.
    largest = smallest - gap - 2;
  }
  // Ascending from here on: `Ack::largest` looks at the last range.
  std::ranges::reverse(ranges);

  frame::Ack ack{delay, ranges};
  if (has_ecn) {
    auto& counts = ack.ecn_counts.emplace();
    for (auto* count : {&counts.ect0_count, &counts.ect1_count, &counts.ecn_ce_count}) {
      *count = TRY(reader.get_varint());
    }
  }
  return ack;
}

Result<Frame> read_crypto(ByteReader& reader) {
  const std::uint64_t offset = TRY(reader.get_varint());
  const Bytes data = TRY(read_data(reader));
  return frame::Crypto{offset, data};
}

Result<Frame> read_new_token(ByteReader& reader) {
  const Bytes token = TRY(read_data(reader));
  if (token.empty()) return fail(Error::InvalidFrame);
  return frame::NewToken{token};
}

Result<Frame> read_stream(ByteReader& reader, std::uint64_t type) {
  const std::uint64_t id = TRY(reader.get_varint());
  // The low bits of the type are flags: 0x04 for an offset, 0x02 for a length, 0x01 for the end of
  // the stream.
  const std::uint64_t offset = type & 0x04 ? TRY(reader.get_varint()) : 0;
  const Bytes data = TRY(read_data(reader, type & 0x02));
  // No byte of a stream may lie beyond the largest varint. The sum itself cannot wrap, since the
  // offset is below 2^62.
  if (offset + data.size() > octets::max_varint) return fail(Error::InvalidFrame);
  return frame::Stream{id, offset, data, (type & 0x01) != 0};
}

Result<Frame> read_new_connection_id(ByteReader& reader) {
  const std::uint64_t sequence = TRY(reader.get_varint());
  const std::uint64_t retire_prior_to = TRY(reader.get_varint());
  const std::uint8_t size = TRY(reader.get_u8());
  // Must come before the dereference below: `from_bytes` gives nothing for more than `max_size`
  // bytes.
  if (size == 0 || size > ConnectionId::max_size) return fail(Error::InvalidFrame);
  const ConnectionId id = *ConnectionId::from_bytes(TRY(reader.get_bytes(size)).buf());
  const ResetToken token = TRY(read_array<sizeof(ResetToken)>(reader));
  return frame::NewConnectionId{sequence, retire_prior_to, id, token};
}

Result<Frame> read_close(ByteReader& reader, bool is_app) {
  const std::uint64_t error_code = TRY(reader.get_varint());
  const std::uint64_t frame_type = is_app ? 0 : TRY(reader.get_varint());
  const Bytes reason = TRY(read_data(reader));
  return frame::ConnectionClose{is_app, error_code, frame_type, reason};
}

Result<Frame> read_content(ByteReader& reader, std::uint64_t type, std::vector<Range>& ranges) {
  // Means something only for 0x12, 0x13, 0x16 and 0x17, where the odd type is the unidirectional
  // one.
  const StreamKind kind = type & 1 ? StreamKind::uni : StreamKind::bidi;
  if (type >= 0x08 && type <= 0x0f) return read_stream(reader, type);
  switch (type) {
    case 0x00:
      return read_padding(reader);
    case 0x01:
      return frame::Ping{};
    case 0x02:
    case 0x03:
      return read_ack(reader, type == 0x03, ranges);
    case 0x04:
      return read_numbers<frame::ResetStream, 3>(reader);
    case 0x05:
      return read_numbers<frame::StopSending, 2>(reader);
    case 0x06:
      return read_crypto(reader);
    case 0x07:
      return read_new_token(reader);
    case 0x10:
      return read_numbers<frame::MaxData, 1>(reader);
    case 0x11:
      return read_numbers<frame::MaxStreamData, 2>(reader);
    case 0x12:
    case 0x13:
      return read_numbers<frame::MaxStreams, 1>(reader, kind);
    case 0x14:
      return read_numbers<frame::DataBlocked, 1>(reader);
    case 0x15:
      return read_numbers<frame::StreamDataBlocked, 2>(reader);
    case 0x16:
    case 0x17:
      return read_numbers<frame::StreamsBlocked, 1>(reader, kind);
    case 0x18:
      return read_new_connection_id(reader);
    case 0x19:
      return read_numbers<frame::RetireConnectionId, 1>(reader);
    case 0x1a:
      return frame::PathChallenge{TRY(read_array<sizeof(ChallengeData)>(reader))};
    case 0x1b:
      return frame::PathResponse{TRY(read_array<sizeof(ChallengeData)>(reader))};
    case 0x1c:
    case 0x1d:
      return read_close(reader, type == 0x1d);
    case 0x1e:
      return frame::HandshakeDone{};
    case 0x30:
    case 0x31:
      return frame::Datagram{TRY(read_data(reader, type == 0x31))};
    default:
      return fail(Error::InvalidFrame);
  }
}

// RFC 9000 section 12.4.
bool is_allowed(std::uint64_t type, PacketType packet) {
  if (packet == PacketType::Short) return true;
  switch (type) {
    case 0x00:  // PADDING
    case 0x01:  // PING
      return true;
    case 0x02:  // ACK
    case 0x03:
    case 0x06:  // CRYPTO
    case 0x1c:  // the transport's CONNECTION_CLOSE
      return packet != PacketType::ZeroRTT;
    case 0x07:  // NEW_TOKEN
    case 0x19:  // RETIRE_CONNECTION_ID
    case 0x1b:  // PATH_RESPONSE
    case 0x1e:  // HANDSHAKE_DONE
      return false;
    // What is left may go in 0-RTT but not in Initial or Handshake packets. Unknown types do not
    // get here, as `read_content` has already failed on them.
    default:
      return packet == PacketType::ZeroRTT;
  }
}

template <class... Kinds>
bool is_one_of(const Frame& frame) {
  return (std::holds_alternative<Kinds>(frame) || ...);
}

}  // namespace

Result<Frame> read_frame(Bytes& payload, PacketType type, std::vector<Range>& ranges) {
  ByteReader reader(payload);
  const std::uint64_t frame_type = TRY(reader.get_varint());
  auto frame = read_content(reader, frame_type, ranges);
  // Asked only after the content was read, so a malformed or cut-off frame reports that error even
  // in a packet that may not carry it.
  if (frame && !is_allowed(frame_type, type)) frame = fail(Error::InvalidPacket);
  // Also moved on after an error, perhaps into the middle of a frame, so reading cannot go on from
  // there. Only a failed read of the type leaves `payload` as it was.
  payload = reader.as_ref();
  return frame;
}

bool is_ack_eliciting(const Frame& frame) {
  // Names the exceptions, so a new kind of frame counts as ack-eliciting unless added here; in
  // `is_probing` a new kind counts as not probing.
  return !is_one_of<frame::Padding, frame::Ack, frame::ConnectionClose>(frame);
}

bool is_probing(const Frame& frame) {
  return is_one_of<frame::Padding, frame::NewConnectionId, frame::PathChallenge,
                   frame::PathResponse>(frame);
}

}  // namespace corvel_wire
