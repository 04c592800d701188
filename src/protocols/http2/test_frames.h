// For tests: what a server sends, right or wrong, as bytes.

#pragma once

#include <bit>
#include <string>
#include <utility>

#include "http/message.h"
#include "http2/frame.h"

namespace http2::test_frames {

inline std::string frame(FrameType type, std::uint8_t flags, StreamId id,
                         std::string_view payload = {}) {
  std::string bytes;
  write_frame(bytes, {type, flags, id}, payload);
  return bytes;
}

// A literal that stays outside the table.
inline std::string field(const std::string& name, const std::string& value) {
  // The braces make a string of two characters, a zero byte and the length of the name. Each
  // length has to fit the 7-bit prefix of HPACK, so name and value may have at most 126 bytes.
  return std::string{0, static_cast<char>(name.size())} + name + static_cast<char>(value.size()) +
         value;
}

// An indexed field: the high bit marks it, and 8 is the entry of HPACK's static table.
inline const std::string status_200 = "\x88";

inline http::Request request(http::Method method = {}, http::Body body = {},
                             std::string_view uri = "https://host/") {
  auto made = http::Request::create(method, uri).value();
  made.body = std::move(body);
  return made;
}

inline std::string number(std::uint32_t value) {
  // Frames carry numbers in big-endian order, so on a little-endian host 1 becomes 00 00 00 01.
  // The length 4 is passed below because the bytes may contain zeros.
  value = std::byteswap(value);
  return {reinterpret_cast<const char*>(&value), 4};
}
inline std::string times(std::size_t count, std::string_view text) {
  std::string all;
  while (count-- > 0) all += text;
  return all;
}
inline std::string head(StreamId id, std::string_view block = status_200, bool ends = false) {
  // As a number `ends` is 0 or 1, and 1 is the END_STREAM bit: 4 | 1 gives 5.
  return frame(FrameType::headers, flag::end_headers | ends, id, block);
}
inline std::string answer(StreamId id) {
  return head(id) + frame(FrameType::data, flag::end_stream, id, "hi");
}
inline std::string reset_with(Reason reason, StreamId id = 1) {
  return frame(FrameType::reset, 0, id, number(std::to_underlying(reason)));
}
inline std::string window(StreamId id, std::uint32_t increment) {
  return frame(FrameType::window_update, 0, id, number(increment));
}
inline std::string go_away_after(StreamId last, std::uint32_t code = 0,
                                 std::string debug_data = "") {
  return frame(FrameType::go_away, 0, 0, number(last) + number(code) + debug_data);
}
inline std::string setting(char id, std::uint32_t value) {
  // The identifier takes two bytes, the first of them zero, and the value four, so the payload is
  // six bytes long.
  return frame(FrameType::settings, 0, 0, std::string{0, id} + number(value));
}

}  // namespace http2::test_frames
