// The code that all kinds of sockets share.

#pragma once

#include <sys/socket.h>

#include "async/byte_stream.h"
#include "async/descriptor.h"
#include "ip/socket_address.h"

namespace async {

// A connected socket. Dropping it closes the connection.
class SocketStream : public ByteStream {
 public:
  // To set options, or for system calls of one's own.
  Descriptor& descriptor() { return descriptor_; }

 protected:
  explicit SocketStream(Descriptor connected) : descriptor_(std::move(connected)) {}

 private:
  std::optional<platform::Result<std::size_t>> poll_source(std::span<std::uint8_t> buffer,
                                                           Waiter& waiter,
                                                           Context& context) noexcept override;
  std::optional<platform::Result<std::size_t>> poll_write(std::span<const std::uint8_t> bytes,
                                                          Waiter& waiter,
                                                          Context& context) noexcept override;
  std::optional<platform::Result<>> poll_shutdown(Waiter& waiter,
                                                  Context& context) noexcept override;

  Descriptor descriptor_;
};

// Where a TCP or UDP socket is bound, and what it is connected to.
platform::Result<ip::SocketAddress> local_address(const Descriptor& socket);
platform::Result<ip::SocketAddress> peer_address(const Descriptor& socket);

namespace detail {

platform::Result<Descriptor> open_socket(int family, int type);
platform::Result<> bind_socket(const Descriptor& socket, const ip::SocketAddress& local);
// Takes a connection that waits; passes over those that broke off meanwhile.
platform::Result<Descriptor> accept_now(const Descriptor& listener, sockaddr* peer,
                                        socklen_t* size);

}  // namespace detail
}  // namespace async
