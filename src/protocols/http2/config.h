#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <optional>

namespace http2 {

struct Config {
  // The bytes that the server may send before we have read them. At most 2^31 - 1.
  std::uint32_t initial_connection_window = 5 << 20;
  std::uint32_t initial_stream_window = 2 << 20;
  // Measures the path with pings and grows both windows to fill it, up to 16 MiB.
  bool adaptive_window = false;

  // Further settings that the server is told.
  std::uint32_t max_frame_size = 16384;  // up to 2^24 - 1
  std::uint32_t max_header_list_size = 16384;
  std::optional<std::uint32_t> header_table_size;
  std::optional<std::uint32_t> max_concurrent_streams;

  std::uint32_t initial_max_send_streams = 100;  // until the server has told its limit
  std::size_t max_send_buffer_size = 1 << 20;    // of each stream
  // Streams that we have reset and whose frames, still on their way, are dropped in silence.
  std::size_t max_concurrent_reset_streams = 10;

  // Pings after this long without a frame, and gives up if the answer takes the timeout.
  std::optional<std::chrono::nanoseconds> keep_alive_interval;
  std::chrono::nanoseconds keep_alive_timeout = std::chrono::seconds(20);
  bool keep_alive_while_idle = false;
};

}  // namespace http2
