/*
 * Turns frames into bytes and SETTINGS payloads into values. The writers append a nine-byte header
 * and then the payload to the caller's string, so several frames can share one buffer. One table
 * of parameters, with the member and the range of each, serves both the reading and the writing of
 * settings.
 */
#include "http2/frame.h"

#include <utility>

namespace http2 {
namespace {

constexpr std::uint32_t any = 0xffff'ffff;

struct Parameter {
  std::uint16_t id;
  std::optional<std::uint32_t> Settings::* member;
  std::uint32_t least;
  std::uint32_t most;
};

// Section 6.5.2, and RFC 8441.
constexpr Parameter parameters[] = {
    {0x1, &Settings::header_table_size, 0, any},
    {0x2, &Settings::enable_push, 0, 1},
    {0x3, &Settings::max_concurrent_streams, 0, any},
    {0x4, &Settings::initial_window_size, 0, largest_window},
    {0x5, &Settings::max_frame_size, default_frame_size, largest_frame_size},
    {0x6, &Settings::max_header_list_size, 0, any},
    {0x8, &Settings::enable_connect_protocol, 0, 1},
};

// Highest byte first: 16,384 in three bytes is 00 40 00. Higher bytes are lost, so a payload must
// stay within largest_frame_size.
void write_number(std::string& out, std::size_t number, int size = 4) {
  while (size-- > 0) out += static_cast<char>(number >> (8 * size));
}

// Callers append exactly `payload_size` bytes afterwards, or the receiver would look for the next
// header in the wrong place.
void write_header(std::string& out, FrameHeader header, std::size_t payload_size) {
  write_number(out, payload_size, 3);
  out += static_cast<char>(header.type);
  out += static_cast<char>(header.flags);
  write_number(out, header.stream);
}

}  // namespace

std::uint32_t read_number(Bytes bytes) {
  std::uint32_t number = 0;
  for (const std::uint8_t byte : bytes) number = number << 8 | byte;
  return number;
}

std::optional<Settings> Settings::from_payload(Bytes payload) {
  Settings settings;
  // The size must be a multiple of six, as the spans are cut without a check.
  for (; !payload.empty(); payload = payload.subspan(6)) {
    const std::uint32_t id = read_number(payload.first(2));
    const std::uint32_t value = read_number(payload.subspan(2, 4));
    for (const Parameter& parameter : parameters) {
      // An unknown id matches no row and is skipped; of two entries with one id the later wins.
      if (parameter.id != id) continue;
      if (value < parameter.least || value > parameter.most) return std::nullopt;
      settings.*parameter.member = value;
    }
  }
  return settings;
}

void write_frame(std::string& out, FrameHeader header, std::string_view payload) {
  write_header(out, header, payload.size());
  out += payload;
}

void write_settings(std::string& out, const Settings& settings) {
  std::string payload;
  for (const Parameter& parameter : parameters) {
    // Only values that are set are written; with none, the frame is a bare header.
    if (auto value = settings.*parameter.member) {
      write_number(payload, parameter.id, 2);
      write_number(payload, *value);
    }
  }
  write_frame(out, {FrameType::settings}, payload);
}

void write_reset(std::string& out, StreamId stream, Reason reason) {
  write_header(out, {FrameType::reset, 0, stream}, 4);
  write_number(out, std::to_underlying(reason));
}

void write_window_update(std::string& out, StreamId stream, std::uint32_t increment) {
  write_header(out, {FrameType::window_update, 0, stream}, 4);
  write_number(out, increment);
}

void write_go_away(std::string& out, StreamId last_stream, Reason reason,
                   std::string_view debug_data) {
  // Eight bytes for the stream and the reason.
  write_header(out, {FrameType::go_away}, 8 + debug_data.size());
  write_number(out, last_stream);
  write_number(out, std::to_underlying(reason));
  out += debug_data;
}

void write_header_block(std::string& out, StreamId stream, std::string_view block, bool ends_stream,
                        std::size_t max_frame_size) {
  FrameHeader header{FrameType::headers, ends_stream ? flag::end_stream : std::uint8_t{0}, stream};
  // A block of 40,000 bytes at 16,384 a frame makes HEADERS, then CONTINUATIONs of 16,384 and
  // 7,232. END_STREAM stays on the HEADERS; END_HEADERS goes on the last frame, which may also be
  // the first. max_frame_size must not be 0, or the loop would not end.
  for (; block.size() > max_frame_size; block.remove_prefix(max_frame_size)) {
    write_frame(out, header, block.substr(0, max_frame_size));
    header = {FrameType::continuation, 0, stream};
  }
  header.flags |= flag::end_headers;
  write_frame(out, header, block);
}

}  // namespace http2
