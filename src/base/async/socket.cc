/*
 * Wraps the system calls of sockets, turning a failure's errno into an error result. Reads and
 * writes go through poll_io(), where an empty optional means that the caller has to wait; the
 * other calls are made once and answer directly, except that accept_now() may repeat its own.
 */
#include "async/socket.h"

#include <unistd.h>

#include "ip/sockaddr.h"

namespace async {

std::optional<platform::Result<std::size_t>> SocketStream::poll_source(
    std::span<std::uint8_t> buffer, Waiter& waiter, Context& context) noexcept {
  auto call = [&] { return ::read(descriptor_.get(), buffer.data(), buffer.size()); };
  return descriptor_.poll_io(Direction::read, call, waiter, context);
}

std::optional<platform::Result<std::size_t>> SocketStream::poll_write(
    std::span<const std::uint8_t> bytes, Waiter& waiter, Context& context) noexcept {
  auto call = [&] { return ::write(descriptor_.get(), bytes.data(), bytes.size()); };
  return descriptor_.poll_io(Direction::write, call, waiter, context);
}

// Needs no waiter, as shutdown() does not block. Only the sending half ends: the peer sees the end
// of the stream, and its answer can still be read.
std::optional<platform::Result<>> SocketStream::poll_shutdown(Waiter&, Context&) noexcept {
  if (::shutdown(descriptor_.get(), SHUT_WR) != 0) return platform::last_error();
  return platform::Result<>();
}

namespace {

platform::Result<ip::SocketAddress> address_from(int (*call)(int, sockaddr*, socklen_t*),
                                                 const Descriptor& socket) {
  ip::Sockaddr system;
  // The size goes in as the room there is and comes back as the length of the address.
  if (call(socket.get(), system.get(), &system.size) != 0) return platform::last_error();
  if (auto address = system.address()) return *address;
  return std::unexpected(make_error_code(std::errc::address_family_not_supported));
}

}  // namespace

platform::Result<ip::SocketAddress> local_address(const Descriptor& socket) {
  return address_from(::getsockname, socket);
}

platform::Result<ip::SocketAddress> peer_address(const Descriptor& socket) {
  return address_from(::getpeername, socket);
}

namespace detail {

platform::Result<Descriptor> open_socket(int family, int type) {
  platform::Descriptor socket(::socket(family, type, 0));
  if (!socket) return platform::last_error();
  return Descriptor(std::move(socket));
}

// With port 0 the system picks a free port, which local_address() then tells.
platform::Result<> bind_socket(const Descriptor& socket, const ip::SocketAddress& local) {
  ip::Sockaddr system(local);
  if (::bind(socket.get(), system.get(), system.size) != 0) return platform::last_error();
  return {};
}

platform::Result<Descriptor> accept_now(const Descriptor& listener, sockaddr* peer,
                                        socklen_t* size) {
  for (;;) {
    platform::Descriptor connected(::accept(listener.get(), peer, size));
    if (connected) return Descriptor(std::move(connected));
    // A client that gave up while queued says nothing about the next one, so the loop tries again.
    // Any other error goes to the caller, including the one for an empty queue on a non-blocking
    // listener.
    if (errno != ECONNABORTED) return platform::last_error();
  }
}

}  // namespace detail
}  // namespace async
