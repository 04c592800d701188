#include "home/connection_trouble.h"

namespace home {

using namespace daemon_status;

namespace {

// An attempt that lasts longer is more interesting than the failure before it.
constexpr auto longest_shown_beside_an_attempt = std::chrono::seconds(15);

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

ConnectionTrouble::ConnectionTrouble(const TunnelConnectionLogic& tunnel) {
  tunnel_ = tunnel.state().follow([this](const auto& state) { on_state(state); });
}

void ConnectionTrouble::on_state(const TunnelConnectionState& tunnel) {
  const auto* unable = std::get_if<Unable>(&tunnel);
  const bool is_asked_for = tunnel.is<TunnelConnectionStateLoading>();
  const bool is_trying = is_asked_for || tunnel.is<Connecting>();
  const TroubleState before = *state_;
  if (is_asked_for) has_user_asked_ = before.reason.has_value();

  if (unable) {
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

async::Task<> ConnectionTrouble::give_way() {
  co_await async::sleep(longest_shown_beside_an_attempt);
  state_.set({});
}

}  // namespace home
