/*
 * Turns one word into a change of the stored system state, as if a user or an administrator had
 * decided. give_answer() picks the function, and pairs of related answers share one with a flag.
 * The changes go through change_state(), and a failure there is handed back to the caller. Only
 * approve() takes several steps, because it also activates the extension between two changes.
 */
#include "launchd/answers.h"

#include "error/try.h"
#include "network_extension/system_state.h"
#include "product/packet_tunnel.h"

namespace launchd {

using network_extension::change_state;
using network_extension::Result;
using network_extension::SystemState;
using network_extension::VpnConfiguration;

namespace {

const std::string extension(product::packet_tunnel_identifier);

// Replaces the rules that were there with a single one that connects.
void arm(VpnConfiguration& configuration) {
  configuration.is_on_demand_enabled = true;
  configuration.on_demand_rules = {network_extension::OnDemandRule::connect};
}

VpnConfiguration own_configuration() {
  return {.provider_bundle_identifier = extension,
          .server_address = std::string(product::vpn_name),
          .localized_description = std::string(product::vpn_name),
          .is_enabled = true};
}

Result<> approve(bool configuration_too) {
  // The consent is stored before the activation and settled after it. If the activation fails, TRY
  // returns at once and this first change stays stored.
  TRY(change_state([](SystemState& state) -> Result<> {
    state.user_approves = true;
    state.policy_blocks = false;
    return {};
  }));
  TRY(network_extension::activate_extension(extension));
  return change_state([configuration_too](SystemState& state) -> Result<> {
    // For deny-configuration the consent is taken back and the tunnels go, while the extension
    // stays activated.
    state.user_approves = configuration_too;
    if (!configuration_too) {
      state.tunnels.clear();
    } else if (state.tunnels.empty()) {
      // Added only when there is no tunnel, so approving twice makes no second configuration.
      state.add(own_configuration()).configuration.app_installed = true;
    }
    return {};
  });
}

Result<> refuse(bool by_policy) {
  return change_state([by_policy](SystemState& state) -> Result<> {
    // A fresh state takes the place of the old one, so tunnels and earlier answers are gone. Only
    // last_id is carried over; it is read before the assignment overwrites it.
    state = {.policy_blocks = by_policy, .last_id = state.last_id};
    return {};
  });
}

Result<> allow(SystemState& state) {
  state = {.policy_allows = true, .last_id = state.last_id};
  auto& deployed = state.add(own_configuration());
  deployed.is_managed = true;
  arm(deployed.configuration);
  return {};
}

Result<> manage(SystemState& state) {
  for (auto& [configuration, status, is_managed] : state.tunnels) {
    is_managed = true;
    arm(configuration);
    // Raised on each call, even for a configuration that was managed and armed before. Without
    // tunnels the answer succeeds and changes nothing.
    ++configuration.generation;
  }
  return {};
}

}  // namespace

Result<> give_answer(std::string_view answer) {
  if (answer == "approve" || answer == "deny-configuration") return approve(answer == "approve");
  if (answer == "deny" || answer == "block") return refuse(answer == "block");
  if (answer == "allow") return change_state(allow);
  if (answer == "manage") return change_state(manage);
  return std::unexpected(network_extension::Error(
      "the answers are approve, deny-configuration, deny, allow, block and manage"));
}

}  // namespace launchd
