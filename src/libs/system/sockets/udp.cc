/*
 * Sets options on UDP sockets through their descriptors and passes on the system's errors.
 */
#include "sockets/udp.h"

#include "error/try.h"
#include "platform/socket_options.h"

namespace sockets {

platform::Result<> set_no_fragment(async::UdpSocket& socket) {
  // The address is not used; without a peer this returns the error.
  TRY(async::peer_address(socket.descriptor()));
  return platform::set_dont_fragment(socket.descriptor().get());
}

platform::Result<> set_receive_buffer_size(async::UdpSocket& socket, int bytes) {
  return platform::set_option(socket.descriptor().get(), SOL_SOCKET, SO_RCVBUF, bytes);
}

}  // namespace sockets
