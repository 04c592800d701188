/*
 * Gathers what is known of the tunnel from several sources into one state, and probes repeatedly
 * whether traffic gets through. A change of tunnel, settings, network or daemon problem leads to
 * update(), which derives the connected flag first, as the interface addresses and the probe
 * target depend on it. Statistics are read separately, when a connected status arrives or the
 * problem changes while connected. The task handles are members, and replacing one ends the task
 * it held.
 */
#include "connectivity/connectivity_keeper.h"

#include "events/log.h"

namespace connectivity {

using async::Task;
using vayl_ipc::OperationMode;
using Status = ConnectivityVerificationStatus;

namespace {

constexpr auto recheck_interval = std::chrono::seconds(300);

std::optional<std::string> text_of(const std::optional<ip::Address>& address) {
  if (!address) return std::nullopt;
  return address->to_text();
}

}  // namespace

ConnectivityKeeper::ConnectivityKeeper(const ipc_manager::IpcManager& manager,
                                       repositories::Repositories& repositories,
                                       const home::TunnelConnectionLogic& tunnel, Verify verify)
    : manager_(manager),
      calls_(manager.calls()),
      repositories_(repositories),
      tunnel_(tunnel),
      verify_(std::move(verify)) {
  tunnels_ = tunnel.state().follow_changes([this](auto&) { update(); });
  settings_ = repositories.settings.latest().follow_changes([this](auto&) { update(); });
  networks_ = repositories.network.latest().follow_changes([this](auto&) { update(); });
  // Each status may tell of a new tunnel: the app misses what happens while the computer sleeps.
  statuses_ = manager.statuses().follow([this](const daemon_status::DaemonStatus& status) {
    if (std::holds_alternative<daemon_status::Connected>(status)) begin_reading();
  });
  problems_ = manager.problem().follow_changes([this](auto&) {
    update();
    // update() wiped the statistics when the problem arose, so they are read again once it is
    // gone.
    if (is_connected_) begin_reading();
  });
  // Brings the state in line with what the sources already hold, without waiting for a first
  // change.
  update();
}

void ConnectivityKeeper::update() {
  is_connected_ = tunnel_.state()->is_connected() && !*manager_.problem();
  if (!is_connected_) {
    // Dropped before the state is reset, so that a late answer does not fill the fields again. The
    // verification status is carried over because update_verification() settles it below.
    reading_ = {};
    state_.set({.verification_status = state_->verification_status});
  }
  update_interface();
  update_verification();
}

void ConnectivityKeeper::begin_reading() {
  reading_ = async::spawn_local("statistics of the tunnel", read_stats());
}

void ConnectivityKeeper::update_interface() {
  const auto& settings = *repositories_.settings.latest();
  const auto& network = *repositories_.network.latest();
  const bool has_interface = is_connected_ && network && settings &&
                             repositories::uses_tunnel(settings->app_settings.operation_mode);
  state_.change([&](ConnectivityState& state) {
    state.interface_v4 = has_interface ? text_of(network->tunnel_interface_v4) : std::nullopt;
    state.interface_v6 = has_interface ? text_of(network->tunnel_interface_v6) : std::nullopt;
  });
}

Task<> ConnectivityKeeper::read_stats() {
  const auto stats = co_await repositories_.vayl_stats();
  // Without an answer the earlier figures stay.
  if (!stats) co_return;
  state_.change([&](ConnectivityState& state) {
    state.colo = stats->edge_info ? std::optional(stats->edge_info->colo) : std::nullopt;
    state.tunnel_protocol_display_name = std::string(to_text(stats->protocol));
    state.post_quantum_enabled = stats->tls_info && stats->tls_info->post_quantum_enabled;
  });
}

// ---- Verification ----

void ConnectivityKeeper::update_verification() {
  // Only the step from no target to a target starts the loop. A changed port does not restart it:
  // the loop reads target_ anew for each check, so the new port counts from the next one.
  const bool was_verifying = target_.has_value();
  target_ = choose_target();
  if (target_ && !was_verifying) {
    verifying_ = async::spawn_local("connectivity verification", keep_verifying());
  } else if (!target_) {
    // The loop dereferences target_, so it must not go on once the target is empty.
    verifying_ = {};
    state_.change([](ConnectivityState& state) { state.verification_status = Status::idle; });
  }
}

// Consumers are never verified.
std::optional<ConnectivityProbeTarget> ConnectivityKeeper::choose_target() const {
  const auto& settings = *repositories_.settings.latest();
  if (!is_connected_ || !settings || !settings->is_gatefold()) return std::nullopt;
  const auto& in_force = settings->app_settings;
  if (!repositories::uses_tunnel(in_force.operation_mode)) return std::nullopt;
  if (in_force.operation_mode != OperationMode::VaylProxy) return ConnectivityProbeTarget();
  if (in_force.proxy_port == 0) return std::nullopt;
  return ConnectivityProbeTarget{in_force.proxy_port};
}

// Only the first run shows that it is under way.
Task<> ConnectivityKeeper::keep_verifying() {
  const auto show = [this](Status status) {
    state_.change([status](ConnectivityState& state) { state.verification_status = status; });
  };
  show(Status::in_progress);
  // The sleep is the loop's step, so the first check runs at once. The last result stays on show
  // during a recheck, and the log tells only of changes: cert_error, cert_error, verified gives
  // one line at the first and one at the third.
  for (bool had_error = false; true; co_await async::sleep(recheck_interval)) {
    const Status status = co_await verify_(*target_);
    const bool has_error = status == Status::cert_error;
    if (has_error != std::exchange(had_error, has_error))
      LOG_INFO("Connectivity check: certificate error {}",
               has_error ? "detected" : "no longer detected");
    show(status);
  }
}

}  // namespace connectivity
