#pragma once

#include <memory>

#include "error/error.h"
#include "system_dns/enforcer.h"

namespace settings {
struct GlobalConfiguration;
}

namespace system_dns {

// The network's own resolvers, to which the DNS proxy sends the names of fallback domains.
using FallbackServers = std::set<ip::SocketAddress>;

// Publishes both lists without the proxy's own addresses, unless the result is empty or unchanged.
void update_fallback_servers(async::WatchSender<FallbackServers>& fallbacks,
                             std::span<const ip::SocketAddress> additional_servers,
                             std::span<const ip::SocketAddress> servers);

// The configured servers of a snapshot, with their port. A snapshot does not tell the interface of
// a link-local one, which is taken to be the primary one.
std::vector<ip::SocketAddress> setup_dns_servers(const network_info::NetworkInfo& info);

// Lets the packet-tunnel extension install the resolvers in the system instead of the daemon.
class SystemDnsWriter {
 public:
  virtual ~SystemDnsWriter() = default;

  // Completes when the extension has confirmed them.
  virtual async::Task<error::Result<>> install(std::vector<ip::Address> servers,
                                               std::vector<std::string> search_domains) = 0;
  // Also called after an install() that failed.
  virtual async::Task<> withdraw() = 0;
};

// Manages the system's resolvers for one connection. For the connection's task. If it is dropped
// without a teardown, the daemon's changes are reverted in the background.
class DnsSettingsManager {
 public:
  // `fallback_servers` are the configured ones, from before the daemon's took their place.
  DnsSettingsManager(const settings::GlobalConfiguration& settings,
                     std::vector<ip::SocketAddress> fallback_servers,
                     std::shared_ptr<async::WatchSender<FallbackServers>> fallbacks);

  // Without a writer the daemon writes the settings itself, and fails with a DnsRecoveryError. With
  // the setting non_primary_dns nobody does. Once.
  async::Task<error::Result<>> start(NetworkInfoReceiver snapshots,
                                     std::unique_ptr<SystemDnsWriter> writer = nullptr);

  // Called after each change of the network. Never waits.
  void reapply(const network_info::NetworkChanges& changes);

  // Can also be called after a failed start or without one.
  async::Task<> teardown();

 private:
  std::vector<std::string> search_domains_;
  std::vector<ip::SocketAddress> fallback_servers_;
  std::shared_ptr<async::WatchSender<FallbackServers>> fallbacks_;
  bool dns_servers_disabled_;
  // At most one of them, from the start on.
  std::optional<DnsEnforcer> enforcer_;
  std::unique_ptr<SystemDnsWriter> writer_;
};

}  // namespace system_dns
