#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <span>

#include "ip/socket_address.h"
#include "platform/result.h"

namespace speedtracer {

struct Datagram {
  std::span<const std::uint8_t> bytes;  // within the buffer, which cuts it off
  ip::SocketAddress sender;
};

// Blocks until a datagram comes; fails with std::errc::timed_out at the deadline.
platform::Result<Datagram> receive_until(int socket, std::chrono::steady_clock::time_point deadline,
                                         std::span<std::uint8_t> buffer);

}  // namespace speedtracer
