/*
 * Carries one connection through its life: it checks the network, starts the components in a fixed
 * order, verifies that they work, watches them and takes them down. Before each step it polls the
 * tasks already running, so that an early failure is reported as itself and not as a fault of the
 * next component. All state lives in the shared configuration and in the component set, which stop
 * empties. A start that fails or is cancelled goes through the same stop as a running connection.
 */
#include "vayl_connection/connection.h"

#include "async/join.h"
#include "async/select.h"
#include "connectivity_check/dns_checks.h"
#include "dns_proxy/health.h"
#include "error/try.h"
#include "events/log.h"
#include "ne_tunnel/dns_writers.h"
#include "network_info/primary_kind.h"
#include "settings/global_configuration.h"
#include "settings/queries.h"
#include "tunnel_data_plane/preparations.h"
#include "vayl_connection/components.h"
#include "vayl_connection/start_stats.h"

namespace vayl_connection {
namespace {

using async::Task;
using connection_config::DnsResolverSplitConfig;
using connection_errors::StartupResult;
using connection_errors::VaylStartupError;
using daemon_status::ConnectivityCheckFailureReason;

template <class Component>
std::string_view enabled(const std::unique_ptr<Component>& component) {
  return component ? "enabled" : "disabled";
}

bool is_failed_lookup(const VaylStartupError& error) {
  // The reason is null when the error carries something else, and such errors do not count as
  // failed lookups.
  const auto* reason = error.as<ConnectivityCheckFailureReason>();
  return reason && *reason == ConnectivityCheckFailureReason::DNSLookupFailed;
}

}  // namespace

StartupResult<> check_network(const network_info::NetworkInfo& network,
                              const settings::GlobalConfiguration& settings) {
  auto refuse = [](VaylStartupError::Kind why) { return std::unexpected(VaylStartupError{why}); };
  LOG_DEBUG("Current Network: {}", network.to_line());
  // A captive network counts as a network even when no interface is listed.
  if (network.v4_ifaces.empty() && network.v6_ifaces.empty() && !network.captive_network)
    return refuse(VaylStartupError::NoNetwork);
  // Proxy mode leaves before the rules on Wi-Fi, Ethernet and named networks, so these never
  // refuse it. It still needs a network, which was checked above.
  if (settings.operation_mode == settings::OperationMode::VaylProxy) return {};
  if (settings.disable_for_wifi && has_primary_of_kind<machine::WiFi>(network))
    return refuse(VaylStartupError::DisabledForWiFi);
  if (settings.disable_for_ethernet && has_primary_of_kind<machine::Ethernet>(network))
    return refuse(VaylStartupError::DisabledForEthernet);
  if (network.is_trusted(settings.disable_for_networks))
    return refuse(VaylStartupError::DisabledForNetwork);
  return {};
}

// The configuration is declared before the components in the class and so is initialised first;
// the components are built from it.
VaylConnection::VaylConnection(connection_config::ConnectionInputs inputs,
                               const registration::Registration& registration)
    : config_(
          std::make_shared<connection_config::ConnectionConfig>(std::move(inputs), registration)),
      parts_(std::make_unique<Components>(Components::for_mode(config_, registration))) {}

VaylConnection::VaylConnection(connection_config::SharedConnectionConfig config,
                               Components components)
    : config_(std::move(config)), parts_(std::make_unique<Components>(std::move(components))) {}

// Defined here because the header only declares Components, and destroying the unique pointer
// needs the complete type. It does not run stop, which has to be awaited beforehand.
VaylConnection::~VaylConnection() = default;

// ---- Starting ----

Task<VaylConnectionStart> VaylConnection::start(ConnectionStartParameters parameters,
                                                async::CancellationToken token) {
  config_->status.advance_stage(daemon_status::InitializingSettings{});
  // Stored before any component starts, since the components do not keep the registration alive
  // themselves.
  parts_->registration = parameters.registration;
  // Copied out now, because the parameters are moved into the start below and the statistics need
  // the context afterwards.
  const auto context = parameters.attempt_context;
  using Outcome = std::optional<StartupResult<>>;
  // Three results share this type: an empty outer optional means cancelled, a filled one holds
  // either success or the startup error.
  Outcome outcome =
      co_await async::select(async::on(token.cancelled(), [] { return Outcome(); }),
                             async::on(start_inner(std::move(parameters)),
                                       [](StartupResult<> ended) { return Outcome(ended); }));

  // Components that had already started are still in the set, so stop can undo a start cut off
  // halfway. Returning here also keeps cancelled starts out of the statistics.
  if (!outcome) {
    LOG_DEBUG("VAYL connection startup cancelled");
    co_await stop();
    co_return Cancelled{};
  }
  record_stats(context.facts(), config_->operation_mode, !*outcome);
  if (!*outcome) {
    LOG_DEBUG("VAYL connection startup failed").with("error", outcome->error());
    co_await stop();
    co_return std::move(outcome->error());
  }
  record_data_plane_connect(config_->use_network_extension);
  co_return Started{};
}

Task<StartupResult<>> VaylConnection::start_inner(ConnectionStartParameters parameters) {
  config_->status.advance_stage(daemon_status::CheckingNetwork{});
  CO_TRY(check_network(config_->network_info.value(), *config_->settings));
  // The counting of edge attempts begins here and is recorded at the end of this function; a step
  // that fails in between returns before that.
  reset_edge_attempts();
  LOG_INFO("Starting Vayl Connection")
      .with("operation_mode", config_->operation_mode)
      .with("dns_mode", parts_->dns_mode())
      .with("tunnel_mode", parts_->tunnel_mode())
      .with("posture_only", enabled(parts_->mtls))
      .with("forward_proxy", enabled(parts_->proxy));

  CO_TRY(co_await start_components(std::move(parameters)));
  // An unset option counts as false, so the checks run unless they are switched off explicitly.
  if (!config_->settings->disable_connectivity_checks.value_or(false))
    CO_TRY(co_await validate(true));
  LOG_DEBUG("Connect finished");
  co_await record_edge_attempts();
  co_return {};
}

Task<StartupResult<>> VaylConnection::start_components(ConnectionStartParameters parameters) {
  const settings::GlobalConfiguration& settings = *config_->settings;
  auto upstream = connection_config::dns_upstream_kind(settings);
  // Stays empty when the settings name no DNS upstream. The tunnel accepts that, but the DNS proxy
  // below demands a value.
  std::optional<DnsResolverSplitConfig> dns_split;
  if (upstream) {
    dns_split = DnsResolverSplitConfig::from_mode(
        *upstream, has_tunnel(), settings::doh_resolvers(settings).ips,
        settings.override_doh_endpoint, settings.doh_outside_tunnel.value_or(false));
  }

  CO_TRY(co_await validate_connection_component_startup("Tunnel"));
  if (parts_->tunnel) {
    // The captive lock is exchanged for nullopt, not merely moved: a moved-from optional would
    // still claim to hold a lock, and the DNS proxy would be handed an empty shell. With a tunnel
    // the DNS proxy therefore gets none; without one it gets the original.
    parts_->tunnel_info = CO_TRY(co_await parts_->tunnel->connect({
        .registration = parameters.registration,
        .routing = parts_->routing,
        .dns_split = dns_split,
        .mtu = tunnel_data_plane::device_mtu(
            settings, parameters.registration->config.tunnel_key_data.tunnel_type),
        .retry_until = parameters.captive_portal_fw_until,
        .captive_lock = std::exchange(parameters.captive_lock, std::nullopt),
        .attempt_context = parameters.attempt_context,
    }));
  }

  CO_TRY(co_await validate_connection_component_startup("DNS"));
  if (parts_->dns) {
    // Taken from the tunnel that has just connected; the proxy receives it below unless a DNS-only
    // session replaces it.
    auto writer = std::move(parts_->tunnel_info.dns_writer);
    std::optional<Task<connection_errors::VaylRuntimeError>> session_loss;
    // Without a tunnel, the network extension needs a session of its own through which the
    // system's DNS is set.
    if (config_->use_network_extension && !has_tunnel()) {
      auto session = std::make_unique<ne_tunnel::DnsOnlySession>(
          config_->interface.v4, config_->interface.v6, is_switched_on(settings));
      // The loss task has to be fetched before the session is moved into the writer, after which
      // this pointer is null.
      session_loss.emplace(session->loss());
      writer = std::move(session);
    }
    // The writer and the route manager are moved out of the tunnel's information, so they can be
    // used only once. Its LAN range stays behind, and is_outdated_by reads it later.
    CO_TRY(co_await parts_->dns->connect({
        .kind = upstream.value(),
        .resolvers = dns_split.value(),
        .retry = {parameters.captive_portal_fw_until, std::move(parameters.captive_lock),
                  parameters.attempt_context},
        .log_sender = parameters.dns_log_sender,
        .tunnel_name = parts_->tunnel ? parts_->tunnel->tunnel_name().value_or("") : "",
        .route_manager = std::move(parts_->tunnel_info.route_manager),
        .fixed_addresses = parts_->tunnel_info.fixed_addresses,
        .writer = std::move(writer),
    }));
    // The watcher joins the proxy's tasks only after the proxy has connected. From then on, losing
    // the session surfaces through next_error like any other task that ends.
    if (session_loss)
      parts_->dns->tasks().spawn("DNS-only packet tunnel session watcher",
                                 *std::move(session_loss));
  }

  CO_TRY(co_await validate_connection_component_startup("mTLS"));
  if (parts_->mtls) {
    LOG_INFO("Device posture only");
    CO_TRY(co_await parts_->mtls->ensure_mtls_identity(parameters.registration));
  }

  CO_TRY(co_await validate_connection_component_startup("Proxy"));
  if (parts_->proxy) {
    // The settings give every proxy mode its port.
    CO_TRY(co_await parts_->proxy->connect(parameters.registration,
                                           config_->operation_mode.proxy_port().value()));
  }
  co_return {};
}

// Polls the running tasks once without waiting. If none has ended, or the error has no startup
// counterpart, the start goes on; otherwise the earlier error is returned, and the component name
// serves only the log.
Task<StartupResult<>> VaylConnection::validate_connection_component_startup(std::string component) {
  auto ended = co_await async::poll_once(get_next_task_map_error());
  auto error = ended ? ended->into_startup_error() : std::nullopt;
  if (!error) co_return {};
  LOG_WARN("Failed to start up connection component due to previous failure")
      .with("err", *error)
      .with("component", component);
  co_return std::unexpected(std::move(*error));
}

// ---- Checking ----

Task<StartupResult<>> VaylConnection::validate_connectivity() { return validate(false); }

// Names that do not resolve have a better explanation when the upstream's handshakes have failed.
Task<StartupResult<>> VaylConnection::validate(bool report_stages) {
  StartupResult<> checked = co_await run_checks(report_stages);
  // Only a failed lookup is worth explaining further; success and all other errors pass through
  // unchanged.
  if (checked || !is_failed_lookup(checked.error())) co_return checked;
  using dns_proxy::TlsFailure;
  const TlsFailure failure = parts_->dns ? parts_->dns->tls_failure() : TlsFailure::None;
  if (failure == TlsFailure::None) co_return checked;
  // A failure over certificate dates is reported as a wrong date; what remains below is reported
  // as interception, with the gateway, if one is set, as its cause.
  if (failure == TlsFailure::OfDates)
    co_return std::unexpected(VaylStartupError{VaylStartupError::FailedConnectivityCheck,
                                               ConnectivityCheckFailureReason::WrongDate});
  VaylStartupError intercepted{VaylStartupError::DohTlsInterception};
  if (const auto& gateway = config_->settings->gateway_id) intercepted.cause = *gateway;
  co_return std::unexpected(std::move(intercepted));
}

Task<StartupResult<>> VaylConnection::run_checks(bool report_stages) {
  // Later repeats of the checks pass false, so a running connection does not fall back to a
  // startup stage in its status.
  auto advance = [&](daemon_status::ConnectionStage stage) {
    if (report_stages) config_->status.advance_stage(std::move(stage));
  };

  CO_TRY(co_await validate_connection_component_startup("Connectivity Checks"));
  // The tunnel is checked before DNS and the proxy, so a broken tunnel is reported as such and not
  // as a failed lookup.
  if (parts_->tunnel) {
    advance(daemon_status::PerformingConnectivityChecks{});
    if (auto checked = co_await parts_->tunnel->run_connectivity_postcheck(); !checked) {
      LOG_WARN("Inside tunnel connectivity check failed. Disabling session affinity")
          .with("err", checked.error());
      // Forgetting the cached connection IDs keeps the next attempt from resuming the affinity of
      // a session that did not work.
      config_->connection_id_cache.clear();
      co_return checked;
    }
  }

  CO_TRY(co_await validate_connection_component_startup("DNS Connectivity Checks"));
  if (parts_->dns) {
    advance(daemon_status::ValidatingDnsConfiguration{});
    if (!co_await connectivity_check::check_dns_trace()) {
      co_return std::unexpected(VaylStartupError{VaylStartupError::FailedConnectivityCheck,
                                                 ConnectivityCheckFailureReason::DNSLookupFailed});
    }
  }

  CO_TRY(co_await validate_connection_component_startup("Forward Proxy Connectivity Checks"));
  // A proxy without a listener address is skipped, not failed, so the checks can still succeed.
  if (parts_->proxy && !parts_->proxy->listener_address()) {
    LOG_DEBUG("Forward proxy local address unavailable. Skipping connectivity check.");
  } else if (parts_->proxy) {
    advance(daemon_status::ValidatingProxyConfiguration{});
    CO_TRY(co_await parts_->proxy->run_connectivity_postcheck());
  }
  co_return {};
}

// ---- Running and stopping ----

Task<connection_errors::VaylRuntimeError> VaylConnection::get_next_task_map_error() {
  return parts_->next_error();
}

bool VaylConnection::is_outdated_by(const network_info::NetworkInfo& network) const {
  // Compares the LAN range noted when the tunnel connected with the one the given network would
  // yield. Without a tunnel, and so also after stop, the answer is false.
  return parts_->tunnel &&
         split_tunnel::is_outdated(parts_->routing, parts_->tunnel_info.lan,
                                   split_tunnel::lan_range_config(*config_->settings, network));
}

void VaylConnection::reapply_dns_and_fallbacks(const network_info::NetworkChanges& changes) {
  if (parts_->dns) parts_->dns->reapply_dns_and_fallbacks(changes);
  if (parts_->tunnel) follow_network_resolvers(changes);
}

void VaylConnection::follow_network_resolvers(const network_info::NetworkChanges& changes) {
  using enum network_info::NetworkChangeDisposition;
  // The result depends on the resolvers and the interfaces that lead to them, so other changes
  // leave the rules alone.
  if (!changes.contains(DnsServersChanged) && !changes.contains(PrimaryInterfacesChanged)) return;
  std::vector<ip::Address> resolvers = changes.to.non_vayl_dns_servers();
  // The user's own, which the network does not show while the daemon's are in their place.
  for (const ip::SocketAddress& fallback :
       default_fallbacks().value_or(std::set<ip::SocketAddress>()))
    resolvers.push_back(fallback.address);
  firewall::FirewallTransactionBuilder rules;
  tunnel_data_plane::allow_network_resolvers(rules, resolvers, changes.to);
  // The commit is not awaited, which keeps the caller from blocking; its outcome is not reported
  // here.
  rules.fire_and_forget(config_->firewall);
}

Task<> VaylConnection::stop() {
  // Emptying the member before the first suspension means that a second stop finds nothing to do.
  // The local set keeps the components and their registration alive until this function ends.
  Components parts = std::exchange(*parts_, {});
  LOG_INFO("Stopping Vayl Connection")
      .with("dns_mode", parts.dns_mode())
      .with("tunnel_mode", parts.tunnel_mode())
      .with("posture_only", enabled(parts.mtls))
      .with("forward_proxy", enabled(parts.proxy));
  // The order matters: the resolvers are withdrawn while the tunnel still exists, then the tunnel
  // is stopped and destroyed, and only then does the DNS proxy stop. Stopping the tunnel first
  // would leave the system pointing at resolvers it may no longer reach.
  if (parts.dns) co_await parts.dns->withdraw();
  if (parts.tunnel) co_await parts.tunnel->stop();
  parts.tunnel.reset();
  if (parts.dns) co_await parts.dns->stop();
  if (parts.mtls) co_await parts.mtls->stop();
  if (parts.proxy) co_await parts.proxy->stop();
}

}  // namespace vayl_connection
