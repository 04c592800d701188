// The frames of one stream. What is read is written and read again as the same.

#include <algorithm>
#include <cstdlib>

#include "corvel_h3/stream.h"

namespace {

using namespace corvel_h3;
using State = Stream::State;

// Taking the last payload_size() bytes also tests that this size agrees with what to_bytes()
// wrote. The settings parser is tried on the remainder of every frame, whatever its type. Bytes
// are compared there, not structs, because `raw` is not written.
void check(const Frame& frame) {
  frame.to_text();
  std::vector<std::uint8_t> bytes = frame.to_bytes();
  auto again = Frame::from_bytes(frame.type, std::span(bytes).last(frame.payload_size()));
  if (!again || again->id != frame.id || !std::ranges::equal(again->rest, frame.rest)) std::abort();

  auto settings = ConnectionSettings::from_bytes(frame.rest);
  if (settings &&
      ConnectionSettings::from_bytes(settings->to_bytes())->to_bytes() != settings->to_bytes())
    std::abort();
}

// Feeds one byte at a time, so that each number and payload is also seen half complete. False
// means that the input ran out.
bool fill(Stream& stream, octets::ByteReader& in) {
  for (auto room = stream.spare_state_buf(); !room.empty(); room = stream.spare_state_buf()) {
    auto byte = in.get_u8();
    if (!byte) return false;
    room[0] = *byte;
    stream.fill(1);
  }
  return true;
}

bool step(Stream& stream, octets::ByteReader& in) {
  if (stream.state() == State::Data || stream.state() == State::SkipFramePayload) {
    if (!in.skip(stream.payload_left())) return false;
    stream.passed(stream.payload_left());
    return true;
  }
  // This relies on the order of the State values: those after FramePayload, apart from the two
  // handled above, end the run.
  if (stream.state() > State::FramePayload || !fill(stream, in)) return false;
  if (stream.state() == State::FrameType)
    return stream.set_frame_type(FrameType{stream.number()}).has_value();
  if (stream.state() == State::FramePayloadLen)
    return stream.set_payload_len(stream.number()).has_value();
  if (stream.state() == State::StreamType) {
    stream.set_kind(stream.number());
  } else if (auto frame = stream.take_frame()) {
    check(*frame);
  }
  return true;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  octets::ByteReader in({data, size});
  std::uint8_t choice = in.get_u8().value_or(0);
  // The low two bits of the first input byte choose the flags. The small limits are within reach
  // of short inputs.
  Stream stream(choice & 2, choice & 1, {.headers = 300, .priority_update = 20});
  while (step(stream, in)) continue;
  return 0;
}
