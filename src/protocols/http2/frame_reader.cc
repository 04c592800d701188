/*
 * Cuts whole frames off the front of the input and turns each into a Frame or a connection error.
 * next() checks the length, then load() picks a loader by type. The loaders in the unnamed
 * namespace depend on the frame alone, while load_headers(), load_continuation() and
 * decode_fragment() share open_, undecoded_ and the HPACK decoder. A header block stays in open_
 * from HEADERS until END_HEADERS, and no other frame may come between.
 */
#include "http2/frame_reader.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "error/try.h"
#include "text/enum_table.h"

namespace http2 {
namespace {

constexpr std::size_t priority_size = 5;

std::string_view name_of(FrameType type) {
  constexpr text::EnumTable<FrameType> names{{"Data", "Headers", "Priority", "Reset", "Settings",
                                              "PushPromise", "Ping", "GoAway", "WindowUpdate",
                                              "Continuation"}};
  return type <= FrameType::continuation ? names[type] : "Unknown";
}

auto bad_frame(std::string_view frame, std::string_view error) {
  return violation(fmt::format("failed to load {} frame; err={}", frame, error));
}

// Without the reserved bit.
std::uint32_t read_31_bits(Bytes bytes) { return read_number(bytes.first(4)) & 0x7fff'ffff; }

// Allows the frames that a full list would take, a quarter more, and at least five. A list of
// 65536 bytes in frames of 16384 needs 4 and gets 4 + 1 = 5; one of 1048576 needs 64 and gets 80.
std::size_t calc_max_continuation_frames(std::size_t header_list_size, std::size_t frame_size) {
  const std::size_t needed = header_list_size / frame_size;
  return std::max<std::size_t>(needed + needed / 4, 5);
}

std::optional<Bytes> without_padding(FrameHeader header, Bytes payload) {
  if (!(header.flags & flag::padded)) return payload;
  // The first byte gives the length of the padding at the end. With 10 bytes and a padding of 3,
  // the data is the 6 bytes from index 1; a padding of 9 leaves no data, and one of 10 is refused.
  if (payload.empty() || payload[0] >= payload.size()) return std::nullopt;
  return payload.subspan(1, payload.size() - 1 - payload[0]);
}

Result<Frame> load_data(FrameHeader header, Bytes payload) {
  if (header.stream == 0) return bad_frame("DATA", "InvalidStreamId");
  auto data = without_padding(header, payload);
  if (!data) return bad_frame("DATA", "TooMuchPadding");
  return frame::Data{header.stream, *data, payload.size(), (header.flags & flag::end_stream) != 0};
}

Result<Frame> load_priority(FrameHeader header, Bytes payload) {
  if (header.stream == 0) return violation("invalid stream ID 0");
  if (payload.size() != priority_size) return bad_frame("PRIORITY", "InvalidPayloadLength");
  // The stream that this one depends on comes first, behind an exclusive bit that read_31_bits()
  // drops. Depending on itself is reported as a frame, not as a violation.
  if (read_31_bits(payload) == header.stream) return frame::BadPriority{header.stream};
  return frame::Ignored();
}

Result<Frame> load_reset(FrameHeader header, Bytes payload) {
  if (payload.size() != 4) return bad_frame("RESET", "InvalidPayloadLength");
  return frame::Reset{header.stream, Reason{read_number(payload)}};
}

Result<Frame> load_settings(FrameHeader header, Bytes payload) {
  if (header.stream != 0) return bad_frame("SETTINGS", "InvalidStreamId");
  if (header.flags & flag::ack) {
    if (!payload.empty()) return bad_frame("SETTINGS", "InvalidPayloadLength");
    return frame::SettingsAck();
  }
  if (payload.size() % 6 != 0) return bad_frame("SETTINGS", "InvalidPayloadAckSettings");
  auto settings = Settings::from_payload(payload);
  if (!settings) return bad_frame("SETTINGS", "InvalidSettingValue");
  return *settings;
}

Result<Frame> load_ping(FrameHeader header, Bytes payload) {
  if (header.stream != 0) return bad_frame("PING", "InvalidStreamId");
  if (payload.size() != 8) return bad_frame("PING", "BadFrameSize");
  return frame::Ping{payload, (header.flags & flag::ack) != 0};
}

Result<Frame> load_go_away(Bytes payload) {
  if (payload.size() < 8) return bad_frame("GO_AWAY", "BadFrameSize");
  return frame::GoAway{read_31_bits(payload), Reason{read_number(payload.subspan(4, 4))},
                       payload.subspan(8)};
}

Result<Frame> load_window_update(FrameHeader header, Bytes payload) {
  if (payload.size() != 4) return bad_frame("WINDOW_UPDATE", "BadFrameSize");
  const std::uint32_t increment = read_31_bits(payload);
  if (increment == 0) return bad_frame("WINDOW_UPDATE", "InvalidWindowUpdateValue");
  return frame::WindowUpdate{header.stream, increment};
}

}  // namespace

FrameReader::FrameReader(std::uint32_t max_frame_size, std::uint32_t max_header_list_size)
    : max_frame_size_(max_frame_size),
      max_header_list_size_(max_header_list_size),
      max_continuations_(calc_max_continuation_frames(max_header_list_size, max_frame_size)) {}

Result<std::optional<Frame>> FrameReader::next(Bytes& input) {
  if (input.size() < frame_header_size) return std::nullopt;
  const std::size_t size = read_number(input.first(3));
  // Judged from the header alone, so an oversized frame fails at once instead of making the caller
  // wait for all of it.
  if (size > max_frame_size_) return violation("frame too large", Reason::frame_size_error);
  if (input.size() < frame_header_size + size) return std::nullopt;

  const FrameHeader header{FrameType{input[3]}, input[4], read_31_bits(input.subspan(5))};
  const Bytes payload = input.subspan(frame_header_size, size);
  // Only the view moves on; the payload still points at the bytes it skipped. The frame counts as
  // taken even if load() then fails.
  input = input.subspan(frame_header_size + size);
  return TRY(load(header, payload));
}

Result<Frame> FrameReader::load(FrameHeader header, Bytes payload) {
  // A header block must arrive unbroken, so even an unknown type is an error here; outside a block
  // it is ignored below.
  if (open_ && header.type != FrameType::continuation)
    return violation(fmt::format("expected CONTINUATION, got {}", name_of(header.type)));
  switch (header.type) {
    case FrameType::data:
      return load_data(header, payload);
    case FrameType::headers:
      return load_headers(header, payload);
    case FrameType::priority:
      return load_priority(header, payload);
    case FrameType::reset:
      return load_reset(header, payload);
    case FrameType::settings:
      return load_settings(header, payload);
    case FrameType::push_promise:
      return violation("recv_push_promise: push is disabled");
    case FrameType::ping:
      return load_ping(header, payload);
    case FrameType::go_away:
      return load_go_away(payload);
    case FrameType::window_update:
      return load_window_update(header, payload);
    case FrameType::continuation:
      return load_continuation(header, payload);
  }
  return frame::Ignored();
}

Result<Frame> FrameReader::load_headers(FrameHeader header, Bytes payload) {
  if (header.stream == 0) return bad_frame("HEADERS", "InvalidStreamId");
  auto fragment = without_padding(header, payload);
  if (!fragment) return bad_frame("HEADERS", "TooMuchPadding");
  open_ = frame::Headers{header.stream, (header.flags & flag::end_stream) != 0, {}};
  continuations_ = 0;
  if (header.flags & flag::priority) {
    if (fragment->size() < priority_size) return bad_frame("HEADERS", "MalformedMessage");
    // A stream that depends on itself only marks the block, since returning here would leave its
    // fields undecoded.
    open_->block.is_malformed = read_31_bits(*fragment) == header.stream;
    fragment = fragment->subspan(priority_size);
  }
  return decode_fragment(*fragment, header.flags & flag::end_headers);
}

Result<Frame> FrameReader::load_continuation(FrameHeader header, Bytes payload) {
  if (!open_) return violation("received unexpected CONTINUATION frame");
  if (header.stream != open_->stream)
    return violation("CONTINUATION frame stream ID does not match previous frame stream ID");
  const bool is_last = header.flags & flag::end_headers;
  // The last frame is not counted: with a limit of 5, five unfinished ones pass and a sixth fails.
  if (!is_last && ++continuations_ > max_continuations_) {
    return violation(fmt::format("too_many_continuations, max = {}", max_continuations_),
                     Reason::enhance_your_calm, "too_many_continuations");
  }
  if (undecoded_.empty()) return decode_fragment(payload, is_last);

  // Fields of an over-size block are dropped, but one long field cut across many frames would
  // still pile up in undecoded_. This bounds it.
  if (open_->block.is_over_size &&
      undecoded_.size() + frame_header_size + payload.size() > max_header_list_size_) {
    return violation("CONTINUATION frame header block size over ignorable limit",
                     Reason::compression_error);
  }
  // Leaves undecoded_ empty for decode_fragment() to fill again, while the joined bytes live on
  // until that call returns.
  std::vector<std::uint8_t> joined = std::exchange(undecoded_, {});
  joined.insert(joined.end(), payload.begin(), payload.end());
  return decode_fragment(joined, is_last);
}

// Adds the whole fields to open_, then returns the finished block or keeps the rest for the next
// frame. The loop ends on an error or on a result without a field. NeedMore fails only in the last
// fragment; earlier it means that a field was cut between frames.
Result<Frame> FrameReader::decode_fragment(Bytes fragment, bool is_last) {
  decoder_.begin_fragment();
  auto field = decoder_.next(fragment);
  for (; field && *field; field = decoder_.next(fragment))
    open_->block.add(**field, max_header_list_size_);
  if (!field && (is_last || field.error() != hpack::DecoderError::NeedMore))
    return violation(fmt::format("failed HPACK decoding; err={}", to_text(field.error())));
  // undecoded_ is already empty here, so the next block starts without a leftover. Clearing open_
  // lets the other frame types through again.
  if (is_last) return *std::exchange(open_, std::nullopt);
  undecoded_.assign(fragment.begin(), fragment.end());
  return frame::Ignored();
}

}  // namespace http2
