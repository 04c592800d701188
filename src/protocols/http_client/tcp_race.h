// Connecting to a host that has several addresses, of which some may not answer.

#pragma once

#include <functional>
#include <set>
#include <vector>

#include "async/tcp.h"
#include "async/time.h"
#include "error/io_error.h"

namespace http_client {

// Sees each socket before it connects: to bind it, or to keep it out of the tunnel. Called on any
// thread. If it fails, so does that attempt.
using SocketHook =
    std::function<platform::Result<>(async::TcpSocket&, const ip::SocketAddress& remote)>;

// Tries all addresses at once, each for `limit`. The first connection wins; else the failure is
// that of the last attempt to end.
async::Task<error::IoResult<async::TcpStream>> tcp_happy_eyeballs(std::set<ip::Address> addresses,
                                                                  std::uint16_t port,
                                                                  async::Duration limit);

// Tries them in their order. The next attempt begins when one fails, or has not succeeded after a
// moment (RFC 8305, section 5).
async::Task<error::IoResult<async::TcpStream>> connect_in_order(
    std::vector<ip::SocketAddress> addresses, SocketHook hook = nullptr);

}  // namespace http_client
