/*
 * Serves one connect cycle at a time from a loop that waits for commands, extension events,
 * answers and deadlines together. A cycle begins with on_begin_connect_cycle, which has the app
 * start the VPN; on_start_tunnel adds the start that is offered to the extension until that
 * reports a state other than Connecting. Commands and events of another cycle are refused or
 * dropped. Hangs and failures are noted in Surroundings, which outlives the actor, so that a later
 * cycle can stop the extension first or fail at once. Waits for teardown and request answers run
 * in tasks of their own.
 */
#include "actor_network_extension/network_extension_actor.h"

#include "bus/send.h"
#include "events/log.h"
#include "vayl_stats/messages.h"

namespace actor_network_extension {

namespace {

using namespace std::chrono_literals;
using namespace extension_commands;
using async::Task;
namespace wire = extension_channel;
namespace provider = packet_tunnel_types;
using vayl_stats::VaylStats;

constexpr auto stop_wait = 7s;
constexpr auto request_wait = 32s;

// Runs detached and may outlive the actor, so it shares ownership of the flag instead of reaching
// it through the actor.
Task<> forward_teardown(Task<ProviderTeardown> teardown,
                        std::shared_ptr<std::atomic<bool>> extension_hangs,
                        async::OneshotSender<ProviderTeardown> reply) {
  // An extension that is known to hang is sent the stop all the same, but not waited for.
  auto answer = co_await async::timeout(*extension_hangs ? 0s : stop_wait, std::move(teardown));
  // A late answer marks the extension as hanging, which makes the next cycle stop it through the
  // app first. An answer in time doesn't clear the mark; on_begin_connect_cycle does.
  if (!answer) *extension_hangs = true;
  reply.send(answer ? *answer : std::unexpected(UnconfirmedTeardown::TimedOut));
}

// `pending` is empty for a request that was not sent.
Task<NetworkExtensionRequestResult> result_of(std::optional<PendingReply> pending,
                                              wire::Verdict verdict) {
  using enum NetworkExtensionRequestResult;
  if (!pending) co_return Unanswered;
  auto reply = co_await async::timeout(request_wait, pending->receive());
  // Three cases end as Unanswered: the time ran out, the reply came back empty, or it doesn't
  // decode as the expected verdict. Failed is kept for an extension that answered no.
  if (auto done = reply && *reply ? wire::decode_verdict(verdict, **reply) : std::nullopt)
    co_return *done ? Succeeded : Failed;
  LOG_WARN("Packet tunnel request went unanswered");
  co_return Unanswered;
}

// Returns the share that was lost since the statistics before. HTTP/3 counts its losses from the
// beginning of the connection, which may be days ago.
float recent_loss(const VaylStats& now, const VaylStats& before) {
  if (now.protocol != vayl_stats::TunnelConnectionProtocol::Http3) return now.estimated_loss;
  auto traffic = [](const VaylStats& stats) {
    return static_cast<double>(stats.bytes_sent + stats.bytes_received);
  };
  auto lost = [&](const VaylStats& stats) {
    // A negative estimate stands for no figure, and counts as no loss here.
    return std::max(0.0, stats.estimated_loss * traffic(stats));
  };
  // Suppose 1000 bytes at a loss of 0.10 before and 1500 at 0.08 now: 100 and 120 bytes were lost,
  // so the recent share is 20 / 500 = 0.04, not 0.08.
  const double since = traffic(now) - traffic(before);
  if (since < 0) return now.estimated_loss;  // of another connection
  // Without new traffic there is nothing to divide by. The estimate may also fall so far that the
  // lost bytes shrink: 1000 at 0.10, then 1100 at 0.05, gives 55 - 100, which is raised to 0.
  return since == 0 ? 0 : static_cast<float>(std::max(0.0, lost(now) - lost(before)) / since);
}

// The monitor expects the losses of HTTP/3 from the protocol's own statistics, which stay in the
// extension. So these statistics name no protocol.
vayl_stats::NetworkMonitorCommand measured(const VaylStats& now, const VaylStats& before) {
  vayl_stats::TunnelConnectionStats stats;
  // A negative figure leaves its field unset, so that the monitor doesn't take it for a
  // measurement.
  if (now.estimated_loss >= 0) stats.estimated_loss = recent_loss(now, before);
  if (now.estimated_latency_ms >= 0) stats.estimated_latency_ms = now.estimated_latency_ms;
  return {stats};
}

}  // namespace

NetworkExtensionActor::NetworkExtensionActor(std::shared_ptr<Surroundings> surroundings)
    : Actor(bus::ActorName::NetworkExtension),
      surroundings_(std::move(surroundings)),
      transport_(surroundings_->open_channel),
      retirement_(surroundings_->lifecycle, surroundings_->record) {
  inbox.handle(this, &NetworkExtensionActor::on_begin_connect_cycle);
  inbox.handle(this, &NetworkExtensionActor::on_start_tunnel);
  inbox.handle(this, &NetworkExtensionActor::on_stop_tunnel);
  inbox.handle(this, &NetworkExtensionActor::on_set_cadence);
  inbox.handle(this, &NetworkExtensionActor::on_set_qlog);
  inbox.handle(this, &NetworkExtensionActor::on_retire);
  inbox.handle([this](AwaitPacketTunnelRetirement command) {
    retirement_.add_waiter(std::move(command.completion));
  });
  inbox.handle([this](UpdateNetworkExtensionSettings asked,
                      bus::Reply<UpdateNetworkExtensionSettings> reply) {
    // handle_request sends before it returns, so the request goes out in the order of the
    // commands. Only the wait for the answer is deferred, and the loop goes on.
    std::move(reply).defer(
        handle_request(asked.cycle, wire::UpdateNetworkSettings{std::move(asked.registration)},
                       wire::Verdict::applied));
  });
  inbox.handle([this](FlushNetworkExtensionQlog asked,
                      bus::Reply<FlushNetworkExtensionQlog> reply) {
    std::move(reply).defer(handle_request(asked.cycle, wire::FlushQlog{}, wire::Verdict::flushed));
  });
}

// After a stop there is no active cycle and nothing to tell. Otherwise the cycle would go on
// waiting for a provider that no one steers any more.
NetworkExtensionActor::~NetworkExtensionActor() {
  if (!active_) return;
  LOG_WARN("Failing the connect cycle its run loop was serving")
      .with("connect_cycle_id", active_id());
  active_->report_state(active_id(), provider::Disconnected{});
}

Task<> NetworkExtensionActor::run() {
  // False only for the first actor with these Surroundings. A later one lets the retirement resume
  // before it takes any command.
  if (std::exchange(surroundings_->has_run, true)) co_await retirement_.resume();
  while (inbox.is_open()) {
    // Looked up anew in each round, because a handler may have reset or replaced the start.
    // Without a start or a heartbeat, their branches get nullopt or async::never and so have
    // nothing to wake for.
    PendingStart* start = pending_start_ ? &*pending_start_ : nullptr;
    co_await async::select(
        inbox.next(),
        on(transport_.next_event(),
           [this](auto event) { handle_provider_event(std::move(event)); }),
        on(start ? start->next_answer() : std::nullopt,
           [this](auto reply) { handle_answer(std::move(reply)); }),
        on(async::sleep_until(start ? start->next_attempt() : async::never),
           [start] { start->probe_provider(); }),
        on(async::sleep_until(start ? start->ready_deadline() : async::never),
           [this] { handle_provider_ready_overdue(); }),
        on(heartbeat_ ? heartbeat_->next_answer() : std::nullopt,
           [this](auto) { heartbeat_->handle_answer(); }),
        on(async::sleep_until(heartbeat_ ? heartbeat_->due() : async::never),
           [this] { handle_heartbeat_due(); }),
        on(retirement_.next_sweep_end(),
           [this](auto end) { return retirement_.finish_sweep(std::move(end)); }),
        on(async::sleep_until(retirement_.retry_at()), [this] { retirement_.start(); }),
        on(timeouts_.changed(), [this](bool) { send_dynamic_timeouts(); }));
  }
}

// ---- Commands and requests ----

bool NetworkExtensionActor::is_active(const ConnectCycleId& cycle) const {
  return active_ && active_id() == cycle;
}

// The retirement is superseded before anything is started, so that it can't take down the new
// cycle's tunnel. Then what belonged to the former cycle is dropped.
Task<> NetworkExtensionActor::on_begin_connect_cycle(BeginConnectCycle command) {
  co_await retirement_.supersede();
  pending_start_.reset();
  heartbeat_.reset();
  // Otherwise the first statistics of this cycle would be measured against those of the former
  // connection.
  last_stats_ = {};
  active_ = command.senders;
  // Must follow the assignment of active_, through which give_up_start reports. A third failure
  // within two minutes of the second leads here; the count is then forgotten, so the cycle after
  // this one gets a real start.
  if (surroundings_->failures.are_too_many()) co_return give_up_start();
  // The exchange reads and clears the mark in one step, as a detached teardown may set it
  // meanwhile. One hang thus causes one stop.
  headless_start_.emplace(
      surroundings_->lifecycle, command.configuration, command.senders,
      surroundings_->extension_hangs->exchange(false) ? StopFirst::yes : StopFirst::no);
}

void NetworkExtensionActor::on_start_tunnel(StartTunnel command) {
  if (is_active(command.cycle)) {
    pending_start_.emplace(transport_, command.cycle, std::move(command.payload));
  } else {
    LOG_DEBUG("Ignoring packet tunnel start for a superseded connect cycle")
        .with("connect_cycle_id", command.cycle);
  }
}

void NetworkExtensionActor::on_stop_tunnel(StopTunnel command) {
  if (!is_active(command.cycle)) {
    LOG_DEBUG("Ignoring packet tunnel stop for a superseded connect cycle")
        .with("connect_cycle_id", command.cycle);
    // A superseded stop is answered too, so that its sender doesn't wait in vain.
    command.reply.send(std::unexpected(UnconfirmedTeardown::Superseded));
    return;
  }
  // Cleared before the stop is sent: whatever the extension still reports while it ends finds no
  // active cycle and is dropped.
  pending_start_.reset();
  headless_start_.reset();
  heartbeat_.reset();
  active_.reset();
  stop_provider(std::move(command.reply));
}

void NetworkExtensionActor::stop_provider(async::OneshotSender<ProviderTeardown> reply) {
  if (auto sent = transport_.stop_packet_tunnel()) {
    async::spawn(
        "packet tunnel stop",
        forward_teardown(*std::move(sent), surroundings_->extension_hangs, std::move(reply)))
        .detach();
  } else {
    reply.send(std::unexpected(UnconfirmedTeardown::NoProvider));
  }
}

void NetworkExtensionActor::on_set_cadence(SetCadence command) {
  if (is_active(command.cycle)) return transport_.set_stats_cadence(command.cadence);
  LOG_DEBUG("Ignoring stats cadence change for a superseded connect cycle")
      .with("connect_cycle_id", command.cycle);
}

void NetworkExtensionActor::on_set_qlog(SetQlog command) {
  if (is_active(command.cycle)) return transport_.set_qlog_enabled(command.enabled);
  LOG_DEBUG("Ignoring qlog toggle for a superseded connect cycle")
      .with("connect_cycle_id", command.cycle);
}

Task<> NetworkExtensionActor::on_retire(RetirePacketTunnel) {
  // Dropping the start ends an app run in progress, which could otherwise bring the tunnel up
  // again behind the retirement.
  headless_start_.reset();
  co_await retirement_.retire();
}

// Not a coroutine itself, so the send happens during the call. The returned task gets only the
// pending reply and the verdict, and the references needn't outlive the call.
Task<NetworkExtensionRequestResult> NetworkExtensionActor::handle_request(
    const ConnectCycleId& cycle, const wire::Request& request, wire::Verdict verdict) {
  if (!is_active(cycle)) return result_of(std::nullopt, verdict);
  auto sent = transport_.send_request(request);
  if (sent) return result_of(*std::move(sent), verdict);
  LOG_WARN("Failed to send packet tunnel request").with("err", sent.error());
  return result_of(std::nullopt, verdict);
}

// ---- The start ----

void NetworkExtensionActor::handle_answer(std::optional<xpc::Dictionary> reply) {
  PendingStart::Verdict verdict = pending_start_->handle_answer(std::move(reply));
  // Nobody waits for this teardown, as the receiver is discarded at once. The stop is sent all the
  // same, and a missing answer still marks the extension as hanging.
  if (verdict == PendingStart::Verdict::session_taken)
    stop_provider(async::oneshot<ProviderTeardown>().sender);
  if (verdict != PendingStart::Verdict::nothing) restart_headless_start();
}

void NetworkExtensionActor::handle_provider_ready_overdue() {
  bool seems_to_hang = pending_start_->handle_provider_ready_overdue();
  restart_headless_start(seems_to_hang ? StopFirst::yes : StopFirst::no);
}

void NetworkExtensionActor::restart_headless_start(StopFirst stop) {
  // May be empty while a start is still pending, since on_retire drops only the headless start.
  if (headless_start_) headless_start_->restart(stop);
}

void NetworkExtensionActor::give_up_start() {
  LOG_WARN("The packet tunnel extension fails again and again")
      .with("connect_cycle_id", active_id());
  // Refuses just this one cycle. If the count stayed, cycles begun soon after would be refused
  // without a try.
  surroundings_->failures.forget();
  pending_start_.reset();
  headless_start_.reset();
  active_->report_start_status({PacketTunnelStartStatus::Failed, {}});
}

// The connection then begins another cycle, for which the extension is stopped first.
void NetworkExtensionActor::handle_heartbeat_due() {
  if (heartbeat_->beat()) return;
  LOG_WARN("The packet tunnel extension does not answer any more")
      .with("connect_cycle_id", active_id());
  // A silent heartbeat stays due, so keeping it would wake the loop again at once and count the
  // same hang repeatedly.
  heartbeat_.reset();
  *surroundings_->extension_hangs = true;
  surroundings_->failures.add();
  active_->report_state(active_id(), provider::Disconnected{});
}

// ---- What the extension reports ----

void NetworkExtensionActor::handle_provider_event(std::optional<ProviderEvent> event) {
  if (!event) return;
  // The report overloads dereference active_ without a check and rely on this filter.
  if (!active_) {
    LOG_DEBUG("Dropping provider event: no active connect cycle")
        .with("connect_cycle_id", event->connect_cycle_id)
        .with("kind", event->name());
  } else if (!is_active(event->connect_cycle_id)) {
    LOG_DEBUG("Dropping provider event for a superseded connect cycle")
        .with("connect_cycle_id", event->connect_cycle_id)
        .with("active_connect_cycle_id", active_id())
        .with("kind", event->name());
  } else {
    std::visit([this](auto& kind) { report(std::move(kind)); }, event->kind);
  }
}

void NetworkExtensionActor::report(wire::StateChanged event) {
  const auto* failed = std::get_if<provider::Failed>(&event.state);
  // The early return leaves the start pending and hides the failure from the cycle. Without a
  // pending start there is nothing to retry, and the failure is passed on like any other.
  if (pending_start_ && failed &&
      failed->reason == provider::PacketTunnelFailureReason::TunnelInterfaceMissing) {
    LOG_INFO("Packet tunnel start outran the tunnel interface; will retry")
        .with("connect_cycle_id", active_id());
    return pending_start_->retry_later();
  }
  if (failed && failed->reason == provider::PacketTunnelFailureReason::SetupFailed)
    surroundings_->failures.add();
  const bool serves = std::holds_alternative<provider::Connected>(event.state) ||
                      std::holds_alternative<provider::PublishingDns>(event.state);
  // A running heartbeat is kept when PublishingDns turns into Connected; a new one would put off
  // the next question.
  if (!serves) {
    heartbeat_.reset();
  } else if (!heartbeat_) {
    heartbeat_.emplace(transport_, active_id());
  }
  // Connecting means that the extension has accepted the start, so it stays pending but marked as
  // taken: if the connection breaks now, that counts as a failure. Any other state settles the
  // start.
  if (!std::holds_alternative<provider::Connecting>(event.state)) {
    pending_start_.reset();
  } else if (pending_start_) {
    pending_start_->taken();
  }
  // The dynamic timeouts may have changed since the start document was written.
  if (std::holds_alternative<provider::Connected>(event.state)) send_dynamic_timeouts();
  // Comes last, because it moves the state that the checks above still read.
  active_->report_state(active_id(), std::move(event.state));
}

void NetworkExtensionActor::report(StatsReported event) {
  // measured needs the former statistics, so it's evaluated before they are replaced. The send is
  // detached to keep the loop from waiting for the bus.
  async::spawn("tunnel report", bus::send(measured(event.stats, last_stats_))).detach();
  last_stats_ = event.stats;
  active_->report_telemetry(active_id(), std::move(event.stats));
}

void NetworkExtensionActor::report(wire::SourceAddressChanged event) {
  active_->report_source_address(active_id(), event.source_ip);
}

void NetworkExtensionActor::report(wire::ConnectionIdChanged event) {
  active_->report_connection_id(active_id(), std::move(event.connection_id));
}

void NetworkExtensionActor::report(wire::ConnectionStatusChanged event) {
  active_->report_connection_status(active_id(), std::move(event.connection_status));
}

void NetworkExtensionActor::report(ConnectionInterrupted) {
  // Read before the reset, which would erase whether the extension had served.
  const bool has_served = heartbeat_.has_value();
  heartbeat_.reset();
  // An extension that was only looked for is not there yet, or belongs to an earlier cycle and
  // ends. One that has reported its failure may end as well, which is no second failure.
  if (pending_start_ ? pending_start_->is_taken() : has_served) surroundings_->failures.add();
  // With no start pending, the cycle learns that its provider is gone. With one, the cycle hears
  // nothing and the start is tried again, unless this was the third failure in quick succession.
  if (!pending_start_) {
    active_->report_state(active_id(), provider::Disconnected{});
  } else if (surroundings_->failures.are_too_many()) {
    give_up_start();
  } else {
    pending_start_->retry_later();
  }
}

}  // namespace actor_network_extension
