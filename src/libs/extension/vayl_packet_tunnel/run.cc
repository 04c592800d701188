/*
 * Carries one run from the first connection attempt to the final state report. The entry point
 * races the run against cancellation. The run connects to the edge, wraps the device, publishes a
 * command channel and then stays in the packet loop until that ends. Helper tasks forward
 * connection stages and statistics to the callbacks, and each finishes when the sender of its
 * channel is gone. However the run ends, its resources are closed first, then the release is
 * announced, and the last state is reported after that.
 */
#include "vayl_packet_tunnel/run.h"

#include "async/select.h"
#include "connectivity_check/trace.h"
#include "events/log.h"
#include "tunnel_loop/tunnel_loop.h"
#include "vayl_edge/protocols.h"
#include "vayl_packet_tunnel/tunnel_error.h"
#include "vayl_packet_tunnel/uplink.h"

namespace vayl_packet_tunnel {

namespace {

using async::Task;
using Channels = std::shared_ptr<RunChannels>;
using Connection = std::unique_ptr<vayl_edge::TunnelConnection>;
namespace wire = packet_tunnel_types;

// Senders do not wait for room: a command that finds the queue full is dropped with a warning by
// Tunnel::tell_loop.
constexpr std::size_t control_capacity = 8;

void report_status(RunChannels& channels, start_document::PacketTunnelConnectionStatus status) {
  channels.callbacks.notify(&PacketTunnelCallbacks::on_connection_status, record::to_json(status));
}

// Passes on just the connecting stages and drops other statuses, as the run reports its own end.
// Holding the channels by shared pointer lets this task outlive the run.
Task<> forward_stages(Channels channels,
                      async::Receiver<daemon_status::ConnectionStatus> statuses) {
  while (auto status = co_await statuses.receive()) {
    if (const auto* connecting = std::get_if<daemon_status::Connecting>(&*status))
      report_status(*channels, start_document::Connecting{connecting->stage});
  }
}

// A snapshot that cannot be serialised is logged and skipped, so one bad snapshot does not stop
// the later ones.
Task<> report_stats(Channels channels, async::Receiver<vayl_stats::VaylStats> snapshots) {
  while (auto snapshot = co_await snapshots.receive()) {
    if (auto document = record::try_to_json(*snapshot)) {
      channels->callbacks.notify(&PacketTunnelCallbacks::on_stats, *document);
    } else {
      LOG_WARN("Failed to serialize a stats snapshot").with("err", document.error());
    }
  }
}

// Turns the check's error into the loop's own failure type. The flag is true when the failure
// carries no HTTP error.
Task<tunnel_loop::TraceOutcome> check_inside_tunnel(std::vector<ip::Address> addresses) {
  auto traced = co_await connectivity_check::inside_tunnel_connectivity(std::move(addresses));
  if (traced) co_return *std::move(traced);
  co_return std::unexpected(
      tunnel_loop::TraceFailure{!traced.error().http_error(), traced.error().to_debug()});
}

// Owns the device, the connection and the loop, which are closed when its task ends or is dropped.
class Run {
 public:
  // The shared pointer to the config must stay a parameter of this coroutine: Run holds a plain
  // reference to it, and parameters are destroyed after the local `run`.
  static Task<TunnelError> until_it_ends(std::shared_ptr<const ParsedConfig> config,
                                         Channels channels, platform::Descriptor device) {
    Run run(*config, std::move(channels), std::move(device));
    auto connection = co_await run.connect();
    if (!connection) co_return TunnelError{TunnelError::ConnectFailed, connection.error()};
    co_return co_await run.carry_packets(*std::move(connection));
  }

  // Withdraws the command channel on every way out, including when the task is dropped by
  // cancellation. From then on, commands find no loop: a log flush, for example, answers false at
  // once.
  ~Run() { channels_->publish(std::nullopt); }

 private:
  Run(const ParsedConfig& config, Channels channels, platform::Descriptor device)
      : config_(config), channels_(std::move(channels)), device_(std::move(device)) {}

  Task<vayl_edge::TunnelConnection::Made> connect();
  void log_attempt(vayl_edge::Protocols protocols) const;
  vayl_edge::ConnectionParameters connection_parameters() const;
  edge_dialer::ConnectionIdCache reporting_cache() const;

  Task<TunnelError> carry_packets(Connection connection);
  tunnel_loop::TunnelLoopContext loop_context(const ip::SocketAddress& peer) const;

  // Kept alive by the coroutine that creates this object.
  const ParsedConfig& config_;
  Channels channels_;
  platform::Descriptor device_;  // until the loop has it
  // Shared by the connection's parameters and the loop's connectivity check, so both must be given
  // this same object.
  std::shared_ptr<async::Notify> connection_changed_ = std::make_shared<async::Notify>();
  async::TaskHandle<> stage_forwarder_;
};

// ---- Reaching the edge ----

Task<vayl_edge::TunnelConnection::Made> Run::connect() {
  note_uplink(config_.endpoints);
  // Unbounded, so reporting a stage never makes the connector wait for the callbacks. The sender
  // moves into the connector's inputs below, and the forwarder ends once it is gone.
  auto statuses = async::unbounded_channel<daemon_status::ConnectionStatus>();
  stage_forwarder_ =
      async::spawn("connection stages", forward_stages(channels_, std::move(statuses.receiver)));
  vayl_edge::ConnectorInputs inputs{
      .endpoints = config_.endpoints,
      .parameters = connection_parameters(),
      .status = daemon_status::ConnectingStatusUpdater(std::move(statuses.sender))};
  inputs.context.set(&connect_attempt::AttemptFacts::address_family_preference,
                     config_.address_family_preference);

  // Yields one protocol, or two to be raced. The presence of `secondary` is what tells the cases
  // apart from here on.
  auto protocols = vayl_edge::protocols_for(config_.protocol, config_.protocol_race_preference);
  log_attempt(protocols);
  vayl_edge::EdgeConnector connector(protocols, std::move(inputs));
  std::ignore = co_await connector.run({});  // the outcome has the whole error
  auto outcome = connector.take_outcome();
  // The error is logged here with its details and also returned, where it becomes a ConnectFailed
  // end.
  if (!outcome) {
    LOG_ERROR("{} failed", protocols.secondary ? "Protocol race" : "Edge connection")
        .with("error", outcome.error());
  }
  co_return outcome;
}

void Run::log_attempt(vayl_edge::Protocols protocols) const {
  if (protocols.secondary) {
    LOG_INFO("Racing protocols to establish edge connection")
        .with("primary", protocols.primary->name())
        .with("secondary", protocols.secondary->name());
    return;
  }
  // Null means that the variant holds the include list, which the std::get below depends on.
  const auto* excluded = std::get_if<wire::ExcludeRoutes>(&config_.split_routes);
  LOG_INFO("Establishing edge connection")
      .with("protocol", protocols.primary->name())
      .with("endpoints", config_.endpoints)
      .with("split_mode", excluded ? "exclude" : "include")
      .with("split_routes", excluded
                                ? excluded->networks
                                : std::get<wire::IncludeRoutes>(config_.split_routes).networks);
  LOG_DEBUG("Split routes").with("split_routes", to_debug(config_.split_routes));
}

vayl_edge::ConnectionParameters Run::connection_parameters() const {
  using tunnel_protocol::ConnectionLogState;
  edge_dialer::TunnelConnectionSettings settings{
      .qlog = config_.qlog_log_until.enabled() ? ConnectionLogState::Enabled
                                               : ConnectionLogState::Disabled,
      .always_on_qlog_max_bytes = edge_dialer::always_on_qlog_bytes(config_.always_on_qlog_max_mb),
      .post_quantum = edge_dialer::TunnelPostQuantumSettings::of(config_.post_quantum),
      .virtual_network = config_.virtual_network,
      .connection_id_cache = reporting_cache()};
  // The two are alternatives: with path MTU discovery on, the search interval is set and the
  // configured MTU is not imposed on the connection.
  if (config_.pmtud.enable_pmtud) {
    settings.pmtud = edge_dialer::PmtudConfig{config_.pmtud.pmtud_search_interval_secs.count()};
  } else {
    settings.fixed_mtu = config_.mtu;
  }

  auto report_source = [channels = channels_, last = std::optional<ip::Address>()](
                           const ip::SocketAddress& local) mutable {
    if (std::exchange(last, local.address) != local.address)
      channels->callbacks.notify_source_address(local.address);
    return error::IoResult<>();
  };
  return {
      .registration = std::make_shared<edge_dialer::EdgeTunnelRegistration>(config_.registration),
      .settings = std::move(settings),
      .connection_changed = connection_changed_,
      .update_source_address = report_source};
}

// The id that came with the document is no news to the daemon.
edge_dialer::ConnectionIdCache Run::reporting_cache() const {
  edge_dialer::ConnectionIdCache cache;
  if (config_.connection_id)
    cache.record(config_.registration.client_public_key, *config_.connection_id);
  // Must come after the record() above, or the observer would report the id that is already known.
  // The lambda owns a share of the channels, so it stays valid if the cache outlives the run.
  cache.observe([channels = channels_](const edge_dialer::CachedConnectionId& id) {
    channels->callbacks.notify(&PacketTunnelCallbacks::on_connection_id, record::to_json(id));
  });
  return cache;
}

// ---- Carrying packets ----

std::expected<wire::PacketTunnelInterface, std::string> interface_of(
    const vayl_tun::PacketIo& device) {
  // Both failures are logged here, and the returned text goes into the ConfigError that ends the
  // run.
  auto name = device.name();
  if (!name) {
    error::IoError error = name.error();
    LOG_ERROR("Failed to read tunnel interface name").with("error", error);
    return std::unexpected("failed to read tun name: " + error.to_text());
  }
  if (auto interface = wire::PacketTunnelInterface::from_text(*name)) return interface;
  LOG_ERROR("Tunnel interface name does not fit the wire contract").with("tun_name", *name);
  return std::unexpected("tun name does not fit the wire contract: " + *name);
}

// Everything still needed from the connection (peer, local address, socket type) is read before it
// moves into the loop. From the line that wraps `device_`, that member is empty and the device
// belongs to the local object, then to the loop.
Task<TunnelError> Run::carry_packets(Connection connection) {
  ip::SocketAddress peer = connection->peer_address();
  auto local = connection->protocol().local_address();
  if (!local) co_return TunnelError{TunnelError::SessionEnded, local.error()};
  LOG_INFO("Connected to edge").with("peer_addr", peer);

  auto device = vayl_tun::PacketIo::from_owned_fd(std::move(device_));
  auto interface = interface_of(device);
  if (!interface)
    co_return TunnelError{.kind = TunnelError::ConfigError, .text = interface.error()};
  // The system has set this MTU already. The device must know it too: a link never has less than
  // 1280, and below that we keep the packets small ourselves.
  std::ignore = device.set_mtu(config_.mtu);

  auto control = async::channel<tunnel_loop::ConnectionMessage>(control_capacity);
  auto stats = async::channel<vayl_stats::VaylStats>(tunnel_loop::stats_sink_capacity);
  bool is_udp = connection->dialer().socket_type() == edge_dialer::SocketType::Udp;
  // First, as the daemon answers the next report with requests.
  channels_->publish(std::move(control.sender));
  channels_->callbacks.notify_state_change(
      wire::Connected{is_udp ? wire::TunnelSocketProtocol::Udp : wire::TunnelSocketProtocol::Tcp,
                      local->address, peer, *interface});
  // Started before the loop, so that a reader is already draining the bounded channel when the
  // first snapshots arrive.
  auto reporter = async::spawn("statistics", report_stats(channels_, std::move(stats.receiver)));

  LOG_INFO("Starting tunnel loop");
  auto reason = co_await tunnel_loop::tunnel_loop(
      {.connection = std::move(connection),
       .context = loop_context(peer),
       .device = std::move(device),
       .messages = std::move(control.receiver),
       .check = {.check = check_inside_tunnel, .connection_changed = connection_changed_},
       .stats_sink = std::move(stats.sender)});
  LOG_INFO("Tunnel loop ended").with("reason", reason.to_debug());
  // The loop took the only stats sender with it, so the reporter drains what is left and finishes.
  // Waiting for it gets the last statistics delivered before the run reports its end.
  if (auto reported = co_await reporter.wait(); !reported)
    LOG_ERROR("Stats reporter task panicked").with("error", reported.error());
  co_return TunnelError{TunnelError::SessionEnded, reason};
}

tunnel_loop::TunnelLoopContext Run::loop_context(const ip::SocketAddress& peer) const {
  tunnel_loop::TunnelLoopContext context{
      .check_addrs = config_.always_included_ips,
      .edge_peer_addr = peer,
      .local_ipv6 = config_.local_ipv6,
      .local_ipv4 = config_.local_ipv4,
      .mtu = config_.mtu,
      .enable_doh_mss_clamp = config_.enable_doh_mss_clamp,
      .drop_multicast = config_.multicast == settings::MulticastSetting::Drop};
  // Without configured resolvers, the context keeps its default.
  if (config_.doh_resolvers) context.doh_resolvers = config_.doh_resolvers->ips;
  return context;
}

}  // namespace

Task<> drive_run(RunInputs inputs) {
  // The reference stays valid to the end because the channels are copied, not moved, into the run
  // below.
  CallbackState& callbacks = inputs.channels->callbacks;
  callbacks.notify_state_change(wire::Connecting{});
  LOG_INFO("Starting tunnel with protocol {} to {} endpoints", to_debug(inputs.config->protocol),
           inputs.config->endpoints.size());
  // Whichever finishes first decides the end, and the other task is dropped. Dropping or finishing
  // the run destroys its Run object, so the device and the connection are closed once this
  // returns.
  TunnelError end = co_await async::select(
      async::on(inputs.cancel.cancelled(), [] { return TunnelError{TunnelError::Stopped}; }),
      async::on(Run::until_it_ends(inputs.config, inputs.channels, std::move(inputs.device)),
                [](TunnelError error) { return error; }));

  auto reason = end.failure_reason();
  if (reason) {
    LOG_ERROR("Tunnel connection failed").with("error", end);
  } else {
    LOG_INFO("Tunnel ended").with("reason", end);
  }
  // Has to follow the select above, since it vouches for that closing.
  inputs.release.send(wire::DataPlaneRelease::Released);
  // A requested stop sends no Ended status. A session that times out does send one with its text,
  // and then reports Disconnected, as that end has no failure reason.
  if (end.kind != TunnelError::Stopped)
    report_status(*inputs.channels, start_document::Ended{end.to_text()});
  callbacks.notify_state_change(reason ? wire::ProviderState(wire::Failed{*reason})
                                       : wire::Disconnected{});
}

}  // namespace vayl_packet_tunnel
