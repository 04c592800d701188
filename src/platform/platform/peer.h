// Who is at the other end of a Unix-domain socket.

#pragma once

#include <cstdint>

#include "platform/result.h"

namespace platform {

// As they were when the peer connected, or made the socket pair.
struct PeerCredentials {
  std::uint32_t user = 0;
  std::uint32_t group = 0;
  int process = 0;  // 0 when the system does not tell
};

Result<PeerCredentials> peer_credentials(int socket);

}  // namespace platform
