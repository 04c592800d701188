/*
 * Tests the daemon's socket and what it tells about its clients, with real sockets, processes and
 * users below a temporary root directory. `Client` forks a process that connects and then waits,
 * so that its identity can be read both while it lives and after it was killed. The other tests
 * put obstacles at the socket's path, start the listener and see whether a client gets through.
 * Some need root, since only root can change its user, and are skipped without it.
 */
#include "ipc_socket/ipc_socket.h"

#include <gmock/gmock.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <thread>

#include "async/testing.h"
#include "events/capture.h"
#include "fs/directory.h"
#include "platform/paths.h"
#include "platform/processes.h"
#include "platform/socket_path.h"
#include "platform/temporary_root.h"

namespace ipc_socket {
namespace {

using testing::ElementsAre;

// Owns the listener, which is thus closed once the one client is there.
async::Task<async::UnixStream> accept(async::UnixListener listener) {
  auto stream = co_await listener.accept();
  co_return std::move(*stream);
}

// A process that has connected to this one as another user, and waits.
class Client {
 public:
  explicit Client(unsigned user) {
    std::string path = *fs::create_dir_all_safe(sock_dir()) + "/vayl_service";
    auto listener = async::UnixListener::bind(path);
    EXPECT_TRUE(listener);
    // Connecting takes write access to the socket's file, which another user would lack.
    EXPECT_TRUE(fs::allow_user_write_access(path));
    process = ::fork();
    if (process == 0) {
      sockaddr_un address = {.sun_family = AF_UNIX};
      // The address starts out zeroed and the copy leaves at least its last byte alone, so the
      // path stays terminated.
      path.copy(address.sun_path, sizeof(address.sun_path) - 1);
      // The user has to change before connect(), as the system notes the peer's credentials at
      // that moment. The child leaves by _exit() so that it runs none of the test program's exit
      // handlers.
      if (user != ::getuid() && ::setuid(user) != 0) ::_exit(1);
      int socket = ::socket(AF_UNIX, SOCK_STREAM, 0);
      if (::connect(socket, reinterpret_cast<sockaddr*>(&address), sizeof(address)) != 0)
        ::_exit(1);
      // pause() returns -1 after a handled signal, so this goes on until the process is killed.
      while (::pause() != 0) {
      }
    }
    stream = runtime_.block_on(accept(std::move(*listener)));
    ::unlink(path.c_str());
  }
  ~Client() { end(); }
  // Waiting for the process matters as much as killing it: until then its id would remain in use.
  // The id becomes 0, so that the destructor does nothing after an explicit call.
  void end() {
    if (process == 0) return;
    ::kill(process, SIGKILL);
    ::waitpid(std::exchange(process, 0), nullptr, 0);
  }

  int process;
  std::optional<async::UnixStream> stream;

 private:
  async::Runtime runtime_{{.threads = 1}};
};

TEST(ClientInfo, NamesTheProcessThatConnected) {
  platform::TemporaryRoot root;
  Client client(::getuid());
  auto info = client_info(*client.stream);
  ASSERT_TRUE(info);
  // The child was forked without exec, so it has this test's own executable.
  EXPECT_EQ(info->process_name, platform::executable_path(::getpid())->value());
  EXPECT_EQ(info->process_id, static_cast<unsigned>(client.process));
  EXPECT_EQ(info->exec_context, ::getuid() == 0 ? ExecContext::Privileged : ExecContext::Regular);

  events::Capture log("ipc_socket");
  // Kept before `end()` sets the id to 0. The socket still tells the id of the dead process, but
  // no path can be found for it.
  std::string id = std::to_string(client.process);
  client.end();
  auto late = client_info(*client.stream);
  ASSERT_TRUE(late);
  EXPECT_EQ(late->process_name, "<Unknown>");
  EXPECT_EQ(std::to_string(late->process_id), id);
  EXPECT_THAT(log.lines(),
              ElementsAre("WARN ipc_socket: Failed to get path for client error=process " + id +
                          " no longer exists pid=" + id));
}

TEST(ClientInfo, OnlyRootIsPrivileged) {
  if (::getuid() != 0) GTEST_SKIP() << "only root can become another user";
  platform::TemporaryRoot root;
  Client client(4321);
  EXPECT_EQ(client_info(*client.stream)->exec_context, ExecContext::Regular);
}

ASYNC_TEST(IpcSocket, IsOpenToAllAndReplacesWhateverIsThere) {
  platform::TemporaryRoot root;
  // A directory with content can be neither replaced nor removed, so the first start has to
  // exchange names with it. The second start meets the socket left by the first.
  CO_ASSERT(fs::create_dir_all_safe(ipc_socket_path() + "/in the way"));
  for (int start = 0; start < 2; ++start) {
    auto listener = ipc_listener();
    CO_ASSERT(listener);
    struct stat status = {};
    ::stat(ipc_socket_path().c_str(), &status);
    EXPECT_EQ(status.st_mode & 0777, 0666u);
    EXPECT_TRUE(co_await ipc_connect());
  }
}

ASYNC_TEST(IpcSocket, CannotBeKeptAwayByWhoeverMakesADirectoryAgainAndAgain) {
  platform::TemporaryRoot root;
  const std::string path = ipc_socket_path();
  std::jthread hostile([&path](const std::stop_token& stop) {
    // Even rounds leave the directory standing, odd ones remove it, so it may come or go between
    // any two steps of the listener.
    for (int i = 0; !stop.stop_requested(); ++i) {
      ::mkdir(path.c_str(), 0777);
      if (i % 2) ::rmdir(path.c_str());
    }
  });
  for (int start = 0; start < 100; ++start) {
    auto listener = ipc_listener();
    CO_ASSERT(listener);
    EXPECT_TRUE(co_await ipc_connect());
    ::unlink(path.c_str());
  }
}

ASYNC_TEST(IpcSocket, MayLieDeeperThanASocketAddressReaches) {
  platform::TemporaryRoot root;
  // A socket address holds little more than 100 bytes of path, fewer than this one name.
  auto directory = *fs::create_dir_all_safe(platform::resolve("/" + std::string(200, 'x')));
  auto socket = platform::socket_path(directory, "socket").value();
  auto listener = async::UnixListener::bind(socket.path);
  EXPECT_TRUE(listener && co_await async::UnixStream::connect(socket.path));
  EXPECT_THAT(fs::read_dir(directory).value(), ElementsAre("socket"));
}

async::Task<> distrust_and_replace() {
  auto impostor = ipc_listener().value();
  // The system names whoever called listen() last.
  CO_ASSERT(::seteuid(65534) == 0);
  ::listen(impostor.descriptor().get(), 1);
  // Root again, so that the server's user 65534 is neither root nor the client's own.
  CO_ASSERT(::seteuid(0) == 0);
  EXPECT_EQ((co_await ipc_connect()).error().kind(), error::IoKind::permission_denied);
  auto daemon = ipc_listener();
  EXPECT_TRUE(daemon && co_await ipc_connect());
}

TEST(IpcSocket, OfAnotherUserIsNotTheDaemons) {
  // Checked outside the coroutine, because GTEST_SKIP() uses a plain return, which a coroutine may
  // not contain.
  if (::geteuid() != 0) GTEST_SKIP() << "needs root's rights";
  platform::TemporaryRoot root;
  async::Runtime({.test_clock = true}).block_on(distrust_and_replace());
}

}  // namespace
}  // namespace ipc_socket
