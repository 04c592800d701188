/*
 * Sets up both ends of the daemon's local socket and tells who is at the other end. A client
 * connects and then checks which user serves the socket. The listener first tries such a
 * connection itself, to find a daemon that is already running, and only then clears the path,
 * binds and opens the socket to all users. Accepted connections can be asked for the client's
 * process and privileges.
 */
#include "vayl_net/ipc_socket.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include "async/time.h"
#include "error/try.h"
#include "events/log.h"
#include "fs/directory.h"
#include "fs/remove.h"
#include "platform/paths.h"
#include "platform/peer.h"
#include "platform/processes.h"
#include "platform/socket_path.h"
#include "text/utf8.h"

namespace vayl_net {

namespace {

constexpr const char* socket_name = "vayl_service";

std::string name_of(int process) {
  auto path = platform::executable_path(process);
  // Two things can be missing: an error means that the lookup failed, an empty path that the
  // process has ended. Either way the caller gets a placeholder, so an unknown name does not fail
  // the request.
  if (path && *path) return text::lossy_utf8(**path);
  std::string id = std::to_string(process);
  LOG_WARN("Failed to get path for client")
      .with("error", path ? "process " + id + " no longer exists"
                          : "proc_pidpath failed for pid " + id + ": " +
                                error::IoError(path.error()).to_text())
      .with("pid", process);
  return "<Unknown>";
}

}  // namespace

std::string sock_dir() { return platform::resolve("/tmp"); }

std::string ipc_socket_path() { return sock_dir() + "/" + socket_name; }

async::Task<error::IoResult<async::UnixStream>> ipc_connect() {
  auto socket = CO_TRY(platform::socket_path(sock_dir(), socket_name));
  auto stream = CO_TRY(co_await async::UnixStream::connect(socket.path));
  auto server = CO_TRY(platform::peer_credentials(stream.descriptor().get()));
  // Any user can create a file in /tmp, so the path alone does not prove who serves it. Root is
  // accepted, and so is the caller's own user, for a daemon that runs without root.
  if (server.user != 0 && server.user != ::geteuid()) {
    co_return std::unexpected(error::IoError(
        error::IoKind::permission_denied, "the socket " + ipc_socket_path() +
                                              " is served by user " + std::to_string(server.user) +
                                              ", not by the daemon"));
  }
  LOG_INFO("Connected to ipc socket").with("name", socket_name).with("path", ipc_socket_path());
  co_return stream;
}

async::Task<error::Result<async::UnixListener>> ipc_listener() {
  std::string path = ipc_socket_path();
  // With a time-out, since an impostor that never accepts would keep the daemon from starting.
  auto running = co_await async::timeout(std::chrono::seconds(2), ipc_connect());
  // Any other outcome, be it a refusal, a time-out or a server of another user, counts as no
  // running daemon, and start-up goes on.
  if (running && *running) co_return std::unexpected("another daemon is listening on " + path);

  std::string directory = CO_TRY(fs::create_dir_all_safe(sock_dir()));
  // A socket file outlives its process, and bind fails while the path exists.
  CO_TRY(fs::remove_path_under_nofollow(directory, socket_name), "failed to remove " + path);
  auto socket = CO_TRY(platform::socket_path(directory, socket_name));
  auto listener = CO_TRY(async::UnixListener::bind(socket.path), "failed to bind " + path);
  // The directory's sticky bit keeps others from putting a link in the socket's place.
  if (::chmod(path.c_str(), 0666) != 0) co_return platform::last_error();
  co_return listener;
}

std::string_view to_text(ExecContext context) {
  return context == ExecContext::Privileged ? "Privileged" : "Regular";
}

platform::Result<ClientInfo> client_info(async::UnixStream& stream) {
  auto peer = TRY(platform::peer_credentials(stream.descriptor().get()));
  // A process ID of 0 stands for an unknown process and is not looked up.
  return ClientInfo{
      .process_name = peer.process != 0 ? name_of(peer.process) : "<Unknown>",
      .process_id = static_cast<std::uint32_t>(std::max(peer.process, 0)),
      .exec_context = peer.user == 0 ? ExecContext::Privileged : ExecContext::Regular};
}

}  // namespace vayl_net
