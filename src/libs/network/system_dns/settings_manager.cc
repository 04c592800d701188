/*
 * Decides how the system's DNS settings are handled during a connection, and publishes the servers
 * to fall back on. start() takes one of three ways: it leaves the system alone, hands the work to
 * a given writer, or starts the enforcer. teardown() undoes whichever of enforcer_ and writer_ was
 * set. Fallback lists go out through one watch channel, and only when they are not empty and
 * differ from the last.
 */
#include "system_dns/settings_manager.h"

#include <algorithm>

#include "error/try.h"
#include "events/log.h"
#include "routing/links.h"
#include "settings/global_configuration.h"

namespace system_dns {

using network_info::advertised_dns_targets;

void update_fallback_servers(async::WatchSender<FallbackServers>& fallbacks,
                             std::span<const ip::SocketAddress> additional_servers,
                             std::span<const ip::SocketAddress> servers) {
  std::vector<ip::SocketAddress> merged(servers.begin(), servers.end());
  for (const ip::SocketAddress& server : additional_servers) {
    if (std::ranges::count(servers, server) == 0) merged.push_back(server);
  }
  FallbackServers filtered;
  for (const ip::SocketAddress& server : merged) {
    if (!network_info::is_advertised_dns_target(server.address)) filtered.insert(server);
  }
  if (filtered.empty()) {
    LOG_DEBUG(
        "Skip notifying DNS changes as servers was empty or only contained our own advertised IPs.")
        .with("servers", merged)
        .with("ADVERTISED_DNS_TARGETS", advertised_dns_targets);
    // Keeps the last list, so receivers do not get an empty one in place of usable servers.
    return;
  }
  FallbackServers current = fallbacks.value();
  LOG_DEBUG("Notifying DNS changes.")
      .with("filtered_servers", filtered)
      .with("current_fallbacks", current);
  if (filtered == current) return;
  LOG_INFO("Sending new fallback DNS servers").with("filtered_servers", filtered);
  fallbacks.send(std::move(filtered));
}

std::vector<ip::SocketAddress> setup_dns_servers(const network_info::NetworkInfo& info) {
  std::vector<ip::SocketAddress> servers;
  for (const ip::Address& server : info.setup_dns) {
    servers.push_back({server, 53});
    // A link-local IPv6 address is ambiguous without an interface. The first IPv6 interface is
    // taken, with scope 0 when its index cannot be found.
    if (server.is_link_local() && server.is_v6() && !info.v6_ifaces.empty())
      servers.back().scope = routing::index_of(info.v6_ifaces.front().name).value_or(0);
  }
  return servers;
}

DnsSettingsManager::DnsSettingsManager(
    const settings::GlobalConfiguration& settings, std::vector<ip::SocketAddress> fallback_servers,
    std::shared_ptr<async::WatchSender<FallbackServers>> fallbacks)
    : fallback_servers_(std::move(fallback_servers)),
      fallbacks_(std::move(fallbacks)),
      dns_servers_disabled_(settings.non_primary_dns.value_or(false)) {
  for (const settings::DnsSearchSuffix& entry : settings.dns_search_suffixes) {
    if (auto valid = settings::DnsSearchSuffix::validate_suffix(entry.suffix)) {
      search_domains_.push_back(entry.suffix);
    } else {
      LOG_WARN("Skipping invalid dns_search_suffix at connect time")
          .with("suffix", entry.suffix)
          .with("error", valid.error());
    }
  }
  LOG_DEBUG("Using search domains").with("search_domains", search_domains_);
}

async::Task<error::Result<>> DnsSettingsManager::start(NetworkInfoReceiver snapshots,
                                                       std::unique_ptr<SystemDnsWriter> writer) {
  if (dns_servers_disabled_) {
    LOG_INFO("User has setting DNS servers disabled. This could cause DNS lookups to fail.");
    update_fallback_servers(*fallbacks_, snapshots.value().dns_servers, fallback_servers_);
  } else if (writer) {
    // Stored before install(), so that teardown() withdraws also after a failed start.
    writer_ = std::move(writer);
    co_return co_await writer_->install(
        {advertised_dns_targets.begin(), advertised_dns_targets.end()}, search_domains_);
  } else {
    enforcer_ = CO_TRY(co_await DnsEnforcer::start(std::move(snapshots), search_domains_));
  }
  co_return {};
}

void DnsSettingsManager::reapply(const network_info::NetworkChanges& changes) {
  if (changes.contains(network_info::NetworkChangeDisposition::DnsServersChanged)) {
    // While the enforcer runs, the configured servers are the daemon's own.
    update_fallback_servers(*fallbacks_, changes.to.dns_servers,
                            enforcer_ ? fallback_servers_ : setup_dns_servers(changes.to));
  }
  // Not tied to a change of servers: a service can lack our address while the joint list stays the
  // same.
  if (enforcer_) enforcer_->reapply(changes);
}

async::Task<> DnsSettingsManager::teardown() {
  // Emptied before the wait, so a second teardown() finds no enforcer to stop.
  if (auto enforcer = std::exchange(enforcer_, std::nullopt)) {
    co_await std::move(*enforcer).teardown();
  }
  if (auto writer = std::move(writer_)) co_await writer->withdraw();
}

}  // namespace system_dns
