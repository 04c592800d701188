/*
 * Merges what six sources tell into one state for the home screen. Each follower changes just the
 * fields that its news concerns, in whatever order the news arrives. The tunnel's state also
 * drives a countdown that marks the edge as silent, and clears what belonged to an earlier attempt
 * or connection.
 */
#include "home/ui_status_message_keeper.h"

namespace home {

using State = UIStatusMessageState;

namespace {

// The first interface in a list counts as the primary one, and IPv4 goes before IPv6. Empty when
// neither list has an interface.
std::optional<machine::IfaceKind> primary_kind(const network_info::NetworkInfo& network) {
  if (!network.v4_ifaces.empty()) return network.v4_ifaces.front().kind;
  if (!network.v6_ifaces.empty()) return network.v6_ifaces.front().kind;
  return std::nullopt;
}

// Where the organisation allows captive portals, an attempt lasts for minutes.
constexpr auto usual_time_to_answer = std::chrono::seconds(10);

// Other stages, such as CheckingNetwork, do not count, and neither does any state but Connecting.
bool is_waiting_for_edge(const TunnelConnectionState& tunnel) {
  using namespace daemon_status;
  const auto* connecting = std::get_if<Connecting>(&tunnel);
  return connecting && (std::holds_alternative<PerformingHappyEyeballs>(connecting->stage) ||
                        std::holds_alternative<EstablishingConnection>(connecting->stage) ||
                        std::holds_alternative<ConnectingPacketTunnel>(connecting->stage));
}

}  // namespace

bool State::is_connection_toggle_available() const {
  // Settings that are not known yet do not lock the switch.
  return !daemon_connection_problem && !(setting_data && setting_data->is_switch_locked());
}

UIStatusMessageKeeper::UIStatusMessageKeeper(const ipc_manager::IpcManager& manager,
                                             repositories::Repositories& repositories,
                                             const TunnelConnectionLogic& tunnel) {
  settings_ = repositories.settings.latest().follow([this](const auto& settings) {
    state_.change([&](State& state) { state.setting_data = settings; });
  });
  network_ = repositories.network.latest().follow([this](const auto& network) {
    // While no network is known, the last interface and login flag stay as they were.
    if (!network) return;
    state_.change([&](State& state) {
      state.iface_kind = primary_kind(network->info);
      state.wants_network_login = network->info.captive_network;
    });
  });
  registration_ = repositories.registration.latest().follow([this](const auto& known) {
    state_.change([&](State& state) {
      // Empty on the outside means not known yet, empty on the inside no registration; both count
      // as no organisation.
      state.is_guild = known && *known && repositories::is_gatefold(**known);
    });
  });
  problem_ = manager.problem().follow([this](const auto& problem) {
    state_.change([&](State& state) { state.daemon_connection_problem = problem; });
  });
  // The daemon may have found it out while it was still checking the new tunnel.
  tunnel_ = tunnel.state().follow([this](const TunnelConnectionState& now) {
    watch_edge(now);
    // The exchange must come before the return, so that the flag is right for the next state. From
    // Disconnected to Connecting the MTU state is reset, through further Connecting states and on
    // to Connected it is kept, and on leaving Connected it is reset again.
    const bool was_connecting = std::exchange(is_connecting_, now.is<daemon_status::Connecting>());
    if (now.is_connected() || (was_connecting && is_connecting_)) return;
    state_.change([](State& state) { state.tunnel_mtu_state.reset(); });
  });
  updates_ = manager.updates().follow([this](const auto& update) { on_update(update); });
  repositories.settings.keep_fresh();
  repositories.network.keep_fresh();
}

void UIStatusMessageKeeper::on_update(const vayl_ipc::TransientUpdate& update) {
  if (const auto* changed = std::get_if<vayl_ipc::update::TunnelMtuChanged>(&update))
    state_.change([&](State& state) { state.tunnel_mtu_state = changed->state; });
  if (std::holds_alternative<vayl_ipc::update::CaptivePortalDetected>(update))
    state_.change([](State& state) { state.has_met_login_page = true; });
}

void UIStatusMessageKeeper::watch_edge(const TunnelConnectionState& tunnel) {
  if (!tunnel.is<daemon_status::Connecting>())
    state_.change([](State& state) { state.has_met_login_page = false; });
  if (!is_waiting_for_edge(tunnel)) {
    // Dropping the handle ends the countdown, so that one begun for an earlier attempt cannot mark
    // a later one as silent.
    waiting_for_edge_ = {};
    state_.change([](State& state) { state.is_edge_silent = false; });
  } else if (!waiting_for_edge_) {
    // Passing from one waiting stage to the next leaves a running countdown alone: 4 s of
    // PerformingHappyEyeballs and 6 s of EstablishingConnection together make up the ten.
    waiting_for_edge_ = async::spawn_local("waiting for the edge", notice_silence());
  }
}

async::Task<> UIStatusMessageKeeper::notice_silence() {
  co_await async::sleep(usual_time_to_answer);
  state_.change([](State& state) { state.is_edge_silent = true; });
}

}  // namespace home
