// Whom a resolver asks, and how.

#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "dns/name.h"
#include "ip/socket_address.h"

namespace dns_resolver {

class Hosts;

enum class Protocol : std::uint8_t {
  udp,  // and TCP on the same port for answers that are truncated
  tcp,
  tls,    // RFC 7858
  https,  // RFC 8484, over HTTP/2
};
std::string_view to_text(Protocol protocol);

struct NameServer {
  ip::SocketAddress address;
  Protocol protocol = Protocol::udp;
  std::string tls_name = {};  // of tls and https
  std::string path = {};      // of https
  std::optional<ip::SocketAddress> bind_address = {};
  // Whether "no such name" and "no such records" are final. Otherwise the other servers have a
  // moment to know better.
  bool trust_negative_answers = true;

  std::string to_debug() const;
  bool operator==(const NameServer&) const = default;
};

// One server for each address, in their order.
std::vector<NameServer> clear_servers(std::span<const ip::Address> addresses,
                                      std::uint16_t port = 53);
std::vector<NameServer> tls_servers(std::span<const ip::Address> addresses, std::string_view name);
std::vector<NameServer> https_servers(std::span<const ip::Address> addresses,
                                      std::string_view host);

struct ResolverConfig {
  std::vector<NameServer> servers = {};
  // Appended to names that are not fully qualified.
  std::optional<dns::Name> domain = {};
  std::vector<dns::Name> search = {};
  // Names that are answered without a server. A resolver never reads the hosts file itself.
  std::shared_ptr<const Hosts> hosts = {};

  std::string to_debug() const;
};

enum class IpStrategy : std::uint8_t {
  ipv4_then_ipv6,  // AAAA is asked for only when there is no A
  ipv4_and_ipv6,   // both at once; the IPv4 addresses are listed first
};

struct ResolverOptions {
  // The limit for one attempt, in which each server is asked at most once.
  std::chrono::nanoseconds timeout = std::chrono::seconds(5);
  unsigned retries = 2;           // further attempts while no server has answered
  unsigned parallel_servers = 2;  // asked at the same time, the fastest so far first
  // One more is asked each time that nobody has answered for so long. None: only after a failure.
  std::optional<std::chrono::nanoseconds> next_server_after = {};
  unsigned ndots = 1;  // with so many dots, a name is tried before the search list
  bool edns = true;
  IpStrategy ip_strategy = IpStrategy::ipv4_then_ipv6;
  std::size_t cache_size = 8192;
  std::optional<std::chrono::seconds> negative_max_ttl = {};

  std::string to_debug() const;
};

}  // namespace dns_resolver
