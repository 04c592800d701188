/*
 * Each setter here comes down to set_option, which turns a failed setsockopt into the error in
 * errno. The two that bind to an interface look it up first: bind_to_interface_of finds the name
 * that belongs to an address and hands it to bind_to_interface, which needs the index.
 */
#include "platform/socket_options.h"

#include <ifaddrs.h>
#include <linux/tcp.h>
#include <net/if.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <algorithm>
#include <limits>
#include <memory>

namespace platform {

Result<> set_option(int socket, int level, int option, std::int64_t value) {
  // 3,000,000,000 becomes 2,147,483,647 here, where a bare cast would make it negative.
  int number = static_cast<int>(std::min<std::int64_t>(value, std::numeric_limits<int>::max()));
  if (setsockopt(socket, level, option, &number, sizeof(number)) != 0) return last_error();
  return {};
}

Result<TcpInfo> query_tcp_info(int socket) {
  // Zeroed, since a kernel that knows a shorter tcp_info fills in only its part; the later fields
  // then read as 0.
  tcp_info info = {};
  socklen_t size = sizeof(info);
  if (getsockopt(socket, IPPROTO_TCP, TCP_INFO, &info, &size) != 0) return last_error();
  return TcpInfo{.rtt_us = info.tcpi_rtt,
                 .bytes_sent = info.tcpi_bytes_sent,
                 .bytes_retransmitted = info.tcpi_bytes_retrans};
}

Result<> set_tcp_keepalive(int socket, const TcpKeepalive& keepalive) {
  // The first failure ends the chain and is returned; options set before it stay set.
  auto result = set_option(socket, SOL_SOCKET, SO_KEEPALIVE, 1);
  if (result && keepalive.time) {
    result = set_option(socket, IPPROTO_TCP, TCP_KEEPIDLE, keepalive.time->count());
  }
  if (result && keepalive.interval) {
    result = set_option(socket, IPPROTO_TCP, TCP_KEEPINTVL, keepalive.interval->count());
  }
  if (result && keepalive.retries) {
    result = set_option(socket, IPPROTO_TCP, TCP_KEEPCNT, *keepalive.retries);
  }
  return result;
}

Result<> set_tcp_connection_timeout(int socket, std::chrono::seconds timeout) {
  // TCP_USER_TIMEOUT counts in milliseconds: 30 s is passed as 30000.
  std::chrono::milliseconds milliseconds = timeout;
  return set_option(socket, IPPROTO_TCP, TCP_USER_TIMEOUT, milliseconds.count());
}

Result<> set_dont_fragment(int socket) {
  // Asked only for the family, which the socket has even before it is bound.
  sockaddr_storage name = {};
  socklen_t size = sizeof(name);
  if (getsockname(socket, reinterpret_cast<sockaddr*>(&name), &size) != 0) return last_error();
  // Unlike IP_PMTUDISC_DO, this goes on sending what an earlier probe found too large.
  return name.ss_family == AF_INET6
             ? set_option(socket, IPPROTO_IPV6, IPV6_MTU_DISCOVER, IPV6_PMTUDISC_PROBE)
             : set_option(socket, IPPROTO_IP, IP_MTU_DISCOVER, IP_PMTUDISC_PROBE);
}

Result<> bind_to_interface(int socket, const std::string& interface) {
  // By index: the kernel would cut a long name short, and take an empty one for "any".
  unsigned index = if_nametoindex(interface.c_str());
  if (index == 0) return std::unexpected(std::error_code(ENODEV, std::system_category()));
  return set_option(socket, SOL_SOCKET, SO_BINDTOIFINDEX, index);
}

Result<> bind_to_interface_of(int socket, std::span<const std::uint8_t> address) {
  ifaddrs* list = nullptr;
  if (getifaddrs(&list) != 0) return last_error();
  // Frees the list on every return below, and only after bind_to_interface has used the name that
  // lies in it.
  std::unique_ptr<ifaddrs, void (*)(ifaddrs*)> owner(list, freeifaddrs);
  // Any length but 16 is taken for IPv4. One of, say, 6 bytes then matches nothing, because equal
  // also compares the lengths.
  bool v6 = address.size() == sizeof(in6_addr);
  std::size_t place = v6 ? offsetof(sockaddr_in6, sin6_addr) : offsetof(sockaddr_in, sin_addr);
  for (const ifaddrs* each = list; each; each = each->ifa_next) {
    // An interface without an address is listed with a null ifa_addr.
    if (!each->ifa_addr || each->ifa_addr->sa_family != (v6 ? AF_INET6 : AF_INET)) continue;
    const auto* own = reinterpret_cast<const std::uint8_t*>(each->ifa_addr) + place;
    if (std::ranges::equal(address, std::span(own, v6 ? 16 : 4))) {
      return bind_to_interface(socket, each->ifa_name);
    }
  }
  return std::unexpected(std::error_code(EADDRNOTAVAIL, std::system_category()));
}

}  // namespace platform
