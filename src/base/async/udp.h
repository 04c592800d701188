// UDP sockets.

#pragma once

#include "async/socket.h"

namespace async {

// Sends and receives whole datagrams; one that is longer than the buffer is cut to its size. The
// forms that begin with try_ do not wait but fail with std::errc::operation_would_block.
class UdpSocket {
 public:
  struct Received {
    std::size_t size;
    ip::SocketAddress sender;
  };

  // For addresses of the same kind (IPv4 or IPv6) as `like`.
  static platform::Result<UdpSocket> open(const ip::Address& like);

  platform::Result<> bind(const ip::SocketAddress& local);
  // From then on, datagrams go to `remote` without being told, and only its own are received.
  platform::Result<> connect(const ip::SocketAddress& remote);

  auto receive(std::span<std::uint8_t> buffer) {
    return descriptor_.io(Direction::read, [=, this] { return try_receive(buffer); });
  }
  auto receive_from(std::span<std::uint8_t> buffer) {
    return descriptor_.io(Direction::read, [=, this] { return try_receive_from(buffer); });
  }
  auto send(std::span<const std::uint8_t> datagram) {
    return descriptor_.io(Direction::write, [=, this] { return try_send(datagram); });
  }
  auto send_to(std::span<const std::uint8_t> datagram, const ip::SocketAddress& remote) {
    return descriptor_.io(Direction::write, [=, this] { return try_send_to(datagram, remote); });
  }

  platform::Result<std::size_t> try_receive(std::span<std::uint8_t> buffer);
  platform::Result<Received> try_receive_from(std::span<std::uint8_t> buffer);
  platform::Result<std::size_t> try_send(std::span<const std::uint8_t> datagram);
  platform::Result<std::size_t> try_send_to(std::span<const std::uint8_t> datagram,
                                            const ip::SocketAddress& remote);

  // To set options, or for system calls of one's own. udp_batch.h takes many datagrams at once.
  Descriptor& descriptor() { return descriptor_; }

 private:
  explicit UdpSocket(Descriptor opened) : descriptor_(std::move(opened)) {}

  Descriptor descriptor_;
};

}  // namespace async
