/*
 * Translates the requests made of one lifecycle into work on the engine's thread and into changes
 * of its network settings. Starting hands the device to a run, and later commands reach that run
 * through the channel it publishes while its packet loop is active. An atomic flag settles whether
 * a run exists, which also decides how the release is reported. Settings changes never touch the
 * run: they are staged, then committed or discarded, under a mutex of their own.
 */
#include "vayl_packet_tunnel/tunnel.h"

#include "events/log.h"
#include "tunnel_loop/commander.h"
#include "vayl_packet_tunnel/process.h"

namespace vayl_packet_tunnel {

using namespace packet_tunnel_types;
namespace message = tunnel_loop::message;

namespace {

// The channel comes back empty if the run's sender vanished without sending, and that is passed on
// as Unconfirmed.
async::Task<> await_release(async::OneshotReceiver<DataPlaneRelease> release,
                            std::function<void(DataPlaneRelease)> completion) {
  completion((co_await release.receive()).value_or(DataPlaneRelease::Unconfirmed));
}

async::Task<> flush(tunnel_loop::ConnectionCommander loop, std::function<void(bool)> completion) {
  completion((co_await loop.flush_connection_log()).value_or(false));
}

}  // namespace

// `current_` reads from `config_`, as the parameter has been moved from by then. It depends on
// `config_` being declared earlier in the class.
Tunnel::Tunnel(ParsedConfig config, std::shared_ptr<RunChannels> channels)
    : config_(std::make_shared<ParsedConfig>(std::move(config))),
      channels_(std::move(channels)),
      release_(async::oneshot<DataPlaneRelease>()),
      current_(config_->network_settings()) {}

// ---- The run ----

FfiResult Tunnel::start(platform::Descriptor device) {
  // Checked before the flag is set. Otherwise a failure here would leave the tunnel marked as
  // started, and report_release would wait for a run that does not exist.
  auto thread = engine_thread();
  if (!thread) return FfiResult::InternalError;
  // The exchange lets exactly one of several concurrent callers go on to move the release sender
  // out.
  if (started_.exchange(true)) return FfiResult::AlreadyRunning;
  RunInputs inputs{config_, channels_, cancel_, std::move(device), std::move(release_.sender)};
  thread->spawn("tunnel", drive_run(std::move(inputs))).detach();
  return FfiResult::Success;
}

void Tunnel::report_failure(PacketTunnelFailureReason reason) {
  channels_->callbacks.notify_state_change(Failed{reason});
}

// Callbacks in progress on other threads are waited for before the run is cancelled. A call from
// within a callback does not wait for itself.
void Tunnel::end() {
  channels_->callbacks.wait_for_deliveries();
  cancel_.cancel();
}

// Setting the flag also shuts out a later start, which then gets AlreadyRunning. If nothing was
// started, the completion runs at once on the caller's thread. Otherwise the engine thread is
// known to exist, because start got past its own check. The receiver is moved out, so this is for
// one call.
void Tunnel::report_release(std::function<void(DataPlaneRelease)> completion) {
  if (!started_.exchange(true)) return completion(DataPlaneRelease::Released);
  engine_thread()
      ->spawn("destroy", await_release(std::move(release_.receiver), std::move(completion)))
      .detach();
}

// ---- Requests of the packet loop ----

void Tunnel::flush_qlog(std::function<void(bool)> completion) {
  // No published channel means that no loop is running, and the completion gets false before this
  // returns.
  auto control = channels_->control();
  if (!control) return completion(false);
  tunnel_loop::ConnectionCommander loop(*std::move(control));
  engine_thread()->spawn("qlog flush", flush(std::move(loop), std::move(completion))).detach();
}

void Tunnel::set_qlog_enabled(bool enabled) {
  // The command needs a sender for its answer, but the receiver is discarded at once, so nobody
  // waits for it.
  auto unheard = async::oneshot<tunnel_protocol::ConnectionLogState>().sender;
  if (enabled) return tell_loop(message::EnableConnectionLog{std::move(unheard)}, "qlog toggle");
  tell_loop(message::DisableConnectionLog{std::move(unheard)}, "qlog toggle");
}

void Tunnel::set_stats_cadence(StatsCadence cadence) {
  constexpr auto what = "stats cadence change";
  auto unheard = async::oneshot<std::monostate>().sender;
  if (cadence == StatsCadence::Frequent)
    return tell_loop(message::EnableFrequentConnectionStats{std::move(unheard)}, what);
  tell_loop(message::DisableFrequentConnectionStats{std::move(unheard)}, what);
}

// Never blocks. With no loop running, the message is dropped silently; a full or closed queue is
// worth a warning.
void Tunnel::tell_loop(tunnel_loop::ConnectionMessage message, std::string_view what) {
  auto control = channels_->control();
  if (control && control->try_send(std::move(message)) != async::TrySend::sent)
    LOG_WARN("Could not deliver the {} to the tunnel loop", what);
}

// ---- Network settings ----

std::string Tunnel::network_settings() const {
  std::lock_guard lock(settings_mutex_);
  return record::to_json(current_);
}

std::expected<std::string, FfiResult> Tunnel::begin_update(const ParsedConfig& update) {
  // Compared without the lock, as it reads the starting config and not the settings the mutex
  // guards. It comes first, so a changed connection is refused as ConfigError even while an update
  // is staged.
  if (!config_->has_same_connection(update)) {
    LOG_WARN("Rejecting a settings update that changes the connection config");
    return std::unexpected(FfiResult::ConfigError);
  }
  std::lock_guard lock(settings_mutex_);
  if (staged_) {
    LOG_WARN("Rejecting a settings update while one awaits its OS apply result");
    return std::unexpected(FfiResult::UpdateAlreadyStaged);
  }
  staged_ = update.network_settings();
  // Returns the staged settings for the caller to apply, while network_settings() still gives the
  // old ones.
  return record::to_json(*staged_);
}

FfiResult Tunnel::commit_update() {
  std::lock_guard lock(settings_mutex_);
  if (!staged_) {
    LOG_WARN("Asked to commit a settings update that was never staged");
    return FfiResult::NoStagedUpdate;
  }
  // Empties the staging slot in the same step, so a second commit finds nothing and a new update
  // can begin.
  current_ = *std::exchange(staged_, std::nullopt);
  return FfiResult::Success;
}

FfiResult Tunnel::discard_update() {
  std::lock_guard lock(settings_mutex_);
  if (!staged_) {
    LOG_WARN("Asked to discard a settings update that was never staged");
    return FfiResult::NoStagedUpdate;
  }
  LOG_INFO("Discarded the staged network settings update").with("staged", *staged_);
  staged_.reset();
  return FfiResult::Success;
}

}  // namespace vayl_packet_tunnel
