#pragma once

#include <memory>
#include <optional>

#include "captive_retry/captive_retry.h"
#include "connection_config/component_tasks.h"
#include "connection_config/connection_config.h"
#include "connection_config/resolver_split.h"
#include "dns_proxy/serve.h"
#include "proxying_dns/dns_stats.h"
#include "proxying_dns/listen_sockets.h"
#include "split_tunnel/route_manager.h"
#include "split_tunnel/update_coordinator.h"
#include "system_dns/dns_settings_manager.h"

namespace proxying_dns {

struct DnsStart {
  connection_config::DnsUpstreamKind kind;
  connection_config::DnsResolverSplitConfig resolvers;
  captive_retry::RetryParameters retry;  // for the check that the upstream can be reached
  async::BroadcastSender<dns_log::DnsLogEntry> log_sender;

  // From the connection's tunnel. Null and empty without a tunnel.
  std::string tunnel_name = {};
  std::unique_ptr<split_tunnel::RouteManager> route_manager = nullptr;
  split_tunnel::IpRange fixed_addresses = {};
  // Null if the daemon itself installs the resolvers in the system.
  std::unique_ptr<system_dns::SystemDnsWriter> writer = nullptr;
};

// The DNS half of a connection: the local proxy, and the system's use of it.
//
//   connect    the upstream is tried, the proxy serves, the system's queries go to it
//   withdraw   the system has its own resolvers again; the proxy still answers
//   stop       nothing is left
//
// Each once and in this order, also after a connect that failed or was dropped. For the
// connection's task.
class ProxyingDns {
 public:
  ProxyingDns(connection_config::SharedConnectionConfig config,
              const registration::Registration& registration);
  ~ProxyingDns();

  async::Task<connection_errors::StartupResult<>> connect(DnsStart start);
  async::Task<> withdraw();
  async::Task<> stop();

  connection_config::ComponentTasks& tasks() { return tasks_; }
  void reapply_dns_and_fallbacks(const network_info::NetworkChanges& changes);

  // None when the automatic fallback is off.
  std::optional<system_dns::FallbackServers> default_fallbacks() const;
  // All zero before the proxy serves.
  async::Task<vayl_ipc::DnsStats> dns_stats();
  dns_proxy::TlsFailure tls_failure() const { return *tls_failure_; }

 private:
  // Returns the configured ones. To be called before the daemon's take their place.
  std::vector<ip::SocketAddress> learn_fallback_servers();
  async::Task<connection_errors::StartupResult<>> reach_upstream(
      connection_config::DnsUpstreamKind kind, std::vector<ip::Address> addresses,
      captive_retry::RetryParameters retry);
  async::Task<dns_proxy::SharedDnsProxyConfig> proxy_config(DnsStart* start);
  void start_statistics(const async::BroadcastSender<dns_log::DnsLogEntry>& log_sender);
  async::Task<connection_errors::StartupResult<>> apply_settings(
      std::unique_ptr<system_dns::SystemDnsWriter> writer);

  const connection_config::SharedConnectionConfig config_;
  const std::string upstream_name_;
  const std::vector<dns_proxy::FallbackDomain> fallback_domains_;
  const std::shared_ptr<dns_proxy::DohJwtCache> jwt_cache_;
  const dns_proxy::SharedTlsFailure tls_failure_ =
      std::make_shared<std::atomic<dns_proxy::TlsFailure>>();
  const std::shared_ptr<async::WatchSender<system_dns::FallbackServers>> fallback_servers_;

  // Set by connect().
  std::optional<LocalhostAliases> aliases_;
  std::shared_ptr<split_tunnel::SplitUpdateCoordinator> split_updates_;  // with a tunnel
  std::optional<async::UnboundedSender<DnsStatsRequest>> stats_requests_;
  connection_config::ComponentTasks tasks_;

  // Until it is withdrawn. It goes first, so that the system never asks a proxy that is gone.
  std::optional<system_dns::DnsSettingsManager> settings_manager_;
};

// The fallback domains of the settings, followed by the reverse names of all excluded addresses,
// and without a tunnel by the name that tells a network's NAT64.
std::vector<dns_proxy::FallbackDomain> fallback_domains_of(
    const settings::GlobalConfiguration& settings, const split_tunnel::ActiveSplitConfig& split);

}  // namespace proxying_dns
