/*
 * Hands the system's blocking getaddrinfo() to blocking(), so that the waiting task holds up no
 * thread of its runtime, and turns the linked list it gives into a vector of addresses.
 */
#include "async/lookup.h"

#include <netdb.h>

#include <cstring>
#include <memory>

#include "async/blocking.h"
#include "ip/sockaddr.h"

namespace async {

namespace {

using Addresses = std::vector<ip::SocketAddress>;

error::Result<Addresses> lookup(const std::string& host, std::uint16_t port) {
  addrinfo wanted{};
  wanted.ai_socktype = SOCK_DGRAM;  // each address once, not for each kind of socket
  addrinfo* found = nullptr;
  if (int failure = ::getaddrinfo(host.c_str(), nullptr, &wanted, &found); failure != 0) {
    // This code means that the real cause is in errno, which must be read before another call
    // changes it.
    if (failure == EAI_SYSTEM)
      return std::unexpected(std::error_code(errno, std::system_category()));
    return std::unexpected(::gai_strerror(failure));
  }
  // Keeps the head of the list for freeing, as the loop below moves `found` along to null.
  std::unique_ptr<addrinfo, decltype(&::freeaddrinfo)> owner(found, &::freeaddrinfo);

  Addresses addresses;
  for (; found; found = found->ai_next) {
    ip::Sockaddr sockaddr;
    std::memcpy(&sockaddr.storage, found->ai_addr, sockaddr.size = found->ai_addrlen);
    if (auto address = sockaddr.address()) addresses.push_back(*address);
  }
  if (addresses.empty()) return std::unexpected("the host has no IP address");
  for (auto& address : addresses) address.port = port;
  return addresses;
}

}  // namespace

Task<error::Result<Addresses>> lookup_host(std::string host, std::uint16_t port) {
  // The lambda has its own copy of the host, since the resolver may still run when this coroutine
  // has been dropped.
  co_return co_await blocking([host, port] { return lookup(host, port); });
}

}  // namespace async
