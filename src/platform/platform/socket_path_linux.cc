/*
 * Returns the plain path if it fits into a socket address, otherwise one that leads through an
 * open descriptor of the directory.
 */
#include "platform/socket_path.h"

#include <fcntl.h>
#include <sys/un.h>

namespace platform {

Result<SocketPath> socket_path(const std::string& directory, const std::string& name) {
  std::string path = directory + "/" + name;
  // Strictly less, which leaves room for the final NUL.
  if (path.size() < sizeof(sockaddr_un::sun_path)) return SocketPath{{}, std::move(path)};
  Descriptor opened(::open(directory.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
  if (!opened) return last_error();
  path = "/proc/self/fd/" + std::to_string(opened.get()) + "/" + name;
  return SocketPath{std::move(opened), std::move(path)};
}

}  // namespace platform
