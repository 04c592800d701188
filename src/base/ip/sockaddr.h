#pragma once

#include <sys/socket.h>

#include <optional>

#include "ip/socket_address.h"

namespace ip {

// A socket address in the form of the system's calls.
struct Sockaddr {
  Sockaddr() = default;  // room for whatever a call writes
  explicit Sockaddr(const SocketAddress& address);

  sockaddr* get() { return reinterpret_cast<sockaddr*>(&storage); }
  const sockaddr* get() const { return reinterpret_cast<const sockaddr*>(&storage); }

  // None when it is neither an IPv4 nor an IPv6 address.
  std::optional<SocketAddress> address() const;

  sockaddr_storage storage{};
  socklen_t size = sizeof storage;
};

}  // namespace ip
