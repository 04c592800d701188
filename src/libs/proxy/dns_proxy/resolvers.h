// The resolvers that the proxy asks, and their options.

#pragma once

#include <memory>
#include <optional>
#include <set>
#include <vector>

#include "dns_proxy/doh_provider.h"
#include "dns_resolver/resolver.h"
#include "dns_resolver/system_files.h"

namespace dns_proxy {

using HostsSnapshot = std::shared_ptr<const dns_resolver::Hosts>;

// Empty when the file cannot be read.
async::Task<HostsSnapshot> load_system_hosts();

// ---- The primary upstream ----

struct DohUpstream {
  std::string host;
  std::vector<ip::Address> addresses;
  std::shared_ptr<DohJwtCache> jwt_cache = nullptr;
  DohHealthTracker health_tracker{};
  std::optional<ip::SocketAddress> bind_address = {};
};

dns_resolver::Resolver new_primary_doh(const DohUpstream& upstream, HostsSnapshot hosts);
dns_resolver::Resolver new_primary_tls(const std::vector<ip::Address>& addresses,
                                       std::string_view tls_name, HostsSnapshot hosts);
// In clear, from `tun_address`, to the addresses of its family. Fails if there are none.
dns_resolver::Result<dns_resolver::Resolver> new_primary_tunneled(
    std::vector<ip::Address> addresses, const ip::SocketAddress& tun_address, HostsSnapshot hosts);

// For checking that the upstream can be reached before a proxy is started.
dns_resolver::Resolver new_doh_resolver(const DohUpstream& upstream);

// ---- Fallbacks ----

dns_resolver::Resolver new_specific_fallback(const std::vector<ip::Address>& servers,
                                             HostsSnapshot hosts);

// The servers of the network that the computer is on.
struct DefaultFallbackClient {
  std::vector<ip::Address> servers;
  dns_resolver::Resolver client;
};
using FallbackServers = std::set<ip::SocketAddress>;

// None when the default fallback is disabled, which is not the same as having no servers. Leaves
// out the proxy's own addresses, or it would ask itself. `protect` may be empty.
std::optional<DefaultFallbackClient> build_default_handler(
    const std::optional<FallbackServers>& servers, const dns_resolver::SystemConfig& system,
    HostsSnapshot hosts, dns_resolver::ConnectionSettings::Protect protect);

}  // namespace dns_proxy
