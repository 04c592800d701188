/*
 * Offers the services as Unix stream sockets, each bound to a file in one folder that is named
 * after the service. Listening and connecting share open_with, which checks the name, builds the
 * address and makes the socket. Listening first tries to connect, to tell a live listener from a
 * file left behind.
 */
#include "xpc/mach_service.h"

#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <filesystem>

#include "platform/paths.h"
#include "platform/socket_path.h"

namespace xpc {

namespace {

using platform::Descriptor;
using platform::Result;

constexpr int socket_flags = SOCK_NONBLOCK | SOCK_CLOEXEC;

std::string folder() { return platform::resolve("/var/db/platform/xpc"); }

// A new socket, on which `call`, bind or connect, has succeeded.
Result<Descriptor> open_with(int (*call)(int, const sockaddr*, socklen_t),
                             const std::string& service) {
  // A slash would lead out of the folder, and a zero byte would cut the path short. The explicit
  // size keeps the zero byte in the set.
  if (service.empty() || service.find_first_of(std::string_view("/\0", 2)) != std::string::npos)
    return std::unexpected(std::make_error_code(std::errc::invalid_argument));
  auto place = platform::socket_path(folder(), service);
  if (!place) return std::unexpected(place.error());
  sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
  // One byte must remain for the terminating zero, which comes from the zeroed address, as copy()
  // writes none.
  if (place->path.size() >= sizeof address.sun_path)
    return std::unexpected(std::make_error_code(std::errc::filename_too_long));
  place->path.copy(address.sun_path, place->path.size());

  Descriptor socket(::socket(AF_UNIX, SOCK_STREAM | socket_flags, 0));
  if (!socket || call(socket.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) != 0)
    return platform::last_error();
  return socket;
}

}  // namespace

// Only a refused connection shows that the file has no listener, and only then is it removed.
// Otherwise an existing file stays, and bind fails with address_in_use.
Result<Descriptor> listen_as(const std::string& service) {
  std::error_code failure;
  std::filesystem::create_directories(folder(), failure);
  if (failure) return std::unexpected(failure);
  // The file of a listener outlives it.
  if (auto other = connect_to(service); !other && other.error() == std::errc::connection_refused)
    ::unlink((folder() + "/" + service).c_str());
  auto socket = open_with(::bind, service);
  if (socket && ::listen(socket->get(), SOMAXCONN) != 0) return platform::last_error();
  return socket;
}

Result<Descriptor> accept_peer(int listener) {
  // On Linux an accepted socket does not inherit these flags from the listener, so they are given
  // again.
  Descriptor peer(::accept4(listener, nullptr, nullptr, socket_flags));
  if (!peer) return platform::last_error();
  return peer;
}

Result<Descriptor> connect_to(const std::string& service) { return open_with(::connect, service); }

}  // namespace xpc
