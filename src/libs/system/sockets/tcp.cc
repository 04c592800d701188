/*
 * Opens a TCP socket of its bind address's family, sets the options and binds it; the first step
 * that fails ends this with its error.
 */
#include "sockets/tcp.h"

#include <netinet/in.h>
#include <netinet/tcp.h>

#include "error/try.h"

namespace sockets {

platform::Result<async::TcpSocket> TcpSocketBuilder::create_and_bind() const {
  auto socket = TRY(async::TcpSocket::open(bind_address.address));
  int descriptor = socket.descriptor().get();
  TRY(platform::set_option(descriptor, IPPROTO_TCP, TCP_NODELAY, no_delay));
  // Has to precede the bind, which is what it influences.
  TRY(platform::set_option(descriptor, SOL_SOCKET, SO_REUSEADDR, reuse_address));
  if (keepalive_time || keepalive_interval || keepalive_retries) {
    TRY(platform::set_tcp_keepalive(
        descriptor,
        {.time = keepalive_time, .interval = keepalive_interval, .retries = keepalive_retries}));
  }
  if (connection_timeout) {
    // Rounds down: 1900 ms become 1 s.
    TRY(platform::set_tcp_connection_timeout(
        descriptor, std::chrono::floor<std::chrono::seconds>(*connection_timeout)));
  }
  TRY(socket.bind(bind_address));
  return socket;
}

}  // namespace sockets
