#include "ipc_socket/ipc_socket.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include "error/try.h"
#include "events/log.h"
#include "fs/directory.h"
#include "platform/files.h"
#include "platform/paths.h"
#include "platform/peer.h"
#include "platform/processes.h"
#include "platform/socket_path.h"
#include "text/utf8.h"
#include "uuid/identifier.h"

namespace ipc_socket {

namespace {

constexpr const char* socket_name = "vayl_service";

std::string name_of(int process) {
  auto path = platform::executable_path(process);
  if (path && *path) return text::lossy_utf8(**path);
  std::string id = std::to_string(process);
  LOG_WARN("Failed to get path for client")
      .with("error", path ? "process " + id + " no longer exists"
                          : "proc_pidpath failed for pid " + id + ": " +
                                error::IoError(path.error()).to_text())
      .with("pid", process);
  return "<Unknown>";
}

// Lets all users connect to the socket, and gives it the name that clients know. Whatever has that
// name goes, but for a directory with content, which is left under the socket's first name.
platform::Result<> publish(const std::string& socket) {
  // The directory's sticky bit keeps others from putting a link in the socket's place.
  if (::chmod(socket.c_str(), 0666) != 0) return platform::last_error();

  // A socket cannot replace a directory, but it can change places with one. Others may be making
  // and removing it all the time.
  const std::string path = ipc_socket_path();
  for (int attempts_left = 1000;; --attempts_left) {
    if (::rename(socket.c_str(), path.c_str()) == 0) return {};
    if (errno != EISDIR || attempts_left == 0) return platform::last_error();
    if (platform::exchange_names(socket, path)) break;
  }
  if (::rmdir(socket.c_str()) != 0)
    LOG_WARN("Moved a directory aside that was in the IPC socket's place").with("path", socket);
  return {};
}

}  // namespace

std::string sock_dir() { return platform::resolve("/tmp"); }

std::string ipc_socket_path() { return sock_dir() + "/" + socket_name; }

async::Task<error::IoResult<async::UnixStream>> ipc_connect() {
  auto socket = CO_TRY(platform::socket_path(sock_dir(), socket_name));
  auto stream = CO_TRY(co_await async::UnixStream::connect(socket.path));
  auto server = CO_TRY(platform::peer_credentials(stream.descriptor().get()));
  if (server.user != 0 && server.user != ::geteuid()) {
    co_return std::unexpected(error::IoError(
        error::IoKind::permission_denied, "the socket " + ipc_socket_path() +
                                              " is served by user " + std::to_string(server.user) +
                                              ", not by the daemon"));
  }
  LOG_INFO("Connected to ipc socket").with("name", socket_name).with("path", ipc_socket_path());
  co_return stream;
}

error::Result<async::UnixListener> ipc_listener() {
  // Nobody can guess the name under which it is made, so nothing is in its way.
  const std::string directory = TRY(fs::create_dir_all_safe(sock_dir()));
  const std::string name = socket_name + ("." + uuid::Uuid::random().to_text());
  const std::string path = directory + "/" + name;
  auto socket = TRY(platform::socket_path(directory, name));
  auto listener = TRY(async::UnixListener::bind(socket.path), "failed to bind " + path);
  if (auto published = publish(path); !published) {
    ::unlink(path.c_str());
    return std::unexpected(error::Error(published.error()).context("failed to rename " + path));
  }
  return listener;
}

std::optional<SocketFile> socket_file() {
  struct stat status = {};
  if (::lstat(ipc_socket_path().c_str(), &status) != 0) return std::nullopt;
  return SocketFile{static_cast<std::uint64_t>(status.st_dev), status.st_ino};
}

std::string_view to_text(ExecContext context) {
  return context == ExecContext::Privileged ? "Privileged" : "Regular";
}

platform::Result<ClientInfo> client_info(async::UnixStream& stream) {
  auto peer = TRY(platform::peer_credentials(stream.descriptor().get()));
  return ClientInfo{
      .process_name = peer.process != 0 ? name_of(peer.process) : "<Unknown>",
      .process_id = static_cast<std::uint32_t>(std::max(peer.process, 0)),
      .user_id = peer.user,
      .exec_context = peer.user == 0 ? ExecContext::Privileged : ExecContext::Regular};
}

}  // namespace ipc_socket
