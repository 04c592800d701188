/*
 * Keeps the state that the app shows for the tunnel, and carries out the switch. Statuses from the
 * daemon arrive in on_daemon_status, which shows them unless they are a passing disconnect;
 * connect and disconnect start a request that runs as a task. Two flags link both sides:
 * begins_anew_ hides the disconnect that a fresh attempt causes, and is_giving_up_ lets the one
 * that the user wanted through at once.
 */
#include "home/tunnel_connection_logic.h"

#include "events/log.h"
#include "record/describe.h"

namespace home {

using async::Task;
using daemon_status::DaemonStatus;

namespace {

// How long the daemon may take to say that it connects, before it is asked.
constexpr auto patience = std::chrono::seconds(2);
// How long the daemon may be disconnected between two attempts.
constexpr auto usual_pause = std::chrono::seconds(1);

}  // namespace

DESCRIBE_UNION(TunnelConnectionState) {
  choice.variant<TunnelConnectionStateLoading>("Loading");
  choice.variant<daemon_status::Disconnected>("Disconnected", &daemon_status::Disconnected::reason);
  choice.variant<daemon_status::Connecting>("Connecting", &daemon_status::Connecting::stage);
  choice.variant<daemon_status::Connected>("Connected");
  choice.variant<daemon_status::Unable>("UnableToConnect", &daemon_status::Unable::reason);
}

// Never yields Loading, so setting a state from here also ends the loading.
TunnelConnectionState TunnelConnectionState::from_daemon_status(const DaemonStatus& status) {
  return std::visit([](const auto& kind) { return TunnelConnectionState(kind); }, status);
}

std::string TunnelConnectionState::to_text() const {
  struct Text {
    std::string operator()(const TunnelConnectionStateLoading&) const { return "Loading"; }
    // The four kinds of status convert to DaemonStatus, so one overload serves them all.
    std::string operator()(const DaemonStatus& status) const { return status.to_text(); }
  };
  return std::visit(Text(), *this);
}

bool TunnelConnectionState::is_paused() const {
  const auto* disconnected = std::get_if<daemon_status::Disconnected>(this);
  if (!disconnected) return false;
  const auto& reason = disconnected->reason;
  // Manual and EmergencyDisconnect are not in the list, so they count as plainly disconnected.
  return std::holds_alternative<daemon_status::Paused>(reason) ||
         std::holds_alternative<daemon_status::DisabledByOverride>(reason) ||
         std::holds_alternative<daemon_status::DisabledForEthernet>(reason) ||
         std::holds_alternative<daemon_status::DisabledForNetwork>(reason) ||
         std::holds_alternative<daemon_status::DisabledForWiFi>(reason);
}

TunnelConnectionLogic::TunnelConnectionLogic(ipc_manager::IpcManager& manager)
    : manager_(manager),
      state_(TunnelConnectionState::from_daemon_status(*manager.status())),
      statuses_(manager.statuses().follow(
          [this](const DaemonStatus& status) { on_daemon_status(status); })) {}

// Between two attempts the daemon says that it is disconnected, as when somebody disconnects it.
void TunnelConnectionLogic::on_daemon_status(const DaemonStatus& status) {
  // Newer news makes the wait for another attempt pointless, whatever it says.
  between_attempts_ = {};
  // Other reasons for a disconnect are shown at once.
  if (status == DaemonStatus(daemon_status::Disconnected{daemon_status::Manual()})) {
    // The state stays Loading meanwhile; request_connect clears the flag and shows the status
    // later.
    if (begins_anew_) return;
    // The exchange comes first, so the flag is used up by this disconnect. is_trying still sees
    // the state before it: Connecting, Disconnected and Connecting again within a second never
    // shows as disconnected.
    if (!std::exchange(is_giving_up_, false) && is_trying()) {
      between_attempts_ = async::spawn_local("between two attempts", show_unless_it_tries_again());
      return;
    }
  }
  state_.set(TunnelConnectionState::from_daemon_status(status));
}

// Whether the daemon tries to connect, and tries again by itself when it fails.
bool TunnelConnectionLogic::is_trying() const {
  if (state_->is<daemon_status::Connecting>()) return true;
  const auto* unable = std::get_if<daemon_status::Unable>(&*state_);
  // These two reasons are taken to last, so a disconnect after them is shown without delay.
  return unable && !std::holds_alternative<daemon_status::RegistrationMissing>(unable->reason) &&
         !std::holds_alternative<daemon_status::PacketTunnelSetupRequired>(unable->reason);
}

Task<> TunnelConnectionLogic::show_unless_it_tries_again() {
  co_await async::sleep(usual_pause);
  // Shows what the manager knows by now, not the status that began the wait.
  show_daemon_status();
}

void TunnelConnectionLogic::connect() {
  is_giving_up_ = false;
  // The switch begins an attempt, but leaves alone one that is under way and may be hopeless.
  if (!is_loading()) begins_anew_ = state_->is<daemon_status::Connecting>();
  // Must follow the line above, which reads the old state.
  state_.set(TunnelConnectionStateLoading());
  request_ = async::spawn_local("connect request", request_connect(begins_anew_));
}

void TunnelConnectionLogic::disconnect() {
  // Otherwise the disconnect that is now wanted would be swallowed.
  begins_anew_ = false;
  is_giving_up_ = true;
  // Loading is noted now, as the state may change before the daemon answers.
  request_ = async::spawn_local("disconnect request", request_disconnect(is_loading()));
}

void TunnelConnectionLogic::show_daemon_status() {
  state_.set(TunnelConnectionState::from_daemon_status(*manager_.status()));
}

Task<> TunnelConnectionLogic::request_connect(bool begins_anew) {
  auto accepted = co_await manager_.calls().set_always_on(true);
  if (accepted && begins_anew) accepted = co_await manager_.calls().reconnect();
  if (!accepted) {
    LOG_ERROR("Connect request failed").with("err", accepted.error());
    begins_anew_ = false;
    show_daemon_status();
    co_return;
  }
  co_await async::sleep(patience);
  // From here on a manual disconnect counts again.
  begins_anew_ = false;
  if (is_loading()) {
    LOG_INFO("Connect request timed out, fetching fresh daemon status");
    co_await manager_.sync_daemon_status();
  }
  // Also catches up on a disconnect that was hidden during the wait.
  show_daemon_status();
}

Task<> TunnelConnectionLogic::request_disconnect(bool was_loading) {
  auto accepted = co_await manager_.calls().set_always_on(false);
  if (!accepted) LOG_ERROR("Disconnect request failed").with("err", accepted.error());
  // After loading, the daemon may have no change to report, so its last status is shown here;
  // otherwise its own message updates the state.
  if (!accepted || was_loading) show_daemon_status();
}

}  // namespace home
