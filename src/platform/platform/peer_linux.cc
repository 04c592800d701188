#include <sys/socket.h>

#include "platform/peer.h"

namespace platform {

Result<PeerCredentials> peer_credentials(int socket) {
  ucred peer;
  socklen_t size = sizeof(peer);
  if (getsockopt(socket, SOL_SOCKET, SO_PEERCRED, &peer, &size) != 0) return last_error();
  // Linux reports this user for a socket that has no peer, or one on the network.
  if (peer.uid == static_cast<uid_t>(-1)) {
    return std::unexpected(make_error_code(std::errc::not_connected));
  }
  return PeerCredentials{peer.uid, peer.gid, peer.pid};
}

}  // namespace platform
