#include "dns_proxy/resolvers.h"

#include "async/blocking.h"
#include "dynamic_timeouts/dynamic_timeouts.h"
#include "events/log.h"
#include "network_info/network_info.h"
#include "tls_utilities/tls.h"

namespace dns_proxy {
namespace {

using namespace std::chrono_literals;
using dns_resolver::Hosts;
using dns_resolver::Resolver;
using dns_resolver::ResolverConfig;
using dns_resolver::ResolverOptions;

// All at once: in a list of fallback servers, some often cannot be reached from where one is.
constexpr unsigned parallel_fallback_servers = 64;
constexpr std::size_t most_reasonable_fallback_servers = 8;

// Clients repeat their queries themselves, so the proxy does not.
ResolverOptions default_options(unsigned parallel_servers = 8) {
  return {
      .timeout = 4s, .retries = 0, .parallel_servers = parallel_servers, .negative_max_ttl = 10s};
}

// One connection carries all queries while its server works. Where one of the two families leads
// nowhere, half of the servers are silent.
ResolverOptions get_doh_and_dot_options() {
  ResolverOptions options = default_options(1);
  options.next_server_after = 1s;
  return options;
}

bool is_mapped_ipv4(const ip::Address& address) {
  return ip::Network({0, 0, 0, 0, 0, 0xffff, 0, 0}, 96).contains(address);
}

}  // namespace

async::Task<HostsSnapshot> load_system_hosts() {
  async::Instant start = async::now();
  auto hosts = co_await async::blocking(&Hosts::read_system);
  if (!hosts) {
    LOG_WARN("Could not load the system hosts file").with("error", hosts.error());
    co_return std::make_shared<Hosts>();
  }
  LOG_DEBUG("Loaded the shared hosts snapshot").with("elapsed", async::now() - start);
  co_return std::make_shared<Hosts>(*std::move(hosts));
}

Resolver new_primary_doh(const DohUpstream& upstream, HostsSnapshot hosts) {
  return Resolver({.servers = dns_resolver::https_servers(upstream.addresses, upstream.host),
                   .hosts = std::move(hosts)},
                  get_doh_and_dot_options(),
                  std::make_shared<MultiplexedDohProvider>(
                      upstream.jwt_cache, upstream.health_tracker, upstream.bind_address));
}

Resolver new_doh_resolver(const DohUpstream& upstream) {
  LOG_DEBUG("Creating DoH resolver")
      .with("config",
            ResolverConfig{dns_resolver::https_servers(upstream.addresses, upstream.host)})
      .with("options", get_doh_and_dot_options());
  return new_primary_doh(upstream, nullptr);
}

Resolver new_primary_tls(const std::vector<ip::Address>& addresses, std::string_view tls_name,
                         HostsSnapshot hosts) {
  ResolverConfig config{.servers = dns_resolver::tls_servers(addresses, tls_name),
                        .hosts = std::move(hosts)};
  ResolverOptions options = get_doh_and_dot_options();
  LOG_DEBUG("Creating DoT resolver").with("config", config).with("options", options);
  return Resolver(
      std::move(config), options,
      dns_resolver::standard_provider({.tls = tls_utilities::owned_fips_client_config()}));
}

dns_resolver::Result<Resolver> new_primary_tunneled(std::vector<ip::Address> addresses,
                                                    const ip::SocketAddress& tun_address,
                                                    HostsSnapshot hosts) {
  std::erase_if(addresses,
                [&](auto& address) { return address.is_v4() != tun_address.address.is_v4(); });
  if (addresses.empty()) {
    return std::unexpected(
        dns_resolver::NetError(dns_resolver::NetError::Kind::fixed_message,
                               "No IPs in provided set matched client_sockaddr family"));
  }
  ResolverConfig config{.servers = dns_resolver::clear_servers(addresses),
                        .hosts = std::move(hosts)};
  for (auto& server : config.servers) server.bind_address = tun_address;
  return Resolver(std::move(config), default_options());
}

// The first to answer is often one that does not know the private names.
Resolver new_specific_fallback(const std::vector<ip::Address>& servers, HostsSnapshot hosts) {
  if (servers.size() > most_reasonable_fallback_servers) {
    LOG_WARN(
        "Excessive specific fallback servers configured. This may cause performance issues; "
        "recommend configuring at most 8 servers.")
        .with("configured_ips", servers.size());
  }
  ResolverConfig config{.servers = dns_resolver::clear_servers(servers), .hosts = std::move(hosts)};
  for (auto& server : config.servers) server.trust_negative_answers = false;
  return Resolver(std::move(config), default_options(parallel_fallback_servers));
}

std::optional<DefaultFallbackClient> build_default_handler(
    const std::optional<FallbackServers>& servers, const dns_resolver::SystemConfig& system,
    HostsSnapshot hosts, dns_resolver::ConnectionSettings::Protect protect) {
  if (!servers) {
    LOG_INFO("No default fallback IPs set when setting up DNS");
    return std::nullopt;
  }
  ResolverConfig config{
      .domain = system.config.domain, .search = system.config.search, .hosts = std::move(hosts)};
  std::vector<ip::Address> addresses;
  for (const ip::SocketAddress& server : *servers) {
    if (is_mapped_ipv4(server.address) || network_info::is_advertised_dns_target(server.address))
      continue;
    config.servers.push_back({.address = server, .trust_negative_answers = false});
    addresses.push_back(server.address);
  }
  if (addresses.size() > most_reasonable_fallback_servers) {
    LOG_WARN(
        "Excessive default fallback servers present. This may cause performance issues; "
        "recommend configuring at most 8 servers.")
        .with("configured_ips", addresses.size());
  }
  LOG_INFO("Default fallbacks configured")
      .with("default_fallback_ips", addresses)
      .with("config", config)
      .with("sys_options", system.options);

  ResolverOptions options = system.options;
  options.timeout = dynamic_timeouts::get(dynamic_timeouts::TimeoutKind::proxy_dns);
  options.retries = 0;
  options.parallel_servers = parallel_fallback_servers;
  options.edns = true;
  return DefaultFallbackClient{
      std::move(addresses),
      Resolver(std::move(config), options,
               dns_resolver::standard_provider({.protect = std::move(protect)}))};
}

}  // namespace dns_proxy
