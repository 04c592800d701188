/*
 * Opens, binds, connects and accepts TCP sockets, with connecting done as a task. The connecting
 * helpers report "not yet" as -1 with EAGAIN to the io() call that runs them. A TcpSocket hands
 * its descriptor on to the TcpStream or TcpListener it becomes, and is spent after that.
 */
#include "async/tcp.h"

#include "error/try.h"
#include "ip/sockaddr.h"
#include "platform/socket_options.h"

namespace async {

namespace {

// -1 and EAGAIN while the system is still at it.
int begin_connecting(int socket, const ip::Sockaddr& remote) {
  int result = ::connect(socket, remote.get(), remote.size);
  // An interrupted connect goes on in the background like one in progress, so it must not be begun
  // again.
  if (result != 0 && (errno == EINPROGRESS || errno == EINTR)) errno = EAGAIN;
  return result;
}
// SO_ERROR yields the failure of the attempt, if there was one. Zero may also mean that it is
// still under way; getpeername tells the two apart, as it fails with ENOTCONN until there is a
// peer.
int finish_connecting(int socket) {
  int failure = 0;
  socklen_t size = sizeof(failure);
  if (::getsockopt(socket, SOL_SOCKET, SO_ERROR, &failure, &size) != 0) return -1;
  if (failure != 0) {
    errno = failure;
    return -1;
  }
  ip::Sockaddr peer;
  int result = ::getpeername(socket, peer.get(), &peer.size);
  if (result != 0 && errno == ENOTCONN) errno = EAGAIN;
  return result;
}

Task<platform::Result<TcpStream>> connect_socket(Descriptor socket, ip::SocketAddress remote) {
  ip::Sockaddr system(remote);
  // exchange() returns the old value: false at the first attempt, which begins the connection, and
  // true at later ones, which only ask how it went.
  bool begun = false;
  CO_TRY(co_await socket.io(Direction::write, [&] {
    return std::exchange(begun, true) ? finish_connecting(socket.get())
                                      : begin_connecting(socket.get(), system);
  }));
  co_return TcpStream(std::move(socket), remote);
}

}  // namespace

Task<platform::Result<TcpStream>> TcpStream::connect(ip::SocketAddress remote) {
  auto socket = CO_TRY(TcpSocket::open(remote.address));
  co_return co_await std::move(socket).connect(remote);
}

platform::Result<TcpListener> TcpListener::bind(const ip::SocketAddress& local) {
  auto socket = TRY(TcpSocket::open(local.address));
  // Connections of an earlier process that still linger do not stand in the way.
  std::ignore = platform::set_option(socket.descriptor().get(), SOL_SOCKET, SO_REUSEADDR, 1);
  TRY(socket.bind(local));
  return std::move(socket).listen();
}

platform::Result<TcpStream> TcpListener::accept_now() {
  ip::Sockaddr peer;
  auto connected = TRY(detail::accept_now(descriptor_, peer.get(), &peer.size));
  return TcpStream(std::move(connected), peer.address().value_or(ip::SocketAddress()));
}

platform::Result<TcpSocket> TcpSocket::open(const ip::Address& like) {
  return TcpSocket(TRY(detail::open_socket(like.is_v6() ? AF_INET6 : AF_INET, SOCK_STREAM)));
}

platform::Result<> TcpSocket::bind(const ip::SocketAddress& local) {
  return detail::bind_socket(descriptor_, local);
}

Task<platform::Result<TcpStream>> TcpSocket::connect(const ip::SocketAddress& remote) && {
  // The descriptor and a copy of the address move into the task here, so neither this socket nor
  // `remote` has to outlive the call.
  return connect_socket(std::move(descriptor_), remote);
}

platform::Result<TcpListener> TcpSocket::listen(int backlog) && {
  if (::listen(descriptor_.get(), backlog) != 0) return platform::last_error();
  return TcpListener(std::move(descriptor_));
}

}  // namespace async
