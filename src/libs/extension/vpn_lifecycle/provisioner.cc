/*
 * Finds, repairs, starts and stops the app's VPN configurations through `Preferences`. Each public
 * operation loads the list first and acts on that copy. Disarming comes before stopping, because
 * on-demand would bring a stopped tunnel up again. Errors fall into three groups that steer the
 * loops: interruptions end the operation, refusals on an administrator's configuration are mostly
 * passed over, and the rest are reported.
 */
#include "vpn_lifecycle/provisioner.h"

#include "error/try.h"

namespace vpn_lifecycle {

namespace {

using async::Task;
using network_extension::Error;
using network_extension::is_armed_to_connect;

// After either of these, the remaining work must not go on: the caller has cancelled, or the state
// left by a write is unknown.
bool is_interruption(const VpnError& error) {
  return error.kind == VpnError::cancelled || error.kind == VpnError::indeterminate;
}

// Only administrators can change what they have deployed.
bool is_refusal(const VpnError& error) {
  return error.vpn_code == Error::configuration_read_write_failed;
}

std::unexpected<VpnError> disarm_not_persisted() {
  return fail(VpnError::other, "VPN on-demand disarm was not persisted.");
}

}  // namespace

// Returns the primary configuration, or nothing if there is none, and removes the surplus ones. A
// copy that cannot be removed is only logged, as the primary is usable without that; an
// interruption ends the search.
Task<Result<std::optional<VpnConfiguration>>> VpnConfigProvisioner::find_configuration(
    bool strict) {
  auto [primary, surplus] = partition_configurations(CO_TRY(co_await preferences_.load_own()));
  for (const VpnConfiguration& copy : surplus) {
    auto removed = co_await preferences_.remove(copy.id, strict);
    if (removed) continue;
    if (is_interruption(removed.error())) co_return std::unexpected(removed.error());
    provisioner_log.error("failed to remove duplicate VPN manager: " + removed.error().to_text());
  }
  co_return primary;
}

// Makes at most two rounds. If the first save reports `configuration_stale`, the second loads
// everything again and applies the changes to the fresh copy; if that is stale too, the error is
// returned.
Task<Result<>> VpnConfigProvisioner::provision_configuration(std::optional<OnDemandPolicy> policy) {
  bool strict = policy.has_value();
  for (bool is_first_attempt = true;; is_first_attempt = false) {
    auto found = CO_TRY(co_await find_configuration(strict));
    if (!found && strict) co_return fail(VpnError::denied);
    VpnConfiguration configuration = found.value_or(VpnConfiguration{.app_installed = true});
    // Nothing is saved, and no running tunnel is stopped, when the stored configuration already
    // fits.
    if (desired_.is_met_by(configuration, policy)) co_return {};

    // A tunnel keeps the configuration with which the system has started it.
    const bool runs_outdated = strict && !desired_.is_met_by(configuration) &&
                               !co_await preferences_.is_down(configuration.id);
    // Must come after `runs_outdated` is worked out, since the configuration meets the desired
    // state once this has changed it. That check leaves out the policy, so a change of on-demand
    // alone does not stop a running tunnel.
    desired_.apply_to(configuration, policy);
    auto saved = co_await preferences_.save(&configuration, strict);
    // `save` has replaced `configuration` with what it read back, so this checks the stored state
    // and not the one asked for.
    if (saved && strict) saved = verify(configuration, *policy);
    if (saved && runs_outdated) saved = co_await preferences_.stop_and_wait(configuration.id);
    if (saved) co_return saved;
    if (saved.error().vpn_code == Error::configuration_stale && is_first_attempt) continue;
    if (is_refusal(saved.error()) && strict)
      co_return fail(VpnError::other, "Existing VPN configuration cannot be modified.");
    co_return std::unexpected(saved.error().as_provision_error());
  }
}

// A save can succeed without every setting being kept, so the settings are compared first and then
// the on-demand state that the policy asks for.
Result<> VpnConfigProvisioner::verify(const VpnConfiguration& stored, OnDemandPolicy policy) const {
  if (!desired_.is_met_by(stored))
    return fail(VpnError::other, "VPN configuration was not persisted.");
  if (policy == OnDemandPolicy::disarm && !is_on_demand_disarmed(stored))
    return disarm_not_persisted();
  if (policy == OnDemandPolicy::arm && !is_armed_to_connect(stored))
    return fail(VpnError::other, "VPN on-demand arm was not persisted.");
  return {};
}

// Uses the strict search, so duplicates are removed before the start. The start has no condition
// that could withdraw it; only a cancellation can.
Task<Result<>> VpnConfigProvisioner::start_tunnel() {
  auto found = CO_TRY(co_await find_configuration(true));
  if (!found) co_return fail(VpnError::other, "VPN configuration not found");
  co_return co_await preferences_.start(found->id, [] { return true; });
}

// Changes `configuration` only to what the system has stored.
Task<Result<>> VpnConfigProvisioner::disarm(VpnConfiguration* configuration, bool strict) {
  // Works on a copy, so that after a failed save the caller's configuration still shows as armed.
  // The callers rely on this when they choose which tunnels to stop.
  VpnConfiguration disarmed = *configuration;
  set_on_demand(disarmed, OnDemandPolicy::disarm);
  CO_TRY(co_await preferences_.save(&disarmed, strict));
  *configuration = std::move(disarmed);
  if (strict && !is_on_demand_disarmed(*configuration)) co_return disarm_not_persisted();
  co_return {};
}

// Tries to stop all, unless it is cancelled. Returns the first failure.
Task<Result<>> VpnConfigProvisioner::stop_all(std::vector<VpnConfiguration> configurations) {
  Result<> first;
  for (const VpnConfiguration& configuration : configurations) {
    auto stopped = co_await preferences_.stop_and_wait(configuration.id);
    if (!stopped && stopped.error().kind == VpnError::cancelled) co_return stopped;
    // Overwritten only while it holds a success: if the second and third stops fail, the second's
    // error is returned.
    if (first) first = stopped;
  }
  co_return first;
}

// Disarms all configurations first and then stops their tunnels. If disarming fails, it still
// stops those that are not armed, but returns the disarm error.
auto VpnConfigProvisioner::stop_and_disarm_on_demand() -> Task<Result<Stopped>> {
  auto own = CO_TRY(co_await preferences_.load_own());
  Result<> disarmed;
  for (VpnConfiguration& configuration : own) {
    // After the first real failure the rest are passed over, not disarmed.
    if (!disarmed || is_on_demand_disarmed(configuration)) continue;
    disarmed = co_await disarm(&configuration, true);
    // A refusal is cleared below, so that it neither ends the loop nor counts as a failure.
    if (disarmed || !is_refusal(disarmed.error())) continue;
    provisioner_log.info("the administrator's VPN configuration stays armed");
    disarmed = {};
  }
  if (disarmed) {
    auto stopped = co_await stop_all(std::move(own));
    if (!stopped && stopped.error().kind == VpnError::cancelled)
      co_return std::unexpected(stopped.error());
    // Disarming has succeeded by now, so a failed stop is a result of its own and not an error.
    co_return stopped ? Stopped::down : Stopped::disconnect_unconfirmed;
  }

  // A configuration that is still armed would only be started again, so it is not stopped.
  std::erase_if(own, is_armed_to_connect);
  if (!preferences_.is_cancelled()) {
    auto stopped = co_await stop_all(std::move(own));
    if (!stopped)
      provisioner_log.error("terminal-stop cleanup failed: " + stopped.error().to_text());
  }
  // The cleanup's own failure is only logged, so that it cannot hide why disarming failed.
  co_return std::unexpected(disarmed.error());
}

Task<Result<>> VpnConfigProvisioner::prepare_for_system_extension_replacement(
    std::function<bool()> should_continue, bool strict) {
  auto own = CO_TRY(co_await preferences_.load_own());
  for (VpnConfiguration& configuration : own) {
    // `should_continue` is asked anew for each configuration, as it may change during the awaits.
    if (!configuration.is_on_demand_enabled || !should_continue()) continue;
    auto disarmed = co_await disarm(&configuration, strict);
    if (disarmed || is_refusal(disarmed.error())) continue;
    // Interruptions keep their kind, so that the caller can tell them from failures; other errors
    // become `other` with their text.
    co_return is_interruption(disarmed.error()) ? disarmed
                                                : fail(VpnError::other, disarmed.error().to_text());
  }
  // Leaves out configurations whose disarm was refused, and those passed over, if they are still
  // armed.
  std::erase_if(own, is_armed_to_connect);
  for (const VpnConfiguration& configuration : own) {
    if (should_continue()) CO_TRY(co_await preferences_.stop_and_wait(configuration.id));
  }
  co_return {};
}

Task<Result<bool>> VpnConfigProvisioner::is_active_or_armed() {
  auto own = CO_TRY(co_await preferences_.load_own());
  for (const VpnConfiguration& configuration : own) {
    // The on-demand flag is tested first, which spares the status call for an armed configuration.
    if (configuration.is_on_demand_enabled || !co_await preferences_.is_down(configuration.id))
      co_return true;
  }
  co_return false;
}

}  // namespace vpn_lifecycle
