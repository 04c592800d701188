/*
 * Connects, binds and accepts stream sockets that are named by a path in the file system.
 * Connecting and binding share one helper that builds the address, and each stream or listener
 * takes over the descriptor made for it.
 */
#include "async/unix_socket.h"

#include <sys/un.h>

#include <chrono>
#include <cstring>

#include "async/time.h"
#include "error/try.h"

namespace async {

namespace {

// Applies `call`, which is bind or connect, to the address of `path`.
platform::Result<> with_address(int (*call)(int, const sockaddr*, socklen_t),
                                const Descriptor& socket, const std::string& path) {
  sockaddr_un address = {};
  address.sun_family = AF_UNIX;
  // The path needs a zero byte behind it, which the cleared address supplies, so a path as long as
  // sun_path is refused: where that has 108 bytes, 107 fit.
  if (path.size() >= sizeof(address.sun_path)) {
    return std::unexpected(make_error_code(std::errc::filename_too_long));
  }
  std::memcpy(address.sun_path, path.data(), path.size());
  if (call(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof(address)) != 0) {
    return platform::last_error();
  }
  return {};
}

}  // namespace

// Takes the path by value, since the coroutine may sleep between tries and needs it again for
// each. All tries use the same socket.
Task<platform::Result<UnixStream>> UnixStream::connect(std::string path) {
  UnixStream stream(CO_TRY(detail::open_socket(AF_UNIX, SOCK_STREAM)));
  for (;;) {
    auto connected = with_address(::connect, stream.descriptor(), path);
    if (connected) co_return stream;
    if (connected.error() != std::errc::operation_would_block) {
      co_return std::unexpected(connected.error());
    }
    // The listener's queue is full. The system does not tell when there is room again.
    co_await sleep(std::chrono::milliseconds(10));
  }
}

platform::Result<std::pair<UnixStream, UnixStream>> UnixStream::pair() {
  int ends[2];
  if (::socketpair(AF_UNIX, SOCK_STREAM, 0, ends) != 0) return platform::last_error();
  return std::pair(UnixStream(Descriptor(platform::Descriptor(ends[0]))),
                   UnixStream(Descriptor(platform::Descriptor(ends[1]))));
}

platform::Result<UnixListener> UnixListener::bind(const std::string& path, int backlog) {
  auto socket = TRY(detail::open_socket(AF_UNIX, SOCK_STREAM));
  // From here on the file exists, but connections are refused until listen.
  TRY(with_address(::bind, socket, path));
  if (::listen(socket.get(), backlog) != 0) return platform::last_error();
  return UnixListener(std::move(socket));
}

platform::Result<UnixStream> UnixListener::accept_now() {
  return UnixStream(TRY(detail::accept_now(descriptor_, nullptr, nullptr)));
}

}  // namespace async
