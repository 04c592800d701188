/*
 * Has a child process connect to a listening socket and checks that the accepted end reports the
 * child's process, user and group. When run as root, the child first takes on other ids, so that
 * its credentials differ from the listener's. A socket without a peer must give an error.
 */
#include "platform/peer.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

#include "platform/descriptor.h"
#include "platform/paths.h"
#include "platform/temporary_root.h"

namespace platform {

TEST(Peer, IsTheProcessThatConnected) {
  TemporaryRoot root;
  sockaddr_un address = {.sun_family = AF_UNIX};
  resolve("/tmp/socket").copy(address.sun_path, sizeof(address.sun_path) - 1);
  auto* name = reinterpret_cast<sockaddr*>(&address);
  // Nonblocking, so that accept() below fails at once rather than hang when no connection waits.
  Descriptor listener(socket(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0));
  EXPECT_EQ(peer_credentials(listener.get()).error(), std::errc::not_connected);
  ASSERT_EQ(bind(listener.get(), name, sizeof(address)), 0);
  // Connecting takes write permission on the socket, which the child would lack after giving up
  // root.
  ASSERT_EQ(chmod(address.sun_path, 0777), 0);
  ASSERT_EQ(listen(listener.get(), 1), 0);

  int client = fork();
  if (client == 0) {
    // The group goes first, since setgid() would be refused once root's user id is gone.
    if (getuid() == 0 && (setgid(1234) != 0 || setuid(4321) != 0)) _exit(1);
    _exit(connect(socket(AF_UNIX, SOCK_STREAM, 0), name, sizeof(address)));
  }
  int status = -1;
  waitpid(client, &status, 0);
  ASSERT_EQ(status, 0);
  // The child has exited by now, but its connection still waits here with the credentials it had
  // when connecting.
  Descriptor connection(accept(listener.get(), nullptr, nullptr));
  auto peer = peer_credentials(connection.get());
  ASSERT_TRUE(peer);
  EXPECT_EQ(peer->process, client);
  EXPECT_EQ(peer->user, getuid() == 0 ? 4321 : getuid());
  EXPECT_EQ(peer->group, getuid() == 0 ? 1234 : getgid());
}

}  // namespace platform
