/*
 * Makes the system calls of a datagram socket and turns their outcomes into Results. The waiting
 * forms in the header hand the try_ functions to Descriptor::io, so these report a socket that is
 * not ready as an error.
 */
#include "async/udp.h"

#include "error/try.h"
#include "ip/sockaddr.h"

namespace async {

platform::Result<UdpSocket> UdpSocket::open(const ip::Address& like) {
  return UdpSocket(TRY(detail::open_socket(like.is_v6() ? AF_INET6 : AF_INET, SOCK_DGRAM)));
}

platform::Result<> UdpSocket::bind(const ip::SocketAddress& local) {
  return detail::bind_socket(descriptor_, local);
}

platform::Result<> UdpSocket::connect(const ip::SocketAddress& remote) {
  ip::Sockaddr system(remote);
  if (::connect(descriptor_.get(), system.get(), system.size) != 0) return platform::last_error();
  return {};
}

platform::Result<std::size_t> UdpSocket::try_receive(std::span<std::uint8_t> buffer) {
  // A size of 0 is an empty datagram, not the end of a stream.
  return detail::to_result(::recv(descriptor_.get(), buffer.data(), buffer.size(), 0));
}

platform::Result<UdpSocket::Received> UdpSocket::try_receive_from(std::span<std::uint8_t> buffer) {
  ip::Sockaddr sender;
  // The call reads sender.size as the room for the address and replaces it with the length of the
  // address.
  auto size = TRY(detail::to_result(
      ::recvfrom(descriptor_.get(), buffer.data(), buffer.size(), 0, sender.get(), &sender.size)));
  // The datagram has left the queue by now, so an address that cannot be converted becomes a
  // default one instead of an error.
  return Received{static_cast<std::size_t>(size), sender.address().value_or(ip::SocketAddress())};
}

platform::Result<std::size_t> UdpSocket::try_send(std::span<const std::uint8_t> datagram) {
  return detail::to_result(::send(descriptor_.get(), datagram.data(), datagram.size(), 0));
}

platform::Result<std::size_t> UdpSocket::try_send_to(std::span<const std::uint8_t> datagram,
                                                     const ip::SocketAddress& remote) {
  ip::Sockaddr system(remote);
  return detail::to_result(
      ::sendto(descriptor_.get(), datagram.data(), datagram.size(), 0, system.get(), system.size));
}

}  // namespace async
