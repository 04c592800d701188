/*
 * Runs one session of the extension from the system's start to its teardown. Requests of the
 * daemon arrive through the on_ methods, engine reports through the queue that run() empties, and
 * longer work goes on in tasks_. A start passes through begin_attempt(), a settings write and
 * finish_attempt(). Because a coroutine can resume after the session has moved on, each bring-up
 * or update compares its Attempt with active_ or updating_ before it goes on. begin_teardown()
 * clears those fields, which is how it calls off what is still suspended.
 */
#include "tunnel_provider/provider.h"

#include "async/notify.h"
#include "async/select.h"
#include "tunnel_provider/log.h"

namespace tunnel_provider {

namespace {

using namespace std::chrono_literals;
using namespace packet_tunnel_types;
using async::on;
using async::Task;
using extension_channel::StateChanged;

constexpr Log log{"Provider"};
constexpr auto registration_delay = 30s;

Task<> answer_with(Task<bool> result, std::function<void(bool)> answer) {
  answer(co_await std::move(result));
}

// A withdrawal that failed and one that was superseded both count as Rejected.
Task<NetworkSettingsRelease> settings_release(Task<WriteOutcome> withdrawal) {
  bool is_applied = (co_await std::move(withdrawal)).kind == WriteOutcome::applied;
  co_return is_applied ? NetworkSettingsRelease::Withdrawn : NetworkSettingsRelease::Rejected;
}

// Without a tunnel there is nothing to destroy, as in a DNS-only session, and the data plane
// counts as released. The tunnel is taken by value, so the handle lives in the coroutine after the
// provider has given it up.
Task<DataPlaneRelease> data_plane_release(std::optional<VaylPacketTunnel> tunnel) {
  if (!tunnel) co_return DataPlaneRelease::Released;
  co_return co_await tunnel->destroy();
}

}  // namespace

PacketTunnelProvider::PacketTunnelProvider(System& system)
    : system_(system), writer_(system), channel_(*this) {}

void PacketTunnelProvider::start_tunnel() {
  // Set before the first check, since complete_start() passes nothing on to the system while this
  // is false.
  owes_start_ = true;
  // A missing name becomes an empty one and fails in the same way as a malformed one. That path
  // returns before the channel, the deadline and run() are set up.
  auto interface = PacketTunnelInterface::from_text(system_.virtual_interface_name().value_or(""));
  if (!interface)
    return complete_start("Network Extension did not provide a valid packet tunnel interface");
  interface_ = *interface;
  log.notice("Packet tunnel starting; awaiting registration from daemon over XPC");
  channel_.start();
  registration_deadline_ = async::after(registration_delay);
  running_ = async::spawn_local("provider", run());
}

Task<> PacketTunnelProvider::run() {
  while (true) {
    // The deadline is read anew in each round. A round that is already waiting still holds the old
    // value, so fail_without_registration() looks at the field again before it acts.
    co_await async::select(
        on(reports_.receiver.receive(), [this](auto report) { on_report(*std::move(report)); }),
        on(async::sleep_until(registration_deadline_),
           [this] { return fail_without_registration(); }),
        on(tasks_.next(), [](auto) {}));
  }
}

void PacketTunnelProvider::on_report(EngineReport report) {
  if (const auto* change = std::get_if<StateChanged>(&report.kind)) {
    // Attempts differ by number as well as by cycle, so a late state of an earlier attempt in the
    // same cycle is dropped here. Reports of other kinds skip this check and are forwarded under
    // their own cycle.
    if (active_ != report.attempt) return;
    PacketTunnelState state = extension_channel::state_of(change->state);
    // The end of a run frees the provider for the next start and makes a pending update unwanted.
    // The tunnel itself is kept until a new one replaces it or a teardown takes it.
    if (state == PacketTunnelState::Failed || state == PacketTunnelState::Disconnected)
      active_ = updating_ = std::nullopt;
    log.notice("Packet tunnel state changed to {}", std::to_underlying(state));
  }
  channel_.send({report.attempt.cycle, std::move(report.kind)});
}

// ---- Starting ----

auto PacketTunnelProvider::begin_attempt(std::string_view request, ConnectCycleId cycle,
                                         const Answer<StartAttempt>& answer)
    -> std::optional<Attempt> {
  // The daemon has made contact, which is what the deadline waits for, so it is called off even if
  // the start is then refused.
  registration_deadline_ = async::never;
  if (teardown_) {
    log.notice("Ignoring {}; session stopped, awaiting relaunch", request);
    answer({StartAttemptOutcome::SessionStopped});
    return std::nullopt;
  }
  if (active_) {
    log.notice("Ignoring {}; a session is already up or coming up", request);
    answer({StartAttemptOutcome::AttemptActive, active_->cycle});
    return std::nullopt;
  }
  // The counter tells retries apart: two starts of one cycle get, say, numbers 1 and 2, and
  // reports tagged with 1 no longer match once 2 is active. Answering before any work is done lets
  // the daemon hear Started ahead of a failure.
  active_ = pending_ = Attempt{++attempts_, cycle};
  answer({StartAttemptOutcome::Started});
  return active_;
}

void PacketTunnelProvider::on_start(extension_channel::StartPacketTunnel start,
                                    Answer<StartAttempt> answer) {
  auto attempt = begin_attempt("StartPacketTunnel", start.cycle, answer);
  if (!attempt) return;
  // The reporter may run on the engine's thread, so it captures a sender and a copy of the attempt
  // and doesn't touch the provider. The tag lets on_report() judge later whether the report still
  // matters.
  auto tunnel = VaylPacketTunnel::initialize(
      start.registration.reveal(), [reports = reports_.sender, attempt = *attempt](auto kind) {
        reports.send({attempt, std::move(kind)});
      });
  if (!tunnel) {
    log.error("Engine packet tunnel init failed with result {}", tunnel.error());
    return finish_attempt(
        *attempt,
        fmt::format("Packet tunnel initialization failed with result {}", tunnel.error()));
  }
  tunnel_ = *tunnel;
  auto settings = tunnel_->network_settings();
  if (!settings) {
    log.error("Engine did not provide valid network settings: {}", settings.error());
    return abandon_tunnel(*attempt, "Packet tunnel registration from the daemon was not valid");
  }
  // write() is called here and not inside the task, so the write has its place in the order before
  // anything else can run.
  tasks_.spawn_local("start",
                     bring_up_tunnel(*attempt, writer_.write(to_system_settings(*settings))));
}

Task<> PacketTunnelProvider::bring_up_tunnel(Attempt attempt, Task<WriteOutcome> write) {
  WriteOutcome written = co_await std::move(write);
  // During the write a teardown may have cleared active_. A superseded write has been replaced by
  // a newer one, whose owner then decides what follows, so neither case reports anything.
  if (active_ != attempt || written.kind == WriteOutcome::superseded) co_return;
  if (written.kind == WriteOutcome::failed) {
    log.error("setTunnelNetworkSettings failed: {}", written.error);
    co_return abandon_tunnel(attempt, written.error);
  }
  int result = tunnel_->start(interface_);
  if (result == 0) co_return finish_attempt(attempt);
  log.error("Engine packet tunnel start failed with result {}", result);
  // The engine may have given a reason, which says more than that the setup has failed.
  while (auto report = reports_.receiver.try_receive()) on_report(*std::move(report));
  // If the drained reports included the engine's own failure, active_ is already empty and
  // finish_attempt() sends no SetupFailed after it. The system still gets this text, provided its
  // start is still owed.
  abandon_tunnel(attempt, fmt::format("Packet tunnel start failed with result {}", result));
}

void PacketTunnelProvider::on_dns_only_start(ConnectCycleId cycle, NetworkSettings settings,
                                             Answer<StartAttempt> answer) {
  if (auto attempt = begin_attempt("StartDnsOnlySession", cycle, answer))
    tasks_.spawn_local("start",
                       bring_up_dns(*attempt, writer_.write(to_system_settings(settings))));
}

Task<> PacketTunnelProvider::bring_up_dns(Attempt attempt, Task<WriteOutcome> write) {
  WriteOutcome written = co_await std::move(write);
  if (active_ != attempt || written.kind == WriteOutcome::superseded) co_return;
  if (written.kind == WriteOutcome::failed) {
    log.error("setTunnelNetworkSettings failed: {}", written.error);
    co_return finish_attempt(attempt, written.error);
  }
  // The success leaves active_ set, so the state below passes the check in on_report(). No engine
  // runs in this mode, so the provider reports the state itself.
  finish_attempt(attempt);
  on_report({attempt, StateChanged{PublishingDns{}}});
}

void PacketTunnelProvider::abandon_tunnel(Attempt attempt, std::string error) {
  // Needs a tunnel to be present. The task can be ignored because the request has reached the
  // engine by the time destroy() returns.
  std::ignore = std::exchange(tunnel_, std::nullopt)->destroy();
  finish_attempt(attempt, std::move(error));
}

void PacketTunnelProvider::finish_attempt(Attempt attempt, std::optional<std::string> error) {
  pending_.reset();
  // The daemon hears of the failure if this attempt is still active, so an attempt that already
  // ended isn't reported twice. The start of the system is settled either way.
  if (error && active_ == attempt) {
    active_.reset();
    channel_.send({attempt.cycle, StateChanged{Failed{PacketTunnelFailureReason::SetupFailed}}});
  }
  complete_start(std::move(error));
}

void PacketTunnelProvider::complete_start(std::optional<std::string> error) {
  // The exchange lets the first result through and swallows later ones, so callers needn't know
  // whether the start was already completed.
  if (std::exchange(owes_start_, false)) system_.complete_start(std::move(error));
}

// ---- While it runs ----

void PacketTunnelProvider::on_stats_cadence(StatsCadence cadence) {
  // With no tunnel, the engine's own code for that case stands in, and both cases share one error
  // path.
  if (int result =
          tunnel_ ? tunnel_->set_stats_cadence(cadence) : VaylPacketTunnel::not_initialized)
    log.error("Failed to set packet tunnel stats cadence: {}", result);
}

void PacketTunnelProvider::on_qlog_enabled(bool enabled) {
  if (int result = tunnel_ ? tunnel_->set_qlog_enabled(enabled) : VaylPacketTunnel::not_initialized)
    log.error("Failed to set packet tunnel qlog state: {}", result);
}

void PacketTunnelProvider::on_dynamic_timeouts(std::string_view timeouts) {
  if (int result = VaylPacketTunnel::set_dynamic_timeouts(timeouts))
    log.error("Failed to set dynamic timeouts: {}", result);
}

void PacketTunnelProvider::on_flush_qlog(Answer<bool> flushed) {
  if (!tunnel_) return flushed(false);
  tasks_.spawn_local("qlog flush", answer_with(tunnel_->flush_qlog(), std::move(flushed)));
}

void PacketTunnelProvider::on_update(std::string_view registration, Answer<bool> applied) {
  // A tunnel alone isn't enough, since it outlives its run; active_ tells whether a session is on.
  // An attempt still coming up or another update in progress also refuses, because a second write
  // would supersede theirs.
  if (!tunnel_ || !active_ || pending_ || updating_) {
    log.notice("Ignoring UpdateNetworkSettings; no live tunnel to reconfigure");
    return applied(false);
  }
  auto staged = tunnel_->stage_update(registration);
  if (!staged) {
    log.error("Engine rejected in-place network settings update: {}", staged.error());
    return applied(false);
  }
  updating_ = active_;
  tasks_.spawn_local("settings update",
                     finish_update(*active_, *tunnel_, writer_.write(to_system_settings(*staged)),
                                   std::move(applied)));
}

// The tunnel is passed by value so that commit or discard reaches the lifecycle on which the
// update was staged, even if tunnel_ has been cleared or replaced during the write.
Task<> PacketTunnelProvider::finish_update(Attempt attempt, VaylPacketTunnel tunnel,
                                           Task<WriteOutcome> write, Answer<bool> applied) {
  WriteOutcome written = co_await std::move(write);
  bool is_wanted = updating_ == attempt;
  if (is_wanted) updating_.reset();
  if (written.kind == WriteOutcome::failed)
    log.error("In-place setTunnelNetworkSettings failed: {}", written.error);

  // The engine commits only if the system took the settings and the attempt still wants them. A
  // commit that fails falls through to the false answer, like a discard.
  if (written.kind != WriteOutcome::applied || !is_wanted) {
    tunnel.discard_update();
  } else if (int result = tunnel.commit_update()) {
    log.error("Failed to finish in-place network settings update: {}", result);
  } else {
    log.notice("Applied in-place network settings update");
    co_return applied(true);
  }
  // Here the system has the new settings but the engine has not. They are put back before the
  // daemon is told false; after a failed or superseded write there is nothing to put back.
  if (written.kind == WriteOutcome::applied) co_await restore_network_settings();
  applied(false);
}

// Makes the system use the engine's settings again, after an update that only the system has taken.
Task<> PacketTunnelProvider::restore_network_settings() {
  if (!tunnel_ || pending_) co_return;  // those of a new attempt must not be superseded
  auto settings = tunnel_->network_settings();
  if (!settings)
    co_return log.error("Could not restore active network settings: {}", settings.error());
  WriteOutcome written = co_await writer_.write(to_system_settings(*settings));
  if (written.kind == WriteOutcome::failed)
    log.error("Restoring active network settings failed: {}", written.error);
}

// ---- Stopping ----

void PacketTunnelProvider::on_stop(Answer<TeardownReport> answer) {
  // The report goes to the daemon before the system is asked to cancel the tunnel, which can bring
  // on stop_tunnel().
  begin_teardown(Initiator::daemon, [this, answer = std::move(answer)](TeardownReport report) {
    answer(report);
    system_.cancel_tunnel();
  });
}

Task<> PacketTunnelProvider::stop_tunnel(int reason) {
  log.notice("Stopping packet tunnel with reason {}", reason);
  channel_.stop_listening();
  co_await tear_down_and_close();
}

Task<> PacketTunnelProvider::fail_without_registration() {
  if (registration_deadline_ == async::never) co_return;  // it was called off during the wait
  log.error(
      "No StartPacketTunnel or StartDnsOnlySession from the daemon within {} s; failing start",
      registration_delay.count());
  // Cleared so that the general message in begin_teardown() is swallowed. The specific one follows
  // below, once the teardown is done and the channel closed.
  owes_start_ = false;
  co_await tear_down_and_close();
  system_.complete_start("The daemon did not deliver a packet tunnel registration in time");
}

Task<> PacketTunnelProvider::tear_down_and_close() {
  // Shared with the completion, which therefore doesn't depend on this coroutine's frame.
  auto done = std::make_shared<async::Notify>();
  begin_teardown(Initiator::system, [done](TeardownReport) { done->notify_one(); });
  co_await done->notified();
  co_await channel_.invalidate();
}

void PacketTunnelProvider::begin_teardown(Initiator initiator,
                                          PacketTunnelTeardown::Completion completion) {
  // The first caller starts the teardown and later ones join it, so the settings are withdrawn and
  // the tunnel destroyed once. teardown_ is not reset, which is why later starts are answered with
  // SessionStopped.
  if (!teardown_) {
    registration_deadline_ = async::never;
    // Cleared before the withdrawal is written: a suspended start or update then finds no match
    // when it resumes, and doesn't start or commit anything.
    active_ = pending_ = updating_ = std::nullopt;
    channel_.forget_last_state();
    // The withdrawal goes through the same writer, so it follows a write in flight and replaces
    // one that waits. Exchanging tunnel_ leaves the provider without a tunnel for later requests.
    teardown_.emplace(settings_release(writer_.write(std::nullopt)),
                      data_plane_release(std::exchange(tunnel_, std::nullopt)));
    complete_start("Packet tunnel stopped before the daemon delivered a registration");
  }
  teardown_->join(initiator, std::move(completion));
}

}  // namespace tunnel_provider
