#pragma once

#include "async/udp.h"

namespace sockets {

// For a connected socket: what is too large for the path is lost, not split.
platform::Result<> set_no_fragment(async::UdpSocket& socket);

platform::Result<> set_receive_buffer_size(async::UdpSocket& socket, int bytes);

}  // namespace sockets
