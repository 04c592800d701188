/*
 * Converts between SocketAddress and the system's socket structures, copying with memcpy() in and
 * out of the generic storage. Ports change their byte order on the way; address bytes are in
 * network order on both sides and are copied as they are.
 */
#include "ip/sockaddr.h"

#include <netinet/in.h>

#include <cstring>

namespace ip {

Sockaddr::Sockaddr(const SocketAddress& address) {
  if (address.address.is_v6()) {
    sockaddr_in6 v6{};
    v6.sin6_family = AF_INET6;
    v6.sin6_port = htons(address.port);
    v6.sin6_scope_id = address.scope;
    std::memcpy(&v6.sin6_addr, address.address.bytes().data(), sizeof v6.sin6_addr);
    // The size shrinks to that of the family's structure, which is the length that calls such as
    // bind() expect.
    std::memcpy(&storage, &v6, size = sizeof v6);
  } else {
    sockaddr_in v4{};
    v4.sin_family = AF_INET;
    v4.sin_port = htons(address.port);
    std::memcpy(&v4.sin_addr, address.address.bytes().data(), sizeof v4.sin_addr);
    std::memcpy(&storage, &v4, size = sizeof v4);
  }
}

std::optional<SocketAddress> Sockaddr::address() const {
  // Both family and size must fit, since a call may have written less than the family's whole
  // structure.
  if (storage.ss_family == AF_INET6 && size >= sizeof(sockaddr_in6)) {
    sockaddr_in6 v6;
    std::memcpy(&v6, &storage, sizeof v6);
    return SocketAddress{Address(v6.sin6_addr.s6_addr), ntohs(v6.sin6_port), v6.sin6_scope_id};
  }
  if (storage.ss_family == AF_INET && size >= sizeof(sockaddr_in)) {
    sockaddr_in v4;
    std::memcpy(&v4, &storage, sizeof v4);
    std::array<std::uint8_t, 4> bytes;
    std::memcpy(bytes.data(), &v4.sin_addr, sizeof bytes);
    return SocketAddress{Address(bytes), ntohs(v4.sin_port)};
  }
  return std::nullopt;
}

}  // namespace ip
