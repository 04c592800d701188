#include "home/connection_trouble.h"

namespace home {

using namespace daemon_status;

namespace {

// An attempt that lasts longer is more interesting than the failure before it.
constexpr auto longest_shown_beside_an_attempt = std::chrono::seconds(15);
// After five minutes the daemon offers a new beginning, unless the organisation forbids that.
constexpr auto longest_loading = std::chrono::minutes(6);

// Whether the attempt has come so far that the reason no longer holds.
bool is_refuted(const UnableReason& reason, const TunnelConnectionState& tunnel) {
  const auto* connecting = std::get_if<Connecting>(&tunnel);
  if (!connecting) return false;
  const auto& stage = connecting->stage;
  if (std::holds_alternative<NoNetwork>(reason))
    return !std::holds_alternative<InitializingSettings>(stage) &&
           !std::holds_alternative<CheckingNetwork>(stage);
  // The daemon waits for the user before it tries these again.
  return std::holds_alternative<RegistrationMissing>(reason) ||
         std::holds_alternative<PacketTunnelSetupRequired>(reason);
}

}  // namespace

bool is_loading_registration(const UnableReason& reason) {
  const auto* missing = std::get_if<RegistrationMissing>(&reason);
  return missing && std::holds_alternative<registration::DaemonStartup>(missing->reason);
}

ConnectionTrouble::ConnectionTrouble(const TunnelConnectionLogic& tunnel) {
  tunnel_ = tunnel.state().follow([this](const auto& state) { on_state(state); });
}

void ConnectionTrouble::on_state(const TunnelConnectionState& tunnel) {
  const auto* unable = std::get_if<Unable>(&tunnel);
  const bool is_asked_for = tunnel.is<TunnelConnectionStateLoading>();
  const bool is_trying = is_asked_for || tunnel.is<Connecting>();
  const TroubleState before = *state_;
  if (is_asked_for) has_user_asked_ = before.reason.has_value();

  if (!unable || !is_loading_registration(unable->reason)) {
    if (!is_asked_for) loading_ = {};
  } else if (!loading_) {
    state_.set({.is_loading = true});
    loading_ = async::spawn_local("loading the registration", lose_patience(unable->reason));
  }

  if (loading_) {
    // Nothing has failed yet.
  } else if (unable) {
    state_.set({unable->reason});
  } else if (!is_trying || !before.reason || is_refuted(*before.reason, tunnel)) {
    state_.set({});
  } else if (!before.is_trying) {
    state_.set({before.reason, true});
    giving_way_ = async::spawn_local("a long attempt", give_way());
  }
  if (!state_->is_trying) giving_way_ = {};
  if (!is_trying && std::exchange(has_user_asked_, false) && (unable || tunnel.is_connected()))
    results_.tell(tunnel.is_connected());
}

async::Task<> ConnectionTrouble::lose_patience(UnableReason reason) {
  co_await async::sleep(longest_loading);
  state_.set({std::move(reason)});
}

async::Task<> ConnectionTrouble::give_way() {
  co_await async::sleep(longest_shown_beside_an_attempt);
  state_.set({});
}

}  // namespace home
