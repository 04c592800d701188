// TCP sockets with the options that connections to the edge and the proxies need.

#pragma once

#include <chrono>
#include <cstdint>
#include <optional>

#include "async/tcp.h"
#include "platform/socket_options.h"

namespace sockets {

struct TcpSocketBuilder {
  ip::SocketAddress bind_address;
  bool no_delay = false;
  bool reuse_address = false;
  // Keepalive is enabled when any of the three values is set.
  std::optional<std::chrono::seconds> keepalive_time;
  std::optional<std::chrono::seconds> keepalive_interval;
  std::optional<std::uint32_t> keepalive_retries;
  std::optional<std::chrono::milliseconds> connection_timeout;  // counts in whole seconds

  platform::Result<async::TcpSocket> create_and_bind() const;
};

using platform::query_tcp_info;

}  // namespace sockets
