/*
 * Runs the DNS proxy of one connection, with or without a tunnel. connect() checks that an
 * upstream outside the tunnel answers, binds the local sockets, starts the proxy with its helper
 * tasks, and last applies the system's DNS settings; stop() withdraws the settings first and then
 * ends the rest. A null route manager in DnsStart means that there is no tunnel, which decides
 * about the upstream watch and the split tunnel hook. The proxy shares the token cache, the TLS
 * failure last seen and a watched list of fallback servers with this object. Await stop() before
 * destroying it.
 */
#include "proxying_dns/proxying_dns.h"

#include <algorithm>
#include <filesystem>

#include "captive_portal/detection.h"
#include "connection_config/connection_platform.h"
#include "connection_errors/dns_only_failure.h"
#include "connectivity_check/dns_checks.h"
#include "dynamic_timeouts/dynamic_timeouts.h"
#include "error/try.h"
#include "events/log.h"
#include "platform/paths.h"
#include "product/service_addresses.h"
#include "proxying_dns/access_jwt_cache.h"
#include "proxying_dns/resolver_sockets.h"
#include "proxying_dns/split_answers.h"
#include "proxying_dns/upstream_watch.h"
#include "settings/global_configuration.h"
#include "settings/queries.h"
#include "stats/recorder.h"
#include "system_dns/dns_settings.h"

namespace proxying_dns {
namespace {

using async::Task;
using connect_attempt::AttemptFailure;
using connection_errors::StartupResult;
using connection_errors::VaylRuntimeError;
using connection_errors::VaylStartupError;

// Resolves one name at the upstream.
class DnsConnectAttempt final : public connect_attempt::ConnectAttempt {
 public:
  DnsConnectAttempt(dns_resolver::Resolver resolver, dns_proxy::DohHealthTracker tracker)
      : resolver_(std::move(resolver)), tracker_(std::move(tracker)) {}

  Task<std::expected<void, AttemptFailure>> run(connect_attempt::ConnectAttemptStage) override {
    const std::string host(product::connectivity_check_host);
    auto found =
        co_await async::timeout(dynamic_timeouts::get(dynamic_timeouts::TimeoutKind::dns_lookup),
                                resolver_.lookup_ip(host));
    // Two results in one: the outer is missing after a timeout, the inner may hold the lookup's
    // own error.
    if (found && *found) {
      LOG_DEBUG("Connectivity Check resolved query for {}", host).with("resolved_ips", **found);
      co_return {};
    }
    using dns_resolver::NetError;
    NetError error = found ? found->error() : NetError(NetError::Kind::timeout);
    LOG_WARN("Failed to lookup {}", host).with("error", error);
    // A resolver over TLS records nothing by itself.
    if (error.kind() == NetError::Kind::tls) tracker_.record_tls_error(error.is_of_dates());
    co_return std::unexpected(AttemptFailure{.is_timeout = error.kind() == NetError::Kind::timeout,
                                             .text = "Failed to lookup " + host});
  }

 private:
  dns_resolver::Resolver resolver_;
  dns_proxy::DohHealthTracker tracker_;
};

// None when it cannot be read.
Task<std::optional<dns_resolver::SystemConfig>> get_initial_dns_config() {
  // With the error code, exists() does not throw and says false when the file cannot be examined,
  // so that case too gets a default configuration instead of none.
  if (std::error_code error;
      !std::filesystem::exists(platform::resolve("/etc/resolv.conf"), error)) {
    LOG_WARN("\"/etc/resolv.conf\" does not exist. Creating default DNS configuration");
    co_return dns_resolver::SystemConfig();
  }
  auto system = co_await dns_resolver::read_system_config();
  if (system) {
    LOG_DEBUG("Read system DNS configuration").with("config", system->config);
    co_return std::move(*system);
  }
  LOG_WARN("Failed to read system DNS configuration; disabling default DNS fallbacks")
      .with("error", system.error());
  stats::StatisticsRecorder::counter("initial_dns_config_failure", "connection_status").increment();
  // Without a value, proxy_config() leaves out the system's resolvers and the updates of the
  // fallback servers.
  co_return std::nullopt;
}

Task<error::Result<>> probe_health(bool is_used_by_system) {
  auto verified = co_await (is_used_by_system ? connectivity_check::verify_dns_proxy()
                                              : connectivity_check::dns_proxy_can_resolve());
  if (!verified) co_return std::unexpected(verified.error().to_debug());
  co_return {};
}

Task<VaylRuntimeError> run_proxy(Task<dns_proxy::DnsServeError> serving) {
  co_return VaylRuntimeError{VaylRuntimeError::DnsServeError,
                             error::Error(co_await std::move(serving))};
}

// Gives a task without a result the same type as the others in the task set. Its end would be a
// mistake in the program, hence an exception and not a VaylRuntimeError.
Task<VaylRuntimeError> for_ever(Task<> task) {
  co_await std::move(task);
  throw std::logic_error("a task has ended that never does");
}

// A portal without names still answers at the addresses of its probes.
Task<bool> is_upstream_to_blame(connection_config::SharedConnectionConfig config) {
  // Each question is asked only if the last one left the matter open. If the proxy resolves names,
  // nothing is wrong; if only the network's own resolvers do, the upstream is at fault; if neither
  // does, a portal still counts, but a network that is merely down does not.
  if (co_await connectivity_check::dns_proxy_can_resolve()) co_return false;
  const network_info::NetworkInfo network = config->network_info.value();
  if (co_await resolves_names(network.dns_servers)) co_return true;
  co_return is_portal(co_await captive_portal::check_captive_portal(
      config->platform->captive_portal_config(network)));
}

std::vector<ip::Address> upstream_addresses(const DnsStart& start) {
  std::vector<ip::Address> addresses = start.resolvers.ips();
  // Removes neighbouring repeats only, and the order stays: A, A, B gives A, B.
  addresses.erase(std::ranges::unique(addresses).begin(), addresses.end());
  return addresses;
}

// The organisation's resolver stands in the environment of the registration. The settings name
// another one while the managed policy cannot be read.
std::string upstream_name_of(settings::GlobalConfiguration settings,
                             const registration::Registration& registration) {
  settings.compliance_environment = registration.secrets.compliance_environment;
  return settings::doh_resolvers(settings).hostname;
}

}  // namespace

// The configured domains come first, then the two reverse zones, then perhaps the NAT64 name. A
// suffix that is no valid name is skipped, and the rest still apply.
std::vector<dns_proxy::FallbackDomain> fallback_domains_of(
    const settings::GlobalConfiguration& settings, const split_tunnel::ActiveSplitConfig& split) {
  std::vector<dns_proxy::FallbackDomain> domains;
  for (const settings::FallbackDomain& domain : settings.fallback_domains) {
    auto name = dns::Name::from_text(domain.suffix);
    if (!name) continue;
    // An empty list names no servers either.
    bool has_servers = domain.dns_server && !domain.dns_server->empty();
    domains.push_back({*name, has_servers ? domain.dns_server : std::nullopt});
  }
  // One rule for all, since an include list leaves out networks by the hundred thousand.
  auto is_excluded = [excluded = split_tunnel::IpRange(split.all_excluded_ips())](
                         const ip::Network& network) { return excluded.contains(network); };
  for (auto zone : {"in-addr.arpa.", "ip6.arpa."})
    domains.push_back({dns::Name::from_text(zone).value(), {}, is_excluded});
  // Only the network's own resolver tells how its NAT64 maps IPv4 addresses (RFC 7050), which
  // programs need for whatever leaves beside a tunnel.
  using settings::OperationMode;
  const auto mode = settings.operation_mode.kind();
  const bool has_tunnel = mode != OperationMode::DnsOverHttps && mode != OperationMode::DnsOverTls;
  // With automatic fallback disabled the name would be refused, so the rule is left out.
  if (!has_tunnel && !settings.disable_auto_fallback)
    domains.push_back({dns::Name::from_text("ipv4only.arpa.").value()});
  return domains;
}

// The later initialisers read config_, since config has been moved from; config_ must therefore
// stay declared before the members that use it.
ProxyingDns::ProxyingDns(connection_config::SharedConnectionConfig config,
                         const registration::Registration& registration)
    : config_(std::move(config)),
      upstream_name_(upstream_name_of(*config_->settings, registration)),
      fallback_domains_(fallback_domains_of(*config_->settings, config_->split_config)),
      jwt_cache_(std::make_shared<AccessJwtCache>(registration)),
      fallback_servers_(std::make_shared<async::WatchSender<system_dns::FallbackServers>>(
          system_dns::FallbackServers())) {
  std::vector<dns::Name> names;
  for (const auto& fallback : fallback_domains_) names.push_back(fallback.domain);
  LOG_TRACE("Using fallback domains: {}", names);
  LOG_DEBUG("Using auto fallback: {}", !config_->settings->disable_auto_fallback);
  learn_fallback_servers();
}

ProxyingDns::~ProxyingDns() {
  // A destructor cannot await the tasks, so it can only report that they were not shut down by
  // stop().
  if (!tasks_.empty()) LOG_WARN("DNS Proxy dropped while task set contains tasks");
}

// Reads the network afresh at each call and publishes the servers to those who watch the list, the
// running proxy among them. The result is the configured part, which connect() passes to the
// settings manager.
std::vector<ip::SocketAddress> ProxyingDns::learn_fallback_servers() {
  network_info::NetworkInfo network = config_->network_info.value();
  auto configured = system_dns::setup_dns_servers(network);
  system_dns::update_fallback_servers(*fallback_servers_, network.dns_servers, configured);
  return configured;
}

// The first step that fails ends this with its error. Nothing here undoes the earlier steps, such
// as the aliases or running tasks, so stop() is needed after a failure too.
Task<StartupResult<>> ProxyingDns::connect(DnsStart start) {
  start.retry.context.set(&connect_attempt::AttemptFacts::last_attempted_component,
                          connect_attempt::AttemptedComponent::DnsProxy);
  LOG_INFO("Initiate DNS connection");
  // Taken now because proxy_config() moves the route manager out of start, after which the tunnel
  // would seem to be missing.
  const bool has_tunnel = start.route_manager != nullptr;

  config_->status.advance_stage(daemon_status::CheckingForRouteToDnsEndpoint{});
  if (!has_tunnel || !start.resolvers.inside_tunnel)
    CO_TRY(co_await reach_upstream(start.kind, upstream_addresses(start), std::move(start.retry)));

  config_->status.advance_stage(daemon_status::ConfiguringLocalSockets{});
  // The addresses must exist before the sockets can be bound to them.
  aliases_.emplace();
  BoundSockets bound = CO_TRY(co_await bind_sockets());
  LOG_DEBUG("Successfully bound DNS listen sockets")
      .with("udp_sockets", bound.sockets.udp.size())
      .with("tcp_sockets", bound.sockets.tcp.size());

  // The Mac may have come into its network only while the tunnel was being made.
  settings_manager_.emplace(*config_->settings, learn_fallback_servers(), fallback_servers_);
  dns_proxy::SharedDnsProxyConfig shared = co_await proxy_config(&start);
  // The permit travels with the proxy's configuration, so that it is held while the proxy serves
  // and the next connection has to wait.
  shared.bind_permit = std::move(bound.permit);
  // Statistics and watch subscribe before the proxy starts, so that they do not miss its first
  // entries.
  start_statistics(start.log_sender);
  if (!has_tunnel) {
    tasks_.spawn("DNS upstream watch",
                 watch_upstream(start.log_sender.subscribe(),
                                [config = config_] { return is_upstream_to_blame(config); }));
  }
  config_->status.advance_stage(daemon_status::ConfiguringLocalDnsProxy{});
  tasks_.spawn(has_tunnel ? "Run VAYL+DNS" : "Run DNS",
               run_proxy(dns_proxy::serve_dns({.mode = start.kind,
                                               .upstream_addresses = upstream_addresses(start),
                                               .upstream_name = upstream_name_,
                                               .tunnel_doh = start.resolvers.inside_tunnel,
                                               .log_sender = start.log_sender},
                                              std::move(shared), std::move(bound.sockets))));

  config_->status.advance_stage(daemon_status::ApplyingDnsSettings{});
  // Comes last, when the proxy has been started: earlier, the system's queries would go to
  // addresses where nothing answers.
  co_return co_await apply_settings(std::move(start.writer));
}

// Over the protocol that the proxy will use: networks that inspect HTTPS often let DNS over TLS
// pass.
Task<StartupResult<>> ProxyingDns::reach_upstream(connection_config::DnsUpstreamKind kind,
                                                  std::vector<ip::Address> addresses,
                                                  captive_retry::RetryParameters retry) {
  // Records into tls_failure_, which is read below for the cause once the retries have ended.
  const dns_proxy::DohHealthTracker tracker(tls_failure_);
  DnsConnectAttempt attempt(
      kind == connection_config::DnsUpstreamKind::DnsOverTls
          ? dns_proxy::new_primary_tls(addresses, upstream_name_, nullptr)
          : dns_proxy::new_doh_resolver({upstream_name_, addresses, jwt_cache_, tracker}),
      tracker);
  auto reached =
      co_await captive_retry::retry_with_captive_portal_until(config_, &attempt, std::move(retry));
  if (reached) co_return {};
  if (reached.error() == captive_retry::CaptivePortalRetryError::RetriesTimedOut)
    co_return std::unexpected(
        VaylStartupError{VaylStartupError::CaptivePortalConnectionAttemptTimeout});
  using Reason = daemon_status::ConnectivityCheckFailureReason;
  // A certificate refused for its dates points to a wrong clock, so it is reported apart from
  // other failed lookups.
  const bool is_of_dates = tls_failure() == dns_proxy::TlsFailure::OfDates;
  co_return std::unexpected(
      VaylStartupError{VaylStartupError::FailedConnectivityCheck,
                       is_of_dates ? Reason::WrongDate : Reason::DNSLookupFailed});
}

// Takes start by pointer because it moves the route manager out of it; connect() goes on using the
// other fields.
Task<dns_proxy::SharedDnsProxyConfig> ProxyingDns::proxy_config(DnsStart* start) {
  dns_proxy::SharedDnsProxyConfig shared{
      .fallback_domains = fallback_domains_,
      .jwt_cache = jwt_cache_,
      .tls_failure = tls_failure_,
      .health_probe = [is_used = config_->settings->non_primary_dns != true] {
        // Anything but true in non_primary_dns, an unset value included, counts as used by the
        // system.
        return probe_health(is_used);
      }};
  if (!config_->settings->disable_auto_fallback) {
    if (auto system = co_await get_initial_dns_config()) {
      shared.system = *std::move(system);
      shared.fallback_updates = fallback_servers_->subscribe();
    }
  }
  if (start->route_manager) {
    const auto& [v4, v6] = config_->interface;
    // The first endpoint decides the address family, so there must be one: at() throws on an empty
    // list. Port 0 leaves the choice of the port to the system.
    bool upstream_is_v4 = start->resolvers.endpoints.at(0).address.is_v4();
    shared.tun_address = ip::SocketAddress{upstream_is_v4 ? v4 : v6, 0};
    shared.tunnel_addresses = {v4, v6};
    shared.protect_fallback = resolver_sockets(start->tunnel_name, config_->network_info);
    split_updates_ = std::make_shared<split_tunnel::SplitUpdateCoordinator>(config_->firewall);
    shared.answer_hook =
        split_tunnel_hook(std::make_shared<split_tunnel::DnsSplitTracker>(
                              config_->split_config.config, config_->split_cache,
                              start->fixed_addresses, std::move(start->route_manager)),
                          split_updates_);
  }
  co_return shared;
}

void ProxyingDns::start_statistics(const async::BroadcastSender<dns_log::DnsLogEntry>& log_sender) {
  auto [sender, requests] = async::unbounded_channel<DnsStatsRequest>();
  stats_requests_ = std::move(sender);
  tasks_.spawn("DNS stats", for_ever(run_dns_stats(log_sender.subscribe(), std::move(requests))));
}

Task<StartupResult<>> ProxyingDns::apply_settings(
    std::unique_ptr<system_dns::SystemDnsWriter> writer) {
  // Noted before the writer is moved away below, since it chooses between the two general errors
  // at the end.
  bool by_extension = writer != nullptr;
  auto applied = co_await settings_manager_.value().start(config_->network_info, std::move(writer));
  if (applied) co_return {};
  if (const auto* session = applied.error().as<connection_errors::DnsOnlySessionFailure>())
    co_return std::unexpected(VaylStartupError{VaylStartupError::NetworkExtension, session->error});
  co_return std::unexpected(
      by_extension ? VaylStartupError{VaylStartupError::NetworkExtensionDnsUnconfirmed}
                   : VaylStartupError{VaylStartupError::FailedToSetDns, applied.error()});
}

Task<> ProxyingDns::withdraw() {
  if (settings_manager_) co_await settings_manager_->teardown();
  // Makes a second call do nothing, so stop() may follow an earlier withdraw(), and makes later
  // calls of reapply_dns_and_fallbacks() without effect.
  settings_manager_.reset();
}

Task<> ProxyingDns::stop() {
  // The system's settings go first, so that programs stop asking the proxy before it closes. The
  // aliases go after the tasks, whose sockets are bound to those addresses. The split updates,
  // present only with a tunnel, are closed and drained last, when the proxy no longer runs.
  co_await withdraw();
  co_await tasks_.logging_shutdown("Proxing DNS");
  aliases_.reset();
  if (split_updates_) {
    split_updates_->close();
    co_await split_updates_->drained();
  }
}

void ProxyingDns::reapply_dns_and_fallbacks(const network_info::NetworkChanges& changes) {
  if (settings_manager_) settings_manager_->reapply(changes);
}

std::optional<system_dns::FallbackServers> ProxyingDns::default_fallbacks() const {
  if (config_->settings->disable_auto_fallback) return std::nullopt;
  return fallback_servers_->value();
}

Task<vayl_ipc::DnsStats> ProxyingDns::dns_stats() {
  // The answer is empty before connect() has started the statistics, and likewise when the reply
  // is dropped unanswered. Each answer takes the collected figures with it, so a second call sees
  // only later queries.
  if (!stats_requests_) co_return {};
  auto [reply, answer] = async::oneshot<vayl_ipc::DnsStats>();
  stats_requests_->send(std::move(reply));
  co_return (co_await answer.receive()).value_or(vayl_ipc::DnsStats());
}

}  // namespace proxying_dns
