#include "platform/socket_options.h"

#include <linux/tcp.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <algorithm>
#include <limits>

namespace platform {

Result<> set_option(int socket, int level, int option, std::int64_t value) {
  int number = static_cast<int>(std::min<std::int64_t>(value, std::numeric_limits<int>::max()));
  if (setsockopt(socket, level, option, &number, sizeof(number)) != 0) return last_error();
  return {};
}

Result<TcpInfo> query_tcp_info(int socket) {
  tcp_info info = {};
  socklen_t size = sizeof(info);
  if (getsockopt(socket, IPPROTO_TCP, TCP_INFO, &info, &size) != 0) return last_error();
  return TcpInfo{.rtt_us = info.tcpi_rtt,
                 .bytes_sent = info.tcpi_bytes_sent,
                 .bytes_retransmitted = info.tcpi_bytes_retrans};
}

Result<> set_tcp_keepalive(int socket, const TcpKeepalive& keepalive) {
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
  std::chrono::milliseconds milliseconds = timeout;
  return set_option(socket, IPPROTO_TCP, TCP_USER_TIMEOUT, milliseconds.count());
}

Result<> set_dont_fragment(int socket) {
  sockaddr_storage name = {};
  socklen_t size = sizeof(name);
  if (getsockname(socket, reinterpret_cast<sockaddr*>(&name), &size) != 0) return last_error();
  // Unlike IP_PMTUDISC_DO, this goes on sending what an earlier probe found too large.
  return name.ss_family == AF_INET6
             ? set_option(socket, IPPROTO_IPV6, IPV6_MTU_DISCOVER, IPV6_PMTUDISC_PROBE)
             : set_option(socket, IPPROTO_IP, IP_MTU_DISCOVER, IP_PMTUDISC_PROBE);
}

}  // namespace platform
