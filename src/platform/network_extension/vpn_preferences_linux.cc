/*
 * Answers the calls on VPN configurations from the stored SystemState: queries read a copy, and
 * changes go through change_state, mostly by way of change_tunnel. Starting and stopping merely
 * move the stored status; no tunnel is touched here.
 */
#include <algorithm>

#include "network_extension/system_state.h"

namespace network_extension {

namespace {

using Tunnel = SystemState::Tunnel;

std::unexpected<Error> not_found() {
  return std::unexpected(
      Error(Error::configuration_invalid, "The VPN configuration does not exist."));
}
std::unexpected<Error> refused() {
  return std::unexpected(Error(Error::configuration_read_write_failed, "permission denied"));
}

// Finds the tunnel under the lock, in the very state that will be saved. The reference given to
// `change` holds until the list of tunnels changes.
Result<> change_tunnel(std::uint64_t id,
                       const std::function<Result<>(SystemState&, Tunnel&)>& change) {
  return change_state([&](SystemState& state) {
    Tunnel* tunnel = state.find(id);
    return tunnel ? change(state, *tunnel) : not_found();
  });
}

}  // namespace

// One rule other than `other` is enough: {other, connect} arms the configuration, {other} does
// not.
bool is_armed_to_connect(const VpnConfiguration& configuration) {
  return configuration.is_enabled && configuration.is_on_demand_enabled &&
         std::ranges::any_of(configuration.on_demand_rules,
                             [](OnDemandRule rule) { return rule != OnDemandRule::other; });
}

Result<std::vector<VpnConfiguration>> load_all_configurations() {
  auto state = read_state();
  if (!state) return std::unexpected(state.error());
  std::vector<VpnConfiguration> all;
  for (Tunnel& tunnel : state->tunnels) all.push_back(std::move(tunnel.configuration));
  return all;
}

Result<VpnConfiguration> load_configuration(std::uint64_t id) {
  auto state = read_state();
  if (!state) return std::unexpected(state.error());
  if (Tunnel* tunnel = state->find(id)) return tunnel->configuration;
  return not_found();
}

Result<std::uint64_t> save_configuration(const VpnConfiguration& configuration) {
  // Captured by reference, since a new configuration gets its id only inside the locked change.
  std::uint64_t id = configuration.id;
  auto add = [&](SystemState& state) -> Result<> {
    if (!state.user_approves) return refused();
    id = state.add(configuration).configuration.id;
    return {};
  };
  auto replace = [&](SystemState&, Tunnel& tunnel) -> Result<> {
    if (tunnel.is_managed) return refused();
    // If 3 is stored, saving a copy of generation 3 stores 4. Saving that same copy again fails as
    // stale, so the caller must load before the next save.
    if (tunnel.configuration.generation != configuration.generation) {
      return std::unexpected(Error(Error::configuration_stale, "The VPN configuration is stale."));
    }
    tunnel.configuration = configuration;
    ++tunnel.configuration.generation;
    return {};
  };
  auto saved = id == 0 ? change_state(add) : change_tunnel(id, replace);
  if (!saved) return std::unexpected(saved.error());
  return id;
}

Result<> remove_configuration(std::uint64_t id) {
  return change_tunnel(id, [](SystemState& state, Tunnel& tunnel) -> Result<> {
    if (tunnel.is_managed) return refused();
    // Compares with a copy, because `tunnel` lies in the list that is being shifted. It must not
    // be used afterwards.
    std::erase(state.tunnels, Tunnel(tunnel));
    return {};
  });
}

Result<> start_tunnel(std::uint64_t id) {
  return change_tunnel(id, [](SystemState& state, Tunnel& tunnel) -> Result<> {
    if (!state.can_run(tunnel.configuration)) {
      return std::unexpected(Error(Error::configuration_disabled,
                                   "The VPN configuration or its extension is not enabled."));
    }
    // A tunnel that is not down keeps its status, even while disconnecting, and the call still
    // succeeds.
    if (is_down(tunnel.status)) tunnel.status = VpnStatus::connecting;
    return {};
  });
}

void stop_tunnel(std::uint64_t id) {
  std::ignore = change_tunnel(id, [](SystemState&, Tunnel& tunnel) -> Result<> {
    if (!is_down(tunnel.status)) tunnel.status = VpnStatus::disconnecting;
    return {};
  });
}

// An unreadable state and an unknown id both answer `invalid`, which is_down counts as down.
VpnStatus tunnel_status(std::uint64_t id) {
  auto state = read_state();
  Tunnel* tunnel = state ? state->find(id) : nullptr;
  return tunnel ? tunnel->status : VpnStatus::invalid;
}

}  // namespace network_extension
