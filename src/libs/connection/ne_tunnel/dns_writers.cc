/*
 * Implements the resolver writers that go through the extension. One passes the resolvers to the
 * settings updater of a running tunnel. The other runs a connect cycle of its own: install()
 * begins and starts it and waits until the provider publishes the resolvers, loss() watches for
 * its end, and withdraw() stops it. The session's cancellation token links the last two, so that a
 * requested end is not taken for a loss.
 */
#include "ne_tunnel/dns_writers.h"

#include "async/select.h"
#include "connection_errors/dns_only_failure.h"
#include "events/log.h"
#include "ne_tunnel/ne_connect.h"
#include "ne_tunnel/settings_updater.h"
#include "packet_tunnel_types/network_settings.h"
#include "tunnel_data_plane/data_plane.h"

namespace ne_tunnel {

namespace {

using async::Task;
using connection_errors::NetworkExtensionStartupError;
using connection_errors::VaylRuntimeError;
using packet_tunnel_types::ProviderState;

class TunnelDnsWriter final : public system_dns::SystemDnsWriter {
 public:
  explicit TunnelDnsWriter(PacketTunnelSettingsUpdater updater) : updater_(std::move(updater)) {}

  Task<error::Result<>> install(std::vector<ip::Address> servers,
                                std::vector<std::string> search_domains) override {
    // `search_domains` is copied rather than moved because the log entry below still needs it.
    Updated updated = co_await updater_.replace_dns(std::move(servers), search_domains);
    if (!updated) {
      LOG_WARN("Packet tunnel provider did not confirm VAYL's resolvers")
          .with("err", updated.error());
      co_return std::unexpected(error::Error(updated.error().to_text()));
    }
    LOG_INFO("Packet tunnel provider confirmed VAYL's resolvers")
        .with("search_domains", search_domains);
    co_return {};
  }
  // Nothing to undo: the resolvers go away with the tunnel's settings.
  Task<> withdraw() override { co_return; }

 private:
  PacketTunnelSettingsUpdater updater_;
};

// Waits for whichever comes first: a settled provider state or the news that the start has been
// given up. Success means PublishingDns, not a connected tunnel.
Task<ConnectResult<void>> published_dns(extension_commands::NeConnectSenders senders) {
  using packet_tunnel_types::Disconnected, packet_tunnel_types::Failed;
  using packet_tunnel_types::PublishingDns;
  auto state = senders.subscribe_state();
  // States such as Connecting are passed over; these three decide the outcome.
  auto is_settled = [](const std::optional<ProviderState>& now) {
    return now &&
           (std::holds_alternative<PublishingDns>(*now) || std::holds_alternative<Failed>(*now) ||
            std::holds_alternative<Disconnected>(*now));
  };
  auto outcome_of = [](const std::optional<std::optional<ProviderState>>& settled) {
    using Error = NetworkExtensionConnectError;
    // The outer optional is empty if the wait ended without a settled state; otherwise the
    // predicate guarantees the inner one, so **settled below is valid.
    if (!settled) return ConnectResult<void>(std::unexpect, Error{Error::Unreachable});
    if (std::holds_alternative<PublishingDns>(**settled)) return ConnectResult<void>();
    LOG_WARN("Packet tunnel provider ended the DNS-only session").with("state", *settled);
    bool has_failed = std::holds_alternative<Failed>(**settled);
    return ConnectResult<void>(std::unexpect, Error{has_failed ? Error::DataPlaneSetupFailed
                                                               : Error::ProviderDisconnected});
  };
  co_return co_await async::select(
      on(state.wait_for(is_settled), outcome_of),
      on(start_given_up(senders.subscribe_start_status()),
         [](auto error) { return ConnectResult<void>(std::unexpect, error); }));
}

// A free function that takes copies, so the task does not refer to the DnsOnlySession and may
// outlive it.
Task<VaylRuntimeError> session_loss(extension_commands::NeConnectSenders senders,
                                    async::CancellationToken withdrawn) {
  bool lost = co_await async::select(
      on(withdrawn.cancelled(), [] { return false; }),
      on(provider_loss(senders.subscribe_state(), senders.subscribe_connection_status()),
         [](const VaylRuntimeError&) { return true; }));
  // After a withdrawal the task stays pending for good, so whoever waits for it must be able to
  // drop it.
  if (!lost) co_await async::sleep_until(async::never);
  co_return VaylRuntimeError{VaylRuntimeError::NetworkExtensionDnsSessionLost};
}

}  // namespace

std::unique_ptr<system_dns::SystemDnsWriter> tunnel_dns_writer(
    PacketTunnelSettingsUpdater updater) {
  return std::make_unique<TunnelDnsWriter>(std::move(updater));
}

Task<error::Result<>> DnsOnlySession::install(std::vector<ip::Address> servers,
                                              std::vector<std::string> search_domains) {
  // The split routes are empty and enforce_routes below keeps its default of false: this session
  // carries resolvers, not traffic.
  secret::Text document(record::to_json(
      packet_tunnel_types::ProviderNetworkSettings{.local_ipv4 = local_ipv4_,
                                                   .local_ipv6 = local_ipv6_,
                                                   .dns_servers = std::move(servers),
                                                   .dns_search_domains = std::move(search_domains),
                                                   .mtu = tunnel_data_plane::default_mtu,
                                                   .split_routes = {}}));
  // The cycle has to begin before its start, since the actor ignores messages of a cycle it does
  // not serve.
  co_await cycle_.begin({.on_demand = on_demand_});
  co_await cycle_.start({extension_commands::StartPayload::DnsOnly, std::move(document)});
  auto published = co_await published_dns(cycle_.senders());
  if (!published) {
    LOG_WARN("DNS-only packet tunnel session did not start").with("err", published.error());
    co_return std::unexpected(error::Error(connection_errors::DnsOnlySessionFailure{
        {NetworkExtensionStartupError::Connect, published.error()}}));
  }
  LOG_INFO("Packet tunnel provider is publishing VAYL's resolvers")
      .with("connect_cycle_id", cycle_.id());
  co_return {};
}

Task<> DnsOnlySession::withdraw() {
  // Cancelled before the stop, because stopping ends the provider's session and session_loss()
  // would otherwise report that as a loss.
  withdrawn_.cancel();
  co_await cycle_.stop("DNS-only packet tunnel session");
}

Task<VaylRuntimeError> DnsOnlySession::loss() const {
  return session_loss(cycle_.senders(), withdrawn_);
}

}  // namespace ne_tunnel
