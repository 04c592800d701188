/*
 * Takes one request from its first firewall commit to the end of the packet loop, as one chain of
 * coroutines. `run` awaits `start`, which reaches the edge and hands the connection and the open
 * firewall window to `start_tunnel_processing`; this turns them into one half for the front and
 * one for the loop. The window is opened before any attempt and settled either when nothing has
 * connected or together with the device's rules. Failures before the loop travel back as
 * `StartupResult` and go out through `started`, while the loop's own end goes out through `ended`.
 */
#include "daemon_tunnel/session.h"

#include "captive_retry/captive_retry.h"
#include "connection_config/connection_platform.h"
#include "connectivity_check/trace.h"
#include "daemon_tunnel/bus_reports.h"
#include "error/try.h"
#include "events/log.h"
#include "events/span.h"
#include "firewall/edge_window.h"
#include "settings/global_configuration.h"
#include "settings/queries.h"
#include "tunnel_data_plane/preparations.h"
#include "tunnel_loop/tunnel_loop.h"
#include "vayl_edge/protocols.h"

namespace daemon_tunnel {

namespace {

using async::Task;
using connection_config::PreparedTunnel;
using connection_errors::StartupResult;
using connection_errors::VaylStartupError;
using firewall::FirewallTransactionBuilder;
namespace stage = daemon_status;

firewall::Protocol transport_of(const edge_dialer::Dialer& dialer) {
  return dialer.socket_type() == edge_dialer::SocketType::Udp ? firewall::Protocol::Udp
                                                              : firewall::Protocol::Tcp;
}

// The trace runs on the daemon's spawner and can fail on two levels: the outer result is the
// spawned task's, the inner one the trace's own. A failed task sets the flag to false, and so does
// an HTTP error; other failures of the trace set it to true.
Task<tunnel_loop::TraceOutcome> check_inside_tunnel(async::Spawner daemon,
                                                    std::vector<ip::Address> addresses) {
  auto check = daemon.spawn("inside-tunnel trace",
                            connectivity_check::inside_tunnel_connectivity(addresses));
  auto traced = co_await check.wait();
  if (!traced)
    co_return std::unexpected(tunnel_loop::TraceFailure{false, traced.error().to_text()});
  if (*traced) co_return **traced;
  const auto& failure = traced->error();
  co_return std::unexpected(tunnel_loop::TraceFailure{!failure.http_error(), failure.to_debug()});
}

// `asked_` refers into `session_`, and `config_` to what its shared pointer holds, so `session_`
// has to be declared before both. An object must stay where it was made, since a moved one would
// still refer to the old session's parameters.
class SessionRun {
 public:
  explicit SessionRun(Session session)
      : session_(std::move(session)), config_(*session_.config), asked_(session_.parameters) {}

  Task<> run();

 private:
  struct Reached {
    std::unique_ptr<vayl_edge::TunnelConnection> connection;
    firewall::EdgeFirewallWindow window;  // not settled yet
  };
  struct Ready {
    RunningTunnel for_front;
    tunnel_loop::TunnelLoopInputs for_loop;
  };

  Task<StartupResult<Ready>> start();

  Task<StartupResult<Reached>> connect_single_protocol(vayl_edge::Protocols protocols);
  Task<StartupResult<Reached>> connect_with_protocol_racing(vayl_edge::Protocols protocols);
  Task<StartupResult<Reached>> connect_through_firewall(vayl_edge::Protocols protocols);
  vayl_edge::ConnectorInputs connector_inputs() const;

  Task<StartupResult<Ready>> start_tunnel_processing(Reached reached);
  StartupResult<> note_addresses(vayl_edge::TunnelConnection& connection);
  Task<StartupResult<PreparedTunnel>> bring_up_device(Reached* reached,
                                                      split_tunnel::TunnelRoutingPlan plan);
  tunnel_loop::TunnelLoopContext loop_context(const ip::SocketAddress& peer) const;
  tunnel_loop::InsideTunnelCheckConfig check_config() const;

  Session session_;
  const connection_config::ConnectionConfig& config_;
  tunnel_data_plane::ConnectParameters& asked_;
  // Shared by the connector's parameters and the loop's check, so that news of a changed
  // connection can pass from the one to the other.
  std::shared_ptr<async::Notify> connection_changed_ = std::make_shared<async::Notify>();
};

// The loop runs only when sending the front's half reports success. Otherwise `ready` is destroyed
// with the connection and the device still in it, and `ended` is sent nothing, just as after a
// failed start.
Task<> SessionRun::run() {
  auto ready = co_await start();
  if (!ready) {
    session_.started.send(std::unexpected(ready.error()));
  } else if (session_.started.send(std::move(ready->for_front))) {
    session_.ended.send(co_await tunnel_loop::tunnel_loop(std::move(ready->for_loop)));
  }
}

Task<StartupResult<SessionRun::Ready>> SessionRun::start() {
  auto protocols = vayl_edge::protocols_for(
      session_.choice, asked_.attempt_context.facts().protocol_race_preference);
  auto connecting = protocols.secondary ? connect_with_protocol_racing(protocols)
                                        : connect_single_protocol(protocols);
  Reached reached = CO_TRY(co_await std::move(connecting));
  co_return co_await start_tunnel_processing(std::move(reached));
}

// ---- Reaching the edge ----

Task<StartupResult<SessionRun::Reached>> SessionRun::connect_single_protocol(
    vayl_edge::Protocols protocols) {
  SPAN_DEBUG(span, "connect_single_protocol").with("protocol", protocols.primary->name());
  co_return co_await connect_through_firewall(protocols);
}

Task<StartupResult<SessionRun::Reached>> SessionRun::connect_with_protocol_racing(
    vayl_edge::Protocols protocols) {
  SPAN_DEBUG(span, "connect_with_protocol_racing")
      .with("primary", protocols.primary->name())
      .with("secondary", protocols.secondary->name());
  co_return co_await connect_through_firewall(protocols);
}

// Whatever will go through the tunnel is held back from the moment that the edge is let through.
Task<StartupResult<SessionRun::Reached>> SessionRun::connect_through_firewall(
    vayl_edge::Protocols protocols) {
  using tunnel_data_plane::firewall_failure;
  vayl_edge::ConnectorInputs inputs = connector_inputs();
  // A race between HTTP/3 and HTTP/2, say, needs both UDP and TCP let through; which of them won
  // is told to the window when it is settled.
  std::vector transports{transport_of(*protocols.primary)};
  if (protocols.secondary) transports.push_back(transport_of(*protocols.secondary));
  // The endpoints are read here, before `inputs` is moved into the connector below. Without an
  // open window no attempt is made.
  auto window = co_await firewall::EdgeFirewallWindow::open(
      inputs.endpoints, config_.firewall, transports,
      tunnel_data_plane::make_preconnect_firewall_transaction(asked_.routing, config_.fixed_ips));
  if (!window) co_return std::unexpected(firewall_failure(window.error()));

  vayl_edge::EdgeConnector connector(protocols, std::move(inputs));
  // This moves the captive lock out of the parameters, so the method can serve a session only
  // once.
  auto retried = co_await captive_retry::retry_with_captive_portal_until(
      session_.config, &connector,
      {asked_.retry_until, std::move(asked_.captive_lock), asked_.attempt_context});
  auto outcome = connector.take_outcome();
  // The window goes out unsettled, for `bring_up_device` to settle in one commit with the device's
  // rules.
  if (retried) co_return Reached{*std::move(outcome), *std::move(window)};
  // Nothing has connected, so no transport is kept. If this commit fails, its error is returned in
  // place of the connection's.
  if (auto closed = co_await window->settle(std::nullopt); !closed)
    co_return std::unexpected(firewall_failure(closed.error()));

  bool timed_out = retried.error() == captive_retry::CaptivePortalRetryError::RetriesTimedOut;
  if (protocols.secondary)
    LOG_WARN("Both primary and secondary protocol racing failed")
        .with("err",
              timed_out ? "RetriesTimedOut" : "AttemptFailed(" + outcome.error().to_debug() + ")");
  // After a timeout the attempt's own error is left out of the result; only `HappyEyeballsFailure`
  // carries it.
  co_return std::unexpected(
      timed_out ? VaylStartupError{VaylStartupError::CaptivePortalConnectionAttemptTimeout}
                : VaylStartupError{VaylStartupError::HappyEyeballsFailure, outcome.error()});
}

vayl_edge::ConnectorInputs SessionRun::connector_inputs() const {
  using edge_dialer::EdgeTunnelRegistration;
  auto registration =
      EdgeTunnelRegistration::of(*asked_.registration, config_.settings->pkix_config);
  // The lambda holds its own share of the sender and not `this`, since it is handed over with the
  // connection's parameters. It reports success whatever comes of the send.
  auto update_source_address = [source = session_.source](const ip::SocketAddress& local) {
    source->send(local.address);
    return error::IoResult<>();
  };
  edge_dialer::TunnelConnectionSettings tunnel_settings = config_.tunnel_settings;
  tunnel_settings.on_masque_stats = publish_masque_stats;
  return {.endpoints = split_tunnel::gather_override_ips(*config_.settings, *asked_.registration),
          .parameters = {.registration =
                             std::make_shared<EdgeTunnelRegistration>(std::move(registration)),
                         .settings = std::move(tunnel_settings),
                         .connection_changed = connection_changed_,
                         .update_source_address = update_source_address},
          .context = asked_.attempt_context,
          .status = config_.status,
          .on_failed_run = request_happy_eyeballs_snapshot};
}

// ---- Making a tunnel of it ----

Task<StartupResult<SessionRun::Ready>> SessionRun::start_tunnel_processing(Reached reached) {
  auto& connection = reached.connection;
  SPAN_DEBUG(span, "start_tunnel_processing").with("protocol", connection->dialer().name());
  CO_TRY(note_addresses(*connection));
  // Copied now, since the connection itself is moved into the loop's half at the end.
  ip::SocketAddress peer = connection->peer_address();
  if (asked_.dns_split)
    LOG_INFO("DNS resolver connection is being made {} of the tunnel",
             asked_.dns_split->inside_tunnel ? "inside" : "outside");
  auto routing = tunnel_data_plane::connection_routing(config_, asked_.dns_split);
  // The plan depends on which of the edge's addresses answered, so it cannot be made before
  // connecting. `bring_up_device` gets a copy, since the ranges are needed again below.
  auto plan = routing.plan(asked_.routing, peer.address);
  PreparedTunnel tunnel = CO_TRY(co_await bring_up_device(&reached, plan));

  config_.status.advance_stage(stage::SettingRoutes{});
  // The sender goes to the route manager and the receiver to the front, which can thus follow the
  // include ranges, beginning with the plan's.
  auto range = async::watch(plan.include_ranges);
  auto routes = split_tunnel::VaylRouteManager::create(
      std::move(range.sender), config_.platform->route_applier(tunnel.interface_name, routing.lan));
  if (!routes)
    co_return std::unexpected(VaylStartupError::io(routes.error(), "create route manager"));

  // The firewall's rules are in force since the device was allowed, but clients expect this stage.
  config_.status.advance_stage(stage::ConfiguringFirewallRules{});

  using tunnel_loop::ConnectionCommander;
  auto messages =
      async::channel<tunnel_loop::ConnectionMessage>(ConnectionCommander::channel_capacity);
  // Braced initializers are evaluated in order: `for_front` reads the metal info before `for_loop`
  // moves the connection away. With the two swapped, that read would go through an empty pointer.
  co_return Ready{.for_front = {.info = {.lan = std::move(routing.lan),
                                         .fixed_addresses = plan.fixed_ranges,
                                         .route_manager = *std::move(routes)},
                                .peer = peer,
                                .metal_info = connection->protocol().metal_info(),
                                .interface_name = tunnel.interface_name,
                                .include_range = std::move(range.receiver),
                                .tun_settings = std::make_unique<system_dns::TunSettings>(
                                    std::move(tunnel.settings)),
                                .loop = ConnectionCommander(std::move(messages.sender))},
                  .for_loop = {.connection = std::move(connection),
                               .context = loop_context(peer),
                               .device = std::move(tunnel.device),
                               .messages = std::move(messages.receiver),
                               .check = check_config(),
                               .observers = bus_observers()}};
}

// A missing location only changes the log, but a connection that cannot tell its local address
// ends the start.
StartupResult<> SessionRun::note_addresses(vayl_edge::TunnelConnection& connection) {
  auto location = connection.protocol().metal_info();
  LOG_DEBUG("Connected to {} @ {}", connection.peer_address(),
            location ? location->to_text() : "<unknown>");
  auto local = connection.protocol().local_address();
  if (!local)
    return std::unexpected(
        VaylStartupError{VaylStartupError::TunnelInitializationError, local.error()});
  session_.source->send(local->address);
  return {};
}

// The order matters: the device is configured first because the rules need its name, and started
// last so that it does not run before the firewall has allowed it. An error at any step returns at
// once, and the device goes with the local that holds it.
Task<StartupResult<PreparedTunnel>> SessionRun::bring_up_device(
    Reached* reached, split_tunnel::TunnelRoutingPlan plan) {
  config_.status.advance_stage(stage::InitializingTunnelInterface{});
  // Checked before the narrowing casts here and in `loop_context`, which is called later and
  // relies on this: 70000 would otherwise become 4464.
  if (!std::in_range<std::uint16_t>(asked_.mtu))
    co_return std::unexpected(VaylStartupError::io(error::IoKind::invalid_input, "set mtu"));
  connection_config::TunInterfaceConfig interface{config_.interface.v4, config_.interface.v6,
                                                  std::uint16_t(asked_.mtu)};
  if (asked_.dns_split) interface.dns_servers = asked_.dns_split->ips();
  PreparedTunnel tunnel = CO_TRY(config_.platform->configure_tun(interface));

  config_.status.advance_stage(stage::ConfiguringInitialFirewall{});
  std::vector own_addresses{interface.v4, interface.v6};
  if (const auto& connector = config_.connector)
    std::ranges::copy(connector->additional_interface_ips, std::back_inserter(own_addresses));
  FirewallTransactionBuilder rules;
  tunnel_data_plane::allow_dns_resolvers(rules, config_, asked_.dns_split);
  rules.allow_interface(tunnel.interface_name, own_addresses);
  split_firewall_operation(asked_.routing, std::move(plan)).apply_to(rules);
  auto allowed =
      co_await reached->window.settle(transport_of(reached->connection->dialer()), rules);
  if (!allowed) co_return std::unexpected(tunnel_data_plane::firewall_failure(allowed.error()));

  CO_TRY(tunnel.start());
  co_return tunnel;
}

tunnel_loop::TunnelLoopContext SessionRun::loop_context(const ip::SocketAddress& peer) const {
  const auto& configured = *config_.settings;
  return {.check_addrs = config_.fixed_ips.anycast_includes,
          .doh_resolvers = settings::doh_resolvers(configured).ips,
          .edge_peer_addr = peer,
          .local_ipv6 = config_.interface.v6,
          .local_ipv4 = config_.interface.v4,
          .mtu = std::uint16_t(asked_.mtu),
          .skip_martian_check = config_.connector.has_value(),
          .enable_doh_mss_clamp = configured.enable_doh_mss_clamp,
          .drop_multicast = configured.multicast == settings::MulticastSetting::Drop};
}

// The spawner is bound by value, so the check does not depend on this object; the addresses are
// left as an argument for the caller.
tunnel_loop::InsideTunnelCheckConfig SessionRun::check_config() const {
  return {.check = std::bind_front(check_inside_tunnel, session_.daemon),
          .connection_changed = connection_changed_};
}

}  // namespace

Task<> run_session(Session session) {
  // The object lives in this coroutine's frame, so it outlasts the tasks awaited in `run` and goes
  // when the coroutine ends or is dropped.
  SessionRun run(std::move(session));
  co_await run.run();
}

}  // namespace daemon_tunnel
