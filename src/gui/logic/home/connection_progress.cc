/*
 * Turns the stages the daemon reports into a percentage that moves smoothly. Each new stage raises
 * the target, and a task moves the displayed value towards it frame by frame. Being connected
 * shows 100 at once, and any state outside an attempt goes back to 0.
 */
#include "home/connection_progress.h"

#include <algorithm>
#include <cmath>

namespace home {

using namespace daemon_status;

namespace {

constexpr double most_before_connected = 95;
constexpr auto frame = std::chrono::milliseconds(16);

template <class... Stages>
bool is_one_of(const ConnectionStage& stage) {
  return (std::holds_alternative<Stages>(stage) || ...);
}

// All shares together make 138, so a long attempt reaches the cap of 95 before its last stage.
double share_of(const ConnectionStage& stage) {
  if (is_one_of<CheckingNetwork>(stage)) return 8;
  if (is_one_of<PerformingHappyEyeballs>(stage)) return 18;
  if (is_one_of<EstablishingConnection>(stage)) return 25;
  if (is_one_of<ConnectingPacketTunnel>(stage)) return 33;
  if (is_one_of<ValidatingDnsConfiguration>(stage)) return 4;
  return is_one_of<StartingPacketTunnel, ConfiguringInitialFirewall, ConfiguringFirewallRules,
                   ApplyingDnsSettings, PerformingConnectivityChecks>(stage)
             ? 10
             : 0;
}

}  // namespace

ConnectionProgress::ConnectionProgress(const TunnelConnectionLogic& tunnel) {
  tunnel_ = tunnel.state().follow([this](const auto& state) { on_state(state); });
}

void ConnectionProgress::on_state(const TunnelConnectionState& state) {
  const auto* connecting = std::get_if<Connecting>(&state);
  if (state.is_connected()) {
    is_new_attempt_ = true;
    // Dropped before the value is set, so that an easing still under way does not overwrite the
    // 100.
    easing_ = {};
    displayed_.set(100);
  } else if (!connecting && !state.is<TunnelConnectionStateLoading>()) {
    is_new_attempt_ = true;
    reset();
  } else {
    // Only the first state of an attempt starts from 0; later stages build on what is there.
    if (std::exchange(is_new_attempt_, false)) reset();
    if (connecting) on_stage(connecting->stage);
  }
}

void ConnectionProgress::on_stage(const ConnectionStage& stage) {
  // Stages are told apart by their debug text, so a repeated one adds nothing.
  if (!seen_stages_.insert(to_debug(stage)).second || target_ >= most_before_connected) return;
  target_ = std::min(target_ + share_of(stage), most_before_connected);
  easing_ = async::spawn_local("progress", ease());
}

void ConnectionProgress::reset() {
  easing_ = {};
  displayed_.set(0);
  target_ = 0;
  seen_stages_.clear();
}

async::Task<> ConnectionProgress::ease() {
  if (std::abs(target_ - *displayed_) >= 0.5) {
    while (std::abs(target_ - *displayed_) >= 0.1) {
      co_await async::sleep(frame);
      // Covers 15% of the remaining way in each frame: from 0 towards 8 it shows 1.2, then 2.22.
      // The loop stops within 0.1, and the exact target is set afterwards.
      displayed_.set(*displayed_ + (target_ - *displayed_) * 0.15);
    }
  }
  displayed_.set(target_);
}

}  // namespace home
