/*
 * Brings the tunnel up from the daemon's side, then answers for it until it is stopped. connect()
 * fills a Start and hands it on: connect_through_firewall() runs the attempts inside a firewall
 * window and adds the plan for the edge that was reached, and start_serving() turns both into
 * routes, DNS writes and background tasks. The peer, the device name and the included ranges stay
 * in the object, where the queries find them after connect() has returned. An error ends connect()
 * at once, and tasks spawned by then stay in tasks_ until stop() has stopped the cycle and shuts
 * them down.
 */
#include "ne_tunnel/ne_tunnel.h"

#include "bus/send.h"
#include "captive_retry/captive_retry.h"
#include "connection_config/connection_platform.h"
#include "connection_config/postcheck.h"
#include "error/try.h"
#include "events/log.h"
#include "firewall/edge_window.h"
#include "ne_tunnel/dns_writers.h"
#include "ne_tunnel/ne_connect.h"
#include "ne_tunnel/route_updater.h"
#include "settings/global_configuration.h"
#include "settings/queries.h"
#include "tunnel_data_plane/preparations.h"
#include "wireguard_tun/last_handshake.h"

namespace ne_tunnel {

namespace {

using async::Task;
using connection_errors::NetworkExtensionStartupError;
using connection_errors::StartupResult;
using connection_errors::VaylRuntimeError;
using connection_errors::VaylStartupError;
using edge::EdgeProtocolChoice;
using firewall::Protocol;
using tunnel_data_plane::ConnectParameters;
using tunnel_data_plane::TunnelConnectionInfo;
using Document = start_document::PacketTunnelRegistrationData;

// Serves methods with different result types, since std::unexpected converts to a StartupResult of
// whatever value type.
std::unexpected<VaylStartupError> failure(NetworkExtensionStartupError error) {
  return std::unexpected(VaylStartupError{VaylStartupError::NetworkExtension, error});
}

// The number of entries matters to connect_through_firewall(): one entry means that the transport
// is settled before connecting, two that the extension picks. MasqueH2 gives Tcp alone, Wireguard
// gives Udp alone.
std::vector<Protocol> socket_types_for(EdgeProtocolChoice choice) {
  if (choice == EdgeProtocolChoice::MasqueH3WithH2Fallback) return {Protocol::Udp, Protocol::Tcp};
  return {choice == EdgeProtocolChoice::MasqueH2 ? Protocol::Tcp : Protocol::Udp};
}

void note_protocol(const connect_attempt::ConnectionAttemptContext& context,
                   EdgeProtocolChoice choice, Protocol transport) {
  using enum vayl_stats::TunnelConnectionProtocol;
  // The choice only tells the two UDP protocols apart; over TCP it has no say. With
  // MasqueH3WithH2Fallback, a connection over Udp is noted as Http3 and one over Tcp as Http2.
  auto over_udp = choice == EdgeProtocolChoice::Wireguard ? Wireguard : Http3;
  context.set(&connect_attempt::AttemptFacts::last_tunnel_protocol,
              transport == Protocol::Udp ? over_udp : Http2);
}

// The resolvers follow when the DNS proxy serves.
Document start_document_for(const connection_config::ConnectionConfig& config,
                            const edge_dialer::EdgeTunnelRegistration& registration,
                            const ConnectParameters& asked,
                            split_tunnel::ConnectionRouting::StartRoutes routes) {
  const settings::GlobalConfiguration& settings = *config.settings;
  const edge_dialer::TunnelConnectionSettings& tunnel = config.tunnel_settings;
  connect_attempt::AttemptFacts facts = asked.attempt_context.facts();
  Document document;
  document.registration = registration;
  // Set on the document's own copy, so the registration that the tunnel keeps is not touched.
  document.registration.last_handshake =
      wireguard_tun::last_handshake(registration.client_public_key);
  document.protocol = tunnel_data_plane::protocol_choice(
      asked.registration->config.tunnel_key_data.tunnel_type, settings.masque_settings);
  document.protocol_race_preference = facts.protocol_race_preference;
  document.address_family_preference = facts.address_family_preference;
  document.endpoints = split_tunnel::gather_override_ips(settings, *asked.registration);
  document.always_included_ips = std::move(routes.always_included_ips);
  document.split_routes = std::move(routes.split_routes);
  document.local_ipv4 = config.interface.v4;
  document.local_ipv6 = config.interface.v6;
  // The cast loses nothing only because connect() has already refused what does not fit: 65536
  // would become 0 here.
  document.mtu = std::uint16_t(asked.mtu);
  document.doh_resolvers = settings::doh_resolvers(settings);
  document.enable_doh_mss_clamp = settings.enable_doh_mss_clamp;
  document.multicast = settings.multicast;
  document.post_quantum = tunnel.post_quantum.config;
  document.virtual_network = config.virtual_network;
  if (tunnel.pmtud)
    document.pmtud = {
        true, settings::NonZeroSeconds::from_form(tunnel.pmtud->search_interval_secs).value()};
  document.qlog_log_until = settings.qlog_log_until;
  document.always_on_qlog_max_mb = settings.always_on_qlog_max_mb;
  document.dynamic_timeouts = dynamic_timeouts::current();
  return document;
}

// The cache outlives the extension's process: the next one resumes where this one was.
Task<VaylRuntimeError> record_connection_ids(Latest<std::string> reports,
                                             edge_dialer::ConnectionIdCache cache,
                                             edge_dialer::ConnectionIdCache::Key key) {
  // The loop ends when changed() yields false. The task then sleeps forever instead of returning,
  // because its result can only be a VaylRuntimeError and the end of the reports is not one.
  while (co_await reports.changed()) {
    auto document = reports.latest();
    if (!document) continue;
    // A report that cannot be decoded costs only itself: the entry in the cache stays and the loop
    // waits for the next one.
    if (auto connection = record::from_json<edge_dialer::CachedConnectionId>(*document)) {
      cache.record(key, *std::move(connection));
    } else {
      LOG_WARN("Discarded a connection identifier the daemon could not decode")
          .with("err", connection.error());
    }
  }
  while (true) co_await async::sleep_until(async::never);
}

}  // namespace

// The data that the steps of a connect pass on.
struct NeTunnel::Start {
  ConnectParameters asked;
  // Made before the attempts for the start routes, and replaced in on_connected().
  split_tunnel::ConnectionRouting routing;
  // Each step before start_serving() reads or copies it; there it is moved into the settings
  // writer, so nothing may use it afterwards.
  Document document = {};
  split_tunnel::TunnelRoutingPlan plan = {};  // once the edge's address is known
};

// registration_ is built from config_ and not from the parameter, which has been moved from by
// then. This relies on config_ being declared before registration_.
NeTunnel::NeTunnel(connection_config::SharedConnectionConfig config,
                   const registration::Registration& registration)
    : config_(std::move(config)),
      registration_(
          edge_dialer::EdgeTunnelRegistration::of(registration, config_->settings->pkix_config)) {}

// ---- Its life ----

Task<StartupResult<TunnelConnectionInfo>> NeTunnel::connect(ConnectParameters parameters) {
  // Checked ahead of everything else, so that a refusal leaves the firewall and the cycle
  // untouched. 65535 passes, 65536 does not.
  if (!std::in_range<std::uint16_t>(parameters.mtu))
    co_return failure({NetworkExtensionStartupError::InvalidConnectPayload});
  parameters.attempt_context.set(&connect_attempt::AttemptFacts::last_attempted_component,
                                 connect_attempt::AttemptedComponent::Tunnel);
  // Has to come before the parameters are moved into Start, since it reads dns_split from them.
  auto routing = tunnel_data_plane::connection_routing(*config_, parameters.dns_split);
  Start start{std::move(parameters), std::move(routing)};
  start.document = start_document_for(*config_, registration_, start.asked,
                                      start.routing.provider_start_routes(start.asked.routing));
  // Committed before the cycle begins: if the firewall refuses, the extension is never asked to do
  // anything.
  CO_TRY(co_await tunnel_data_plane::commit(tunnel_data_plane::make_preconnect_firewall_transaction(
                                                start.asked.routing, config_->fixed_ips),
                                            config_->firewall));

  // The receiver exists before the cycle begins, and so before the extension can report an
  // identifier for it.
  auto connection_ids = cycle_.senders().subscribe_connection_id();
  co_await cycle_.begin({.on_demand = is_switched_on(*config_->settings),
                         .enforce_routes = config_->settings->enforce_routes});
  // Spawned ahead of the attempts, so that identifiers reported during them are recorded even if
  // connect() fails in the end.
  tasks_.spawn("Network Extension connection identifier recorder",
               record_connection_ids(std::move(connection_ids), config_->connection_id_cache,
                                     registration_.client_public_key));
  CO_TRY(co_await connect_through_firewall(&start));
  co_return co_await start_serving(&start);
}

// Settles the window on success and on failure alike, and only then returns. The winning transport
// and the device's rules go in with the same call, so there is no step between closing the window
// and allowing the device.
Task<StartupResult<>> NeTunnel::connect_through_firewall(Start* start) {
  using tunnel_data_plane::firewall_failure;
  ConnectParameters& asked = start->asked;
  EdgeProtocolChoice choice = start->document.protocol;
  std::vector<Protocol> transports = socket_types_for(choice);
  // With a single transport the protocol is certain by now and is noted even if no attempt
  // succeeds. With two, it is noted once the winner is known.
  if (transports.size() == 1) note_protocol(asked.attempt_context, choice, transports.front());
  auto window = co_await firewall::EdgeFirewallWindow::open(start->document.endpoints,
                                                            config_->firewall, transports);
  if (!window) co_return std::unexpected(firewall_failure(window.error()));

  // Lives outside the retry loop, because its outcome() is needed afterwards: for the connection's
  // details, or for the error of the last run.
  NeConnectAttempt attempt(cycle_, start->document, config_->status, config_->connection_id_cache);
  auto retried = co_await captive_retry::retry_with_captive_portal_until(
      config_, &attempt, {asked.retry_until, std::move(asked.captive_lock), asked.attempt_context});
  std::optional<Protocol> winner;
  firewall::FirewallTransactionBuilder rules;
  if (retried) {
    // Dereferenced without a test, on the rule that the retry succeeds only when the last run did.
    const packet_tunnel_types::Connected& connected = *attempt.outcome();
    bool over_udp = connected.via == packet_tunnel_types::TunnelSocketProtocol::Udp;
    winner = over_udp ? Protocol::Udp : Protocol::Tcp;
    note_protocol(asked.attempt_context, choice, *winner);
    // Must precede device_rules(), which reads the device name and the plan that are set here.
    on_connected(start, connected);
    config_->status.advance_stage(daemon_status::ConfiguringFirewallRules{});
    rules = device_rules(*start);
  }
  // After a failure the winner is empty and there are no rules. An error from the firewall is
  // returned in preference to that of the attempt, as it is looked at first.
  auto settled = co_await window->settle(winner, std::move(rules));
  if (!settled) co_return std::unexpected(firewall_failure(settled.error()));
  if (retried) co_return {};
  // Only running out of time has an error of its own; otherwise the caller gets what the last run
  // reported.
  if (retried.error() == captive_retry::CaptivePortalRetryError::RetriesTimedOut)
    co_return std::unexpected(
        VaylStartupError{VaylStartupError::CaptivePortalConnectionAttemptTimeout});
  co_return failure({NetworkExtensionStartupError::Connect, attempt.outcome().error()});
}

void NeTunnel::on_connected(Start* start, const packet_tunnel_types::Connected& connected) {
  connected_peer_ = connected.peer_addr;
  tunnel_name_ = connected.tunnel_interface.to_text();
  cycle_.senders().set_source_address_if_unset(connected.source_ip);
  // The first routing may be old after many retries, so the plan is made from a new one, which
  // start_serving() uses as well.
  start->routing = tunnel_data_plane::connection_routing(*config_, start->asked.dns_split);
  start->plan = start->routing.plan(start->asked.routing, connected.peer_addr.address);
}

// Needs on_connected() to have run: the device name is dereferenced without a test.
firewall::FirewallTransactionBuilder NeTunnel::device_rules(const Start& start) const {
  firewall::FirewallTransactionBuilder rules;
  split_firewall_operation(start.asked.routing, start.plan).apply_to(rules);
  rules.allow_interface(*tunnel_name_, std::vector{config_->interface.v4, config_->interface.v6});
  tunnel_data_plane::allow_dns_resolvers(rules, *config_, start.asked.dns_split);
  return rules;
}

Task<StartupResult<TunnelConnectionInfo>> NeTunnel::start_serving(Start* start) {
  // The receiver stays here for exclude_addrs(). The sender goes to whichever side manages the
  // routes below, so that its changes to the ranges show up in the answers.
  auto range = async::watch(start->plan.include_ranges);
  include_range_ = std::move(range.receiver);
  // Watching begins only now, because a failure during the attempts is theirs to handle and may be
  // followed by another run.
  tasks_.spawn("Network Extension disconnect watcher",
               provider_loss(cycle_.senders().subscribe_state(),
                             cycle_.senders().subscribe_connection_status()));
  auto writes = async::unbounded_channel<SettingsWrite>();
  // One task owns the document and takes the writes from a channel in turn, so that changes to DNS
  // and to routes build on each other. It begins with the document that the extension was started
  // with.
  tasks_.spawn("Network Extension settings writer",
               apply_writes(std::move(start->document), std::move(writes.receiver), cycle_.id()));
  PacketTunnelSettingsUpdater settings(std::move(writes.sender));
  TunnelConnectionInfo info{start->routing.lan, start->plan.fixed_ranges,
                            tunnel_dns_writer(settings), nullptr};

  // Without enforcement the daemon applies the routes itself, and no settings update is needed for
  // them before connect() returns.
  if (!config_->settings->enforce_routes) {
    auto routes = split_tunnel::VaylRouteManager::create(
        std::move(range.sender),
        config_->platform->route_applier(tunnel_name_, start->routing.lan));
    if (!routes)
      co_return std::unexpected(VaylStartupError::io(routes.error(), "create route manager"));
    info.route_manager = *std::move(routes);
    co_return info;
  }

  NeRouteUpdater updater(start->routing, start->asked.routing, connected_peer_->address, settings,
                         std::move(range.sender));
  // Awaited before the tunnel is handed out, so that a caller never gets one whose routes the
  // extension has not taken.
  if (!co_await updater.apply_connected_routes())
    co_return failure({NetworkExtensionStartupError::DataPlaneLost});
  // Taken before the updater is moved into its task.
  info.route_manager = updater.route_manager();
  tasks_.spawn("Network Extension route updater",
               NeRouteUpdater::follow_resolved_hosts(std::move(updater)));
  co_return info;
}

Task<StartupResult<>> NeTunnel::run_connectivity_postcheck() {
  // The check can pass without yielding a trace; what was known of the metal is then kept.
  auto trace = CO_TRY(co_await connection_config::run_connectivity_postcheck(
      tunnel_postcheck_config(*config_), &tasks_));
  if (trace) traced_metal_info_ = edge::MetalInfo::from_trace(*std::move(trace));
  co_return {};
}

Task<> NeTunnel::stop() {
  constexpr auto name = "Network Extension tunnel";
  // The cycle stops first, while the watcher, writer and recorder are still there; the tasks go
  // last.
  co_await cycle_.stop(name);
  // A tunnel that never connected leaves its cache entry alone.
  if (connected_peer_) config_->connection_id_cache.refresh(registration_.client_public_key);
  co_await tasks_.logging_shutdown(name);
}

// ---- Questions ----

Task<std::optional<vayl_stats::VaylStats>> NeTunnel::vayl_stats() {
  // Reads the latest report without waiting for a new one.
  co_return cycle_.senders().subscribe_telemetry().value();
}

// Prefers the extension's telemetry. The postcheck's trace is the fallback, both when nothing has
// been reported and when create() does not accept the reported values.
std::optional<edge::MetalInfo> NeTunnel::metal_info() const {
  auto report = cycle_.senders().subscribe_telemetry().value();
  if (report && report->edge_info) {
    if (auto reported = edge::MetalInfo::create(report->edge_info->colo, report->edge_info->metal))
      return reported;
  }
  return traced_metal_info_;
}

std::optional<ip::Address> NeTunnel::current_local_endpoint() const {
  return cycle_.senders().subscribe_source_address().value();
}

std::vector<ip::Network> NeTunnel::exclude_addrs() const {
  // The ranges are read anew for each call, so later route changes count. Before start_serving()
  // there are none to pass.
  return exclude_addrs_from(include_range_ ? std::optional(include_range_->value()) : std::nullopt,
                            config_->split_config);
}

// ---- Switches ----

Task<std::optional<NeTunnel::ConnectionLogState>> NeTunnel::set_connection_log(
    ConnectionLogState state) {
  bool sent = co_await bus::send(
      extension_commands::SetQlog{cycle_.id(), state == ConnectionLogState::Enabled});
  co_return sent ? std::optional(state) : std::nullopt;
}

Task<std::optional<bool>> NeTunnel::flush_connection_log() {
  using enum extension_commands::NetworkExtensionRequestResult;
  auto answer = co_await bus::ask(extension_commands::FlushNetworkExtensionQlog{cycle_.id()},
                                  bus::no_timeout);
  // No answer and Unanswered both become nullopt, meaning that the result is unknown. Succeeded
  // gives true, any other answer false.
  if (answer.value_or(Unanswered) == Unanswered) co_return std::nullopt;
  co_return *answer == Succeeded;
}

Task<bool> NeTunnel::set_frequent_connection_stats(bool enabled) {
  using enum packet_tunnel_types::StatsCadence;
  return bus::send(extension_commands::SetCadence{cycle_.id(), enabled ? Frequent : Normal});
}

}  // namespace ne_tunnel
