#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>

#include "error/io_error.h"
#include "record/record.h"

namespace edge_dialer {

struct TcpKeepaliveConfig {
  std::chrono::nanoseconds time =
      std::chrono::seconds(3);  // without traffic, until the first probe
  std::chrono::nanoseconds interval = std::chrono::seconds(2);
  std::uint32_t retries = 5;
  RECORD(TcpKeepaliveConfig);

  std::chrono::nanoseconds tcp_timeout() const { return time + interval * retries; }
};

// Lets the owner of a tunnel configure its sockets.
class SocketConfigurator {
 public:
  virtual ~SocketConfigurator() = default;

  virtual std::string to_debug() const = 0;
  // Called after the socket is bound and before it connects.
  virtual error::IoResult<> configure_socket(int socket) const = 0;
  virtual std::optional<TcpKeepaliveConfig> tcp_keepalive() const { return std::nullopt; }
};

}  // namespace edge_dialer
