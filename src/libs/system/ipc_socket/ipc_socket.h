// The Unix-domain socket between the daemon and its clients.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "async/unix_socket.h"
#include "error/io_error.h"

namespace ipc_socket {

// The directory of the socket.
std::string sock_dir();
std::string ipc_socket_path();

// Anybody can make a socket of that name, so a client talks only to a server that is root or its
// own user.
async::Task<error::IoResult<async::UnixStream>> ipc_connect();

// The daemon's end, to which all users may connect. Takes the place of whatever lies there, which
// anybody may have made.
error::Result<async::UnixListener> ipc_listener();

// The file that clients find now.
struct SocketFile {
  std::uint64_t device = 0;
  std::uint64_t number = 0;
  bool operator==(const SocketFile&) const = default;
};
std::optional<SocketFile> socket_file();

enum class ExecContext : std::uint8_t { Privileged, Regular };  // root; anybody else
std::string_view to_text(ExecContext context);

struct ClientInfo {
  std::string process_name = "<Unknown>";  // the path of its executable
  std::uint32_t process_id = 0;            // 0 when the system does not tell
  std::uint32_t user_id = UINT32_MAX;      // nobody has this one
  ExecContext exec_context = ExecContext::Regular;
};

// Identifies the client. Fails when the system does not even tell the user.
platform::Result<ClientInfo> client_info(async::UnixStream& stream);

}  // namespace ipc_socket
