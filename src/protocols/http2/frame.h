// The frames of HTTP/2 as values, and their writing (RFC 9113, sections 4 and 6).

#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "http2/error.h"

namespace http2 {

using StreamId = std::uint32_t;
using Bytes = std::span<const std::uint8_t>;

inline constexpr std::string_view preface = "PRI * HTTP/2.0\r\n\r\nSM\r\n\r\n";
inline constexpr std::size_t frame_header_size = 9;
inline constexpr std::uint32_t default_frame_size = 16384;
inline constexpr std::uint32_t largest_frame_size = (1 << 24) - 1;
inline constexpr std::uint32_t default_window = 65535;
inline constexpr std::uint32_t largest_window = 0x7fff'ffff;
inline constexpr StreamId largest_stream_id = 0x7fff'ffff;

enum class FrameType : std::uint8_t {
  data,
  headers,
  priority,
  reset,
  settings,
  push_promise,
  ping,
  go_away,
  window_update,
  continuation,
};

namespace flag {
inline constexpr std::uint8_t end_stream = 0x1;
inline constexpr std::uint8_t ack = 0x1;
inline constexpr std::uint8_t end_headers = 0x4;
inline constexpr std::uint8_t padded = 0x8;
inline constexpr std::uint8_t priority = 0x20;
}  // namespace flag

struct FrameHeader {
  FrameType type = FrameType::data;
  std::uint8_t flags = 0;
  StreamId stream = 0;
};

struct Settings {
  std::optional<std::uint32_t> header_table_size;
  std::optional<std::uint32_t> enable_push;
  std::optional<std::uint32_t> max_concurrent_streams;
  std::optional<std::uint32_t> initial_window_size;
  std::optional<std::uint32_t> max_frame_size;
  std::optional<std::uint32_t> max_header_list_size;
  std::optional<std::uint32_t> enable_connect_protocol;

  // From entries of six bytes. Empty if a value is out of its range.
  static std::optional<Settings> from_payload(Bytes payload);
};

// A number in network order, of up to four bytes.
std::uint32_t read_number(Bytes bytes);

// All append to `out`.
void write_frame(std::string& out, FrameHeader header, std::string_view payload = {});
void write_settings(std::string& out, const Settings& settings);
void write_reset(std::string& out, StreamId stream, Reason reason);
void write_window_update(std::string& out, StreamId stream, std::uint32_t increment);
void write_go_away(std::string& out, StreamId last_stream, Reason reason,
                   std::string_view debug_data = {});
// HEADERS, and as many CONTINUATIONs as the block needs.
void write_header_block(std::string& out, StreamId stream, std::string_view block, bool ends_stream,
                        std::size_t max_frame_size);

}  // namespace http2
