// TCP connections.
//
//   auto stream = co_await TcpStream::connect(remote);
//
//   auto socket = TcpSocket::open(remote.address);                  // with options
//   setsockopt(socket->descriptor().get(), ...);
//   auto stream = co_await std::move(*socket).connect(remote);

#pragma once

#include "async/socket.h"

namespace async {

class TcpStream final : public SocketStream {
 public:
  TcpStream(Descriptor connected, const ip::SocketAddress& peer)
      : SocketStream(std::move(connected)), peer_(peer) {}

  static Task<platform::Result<TcpStream>> connect(ip::SocketAddress remote);

  const ip::SocketAddress& peer() const { return peer_; }

 private:
  ip::SocketAddress peer_;
};

class TcpListener {
 public:
  explicit TcpListener(Descriptor listening) : descriptor_(std::move(listening)) {}

  static platform::Result<TcpListener> bind(const ip::SocketAddress& local);

  // Completes with the next connection, a TcpStream. Failures concern that connection or the means
  // of this process, not the listener; the next call may succeed.
  auto accept() {
    return descriptor_.io(Direction::read, [this] { return accept_now(); });
  }

  Descriptor& descriptor() { return descriptor_; }

 private:
  platform::Result<TcpStream> accept_now();

  Descriptor descriptor_;
};

// A socket on its way to one of the above.
class TcpSocket {
 public:
  // For addresses of the same kind (IPv4 or IPv6) as `like`.
  static platform::Result<TcpSocket> open(const ip::Address& like);

  platform::Result<> bind(const ip::SocketAddress& local);
  Task<platform::Result<TcpStream>> connect(const ip::SocketAddress& remote) &&;
  platform::Result<TcpListener> listen(int backlog = 1024) &&;

  Descriptor& descriptor() { return descriptor_; }

 private:
  explicit TcpSocket(Descriptor opened) : descriptor_(std::move(opened)) {}

  Descriptor descriptor_;
};

}  // namespace async
