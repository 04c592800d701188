/*
 * Steps a stream through its items by two counters: expected_, the size of the current item, and
 * filled_, how much of it has come. The caller fills spare_state_buf() until it is empty, then
 * hands number() to the setter for the state, or calls take_frame(). Types are checked for their
 * order and lengths against their limits before any payload is buffered. Every change of state
 * goes through enter(), which restarts both counters.
 */
#include "corvel_h3/stream.h"

#include "error/try.h"

namespace corvel_h3 {
namespace {

constexpr std::uint64_t max_payload_size = (1 << 24) - 1;  // of all frames but DATA
constexpr std::uint64_t max_settings_size = 256;
constexpr std::uint64_t max_id_size = 8;
constexpr std::uint64_t growth = 4096;

}  // namespace

Stream::Stream(std::uint64_t id, bool is_local, FrameLimits limits)
    : limits_{std::min(limits.headers, max_payload_size), limits.priority_update},
      state_(id & 2 ? State::StreamType : State::FrameType),
      kind_(id & 2 ? StreamKind::Unknown : StreamKind::Request),
      is_local_(is_local) {}

bool Stream::is_critical() const {
  return kind_ == StreamKind::Control || kind_ == StreamKind::QpackEncoder ||
         kind_ == StreamKind::QpackDecoder;
}

octets::WritableBytes Stream::spare_state_buf() {
  // A payload of 10000 bytes gets a buffer of 4096, then 8192, then 10000, each step only after
  // the last was filled.
  buffer_.resize(std::min(expected_, filled_ + growth));
  return std::span(buffer_).subspan(filled_);
}

void Stream::fill(std::size_t size) {
  filled_ += size;
  // The first byte of a varint tells its full length, so one byte is awaited at first and
  // expected_ is then corrected. A payload keeps the size that its frame announced.
  if (state_ != State::FramePayload && filled_ > 0)
    expected_ = octets::varint_parse_len(buffer_[0]);
}

std::uint64_t Stream::number() const { return octets::ByteReader(buffer_).get_varint().value(); }

void Stream::set_kind(std::uint64_t type) {
  // The first four kinds have the numbers of RFC 9114 section 6.2 and RFC 9204 section 4.2.
  kind_ = type < 4 ? static_cast<StreamKind>(type) : StreamKind::Unknown;
  if (kind_ == StreamKind::Control) return enter(State::FrameType);
  // Push streams are not critical, so they are drained like those of unknown types.
  enter(is_critical() ? State::QpackInstruction : State::Drain);
}

Result<> Stream::set_frame_type(FrameType type) {
  TRY(kind_ == StreamKind::Control ? check_on_control_stream(type) : check_on_request_stream(type));
  frame_type_ = type;
  enter(State::FramePayloadLen);
  return {};
}

Result<> Stream::check_on_control_stream(FrameType type) {
  using enum FrameType;
  // The exchange makes the first call the only one that accepts SETTINGS; a second SETTINGS falls
  // to the check below.
  if (!std::exchange(first_frame_seen_, true)) {
    return type == Settings ? Result<>() : fail(Error::MissingSettings);
  }
  if (type == Settings || type == Data || type == Headers || type == PushPromise)
    return fail(Error::FrameUnexpected);
  return {};
}

Result<> Stream::check_on_request_stream(FrameType type) {
  using enum FrameType;
  if (type == CancelPush || type == Settings || type == GoAway || type == MaxPushId ||
      type == PriorityUpdateRequest || type == PriorityUpdatePush) {
    return fail(Error::FrameUnexpected);
  }
  // Only who reads the status of a response knows which of its sections is the final one.
  if (is_local_ || (type != Data && type != Headers)) return {};
  // HEADERS, DATA, HEADERS makes the last section the trailers, and then neither type may follow.
  // HEADERS twice without DATA between them does not count as trailers.
  if (trailers_seen_ || (type == Data && !first_frame_seen_)) return fail(Error::FrameUnexpected);
  first_frame_seen_ = true;
  trailers_seen_ = type == Headers && data_seen_;
  data_seen_ |= type == Data;
  return {};
}

Result<> Stream::set_payload_len(std::uint64_t size) {
  State next = State::FramePayload;
  std::uint64_t limit = max_payload_size;
  switch (frame_type_) {
    case FrameType::Data:
      enter(State::Data, size);
      // An empty frame has nothing for the caller to pass, so this moves on to the next frame at
      // once.
      passed(0);
      return {};
    case FrameType::Headers:
      limit = limits_.headers;
      break;
    case FrameType::CancelPush:
    case FrameType::GoAway:
    case FrameType::MaxPushId:
      if (size == 0 || size > max_id_size) return fail(Error::FrameError);
      break;
    case FrameType::Settings:
      if (size > max_settings_size) return fail(Error::FrameError);
      break;
    case FrameType::PushPromise:
      if (size == 0) return fail(Error::FrameError);
      // The header section comes after a push id of up to 8 bytes.
      limit = limits_.headers + max_id_size;
      break;
    case FrameType::PriorityUpdateRequest:
    case FrameType::PriorityUpdatePush:
      if (size == 0) return fail(Error::FrameError);
      limit = limits_.priority_update;
      break;
    default:
      next = State::SkipFramePayload;
  }
  // The second bound matters for priority_update, which the constructor does not cap, and for
  // PUSH_PROMISE, whose limit may exceed it by 8.
  if (size > std::min(limit, max_payload_size)) return fail(Error::ExcessiveLoad);
  enter(next, size);
  if (next == State::SkipFramePayload) passed(0);
  return {};
}

Result<Frame> Stream::take_frame() {
  // Taken before enter() sets filled_ to 0. The bytes themselves stay in buffer_, which the frame
  // is parsed from.
  octets::Bytes payload = std::span(buffer_).first(filled_);
  enter(State::FrameType);
  return Frame::from_bytes(frame_type_, payload);
}

void Stream::passed(std::size_t size) {
  filled_ += size;
  // Tests for equality, so the caller must never pass more than payload_left().
  if (filled_ == expected_) enter(State::FrameType);
}

void Stream::finish() {
  enter(State::Finished);
  // Assigning an empty vector gives the memory back, where clear() would keep the capacity.
  buffer_ = std::vector<std::uint8_t>();
}

void Stream::enter(State state, std::uint64_t expected) {
  state_ = state;
  expected_ = expected;
  filled_ = 0;
}

}  // namespace corvel_h3
