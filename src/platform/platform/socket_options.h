// The options of sockets, also those that every system spells in its own way.

#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <span>
#include <string>

#include "platform/result.h"

namespace platform {

// Sets an option whose value is a number, such as SO_RCVBUF. A number that does not fit into an int
// becomes the largest that does.
Result<> set_option(int socket, int level, int option, std::int64_t value);

struct TcpInfo {
  std::uint32_t rtt_us = 0;  // smoothed
  std::uint64_t bytes_sent = 0;
  std::uint64_t bytes_retransmitted = 0;
};
Result<TcpInfo> query_tcp_info(int socket);

// A member that is not set stays as the system has it.
struct TcpKeepalive {
  std::optional<std::chrono::seconds> time;      // without traffic, until the first probe
  std::optional<std::chrono::seconds> interval;  // between probes
  std::optional<std::uint32_t> retries;
};
Result<> set_tcp_keepalive(int socket, const TcpKeepalive& keepalive);

// Limits how long connecting may take. On some systems an established connection also ends when the
// peer has not acknowledged data for as long.
Result<> set_tcp_connection_timeout(int socket, std::chrono::seconds timeout);

// Datagrams that do not fit into the interface's MTU fail with std::errc::message_size, and no
// router splits the others.
Result<> set_dont_fragment(int socket);

// The socket's packets leave through this interface even where routes lead into a tunnel, and it
// takes only what arrives there. Binding its address does not do that on every system. Before
// connecting; fails with std::errc::no_such_device.
Result<> bind_to_interface(int socket, const std::string& interface);
// The same for the interface that has this address, of 4 or 16 bytes; fails with
// std::errc::address_not_available.
Result<> bind_to_interface_of(int socket, std::span<const std::uint8_t> address);

}  // namespace platform
