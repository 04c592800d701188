// The two ways to install the daemon's resolvers in the system through the extension.

#pragma once

#include "async/cancellation.h"
#include "connection_errors/errors.h"
#include "extension_commands/provider_cycle.h"
#include "system_dns/dns_settings_manager.h"

namespace ne_tunnel {

class PacketTunnelSettingsUpdater;

// Installs the resolvers as a part of a running tunnel's settings; they are removed with the
// tunnel.
std::unique_ptr<system_dns::SystemDnsWriter> tunnel_dns_writer(PacketTunnelSettingsUpdater updater);

// Installs the resolvers in a connect cycle without a tunnel or routes. For the connection's task.
class DnsOnlySession final : public system_dns::SystemDnsWriter {
 public:
  // The addresses are those of the session's interface.
  DnsOnlySession(ip::Address local_ipv4, ip::Address local_ipv6, bool on_demand)
      : local_ipv4_(local_ipv4), local_ipv6_(local_ipv6), on_demand_(on_demand) {}

  // Fails with a DnsOnlySessionFailure.
  async::Task<error::Result<>> install(std::vector<ip::Address> servers,
                                       std::vector<std::string> search_domains) override;
  async::Task<> withdraw() override;

  // Completes when the extension ends the session, unless it was withdrawn. Outlives this.
  async::Task<connection_errors::VaylRuntimeError> loss() const;

 private:
  const ip::Address local_ipv4_, local_ipv6_;
  const bool on_demand_;
  const extension_commands::ProviderCycle cycle_;
  async::CancellationToken withdrawn_;
};

}  // namespace ne_tunnel
