/*
 * Keeps the layers of the settings and merges them into one configuration. apply() changes the
 * layers by one update and tells which files to write, but merged stays as it was until refresh()
 * runs. The lock and organisation checks read merged, so they need a refresh() first, and another
 * one when they return true.
 */
#include "settings_manager/config_holder.h"

#include "events/log.h"

namespace settings_manager {

using settings::SettingsSource;

void ConfigHolder::refresh() {
  // Starting from nothing makes settings vanish that a layer has since dropped.
  merged = {};
  source_map.clear();
  auto lay = [this](SettingsSource source, const auto& layer) {
    // Each layer sees what the weaker ones have given, so it must be widened before it is merged.
    settings::OptionalGlobalConfiguration widened = layer.widen(merged);
    merged.merge(widened);
    // A later layer replaces the source of an earlier one. An operation_mode set by both the user
    // and the final overrides is thus listed under Override.
    for (settings::FieldName name : widened.fields()) source_map.insert_or_assign(name, source);
  };
  lay(SettingsSource::Default, defaults);
  lay(SettingsSource::ApiDefaults, api_defaults);
  lay(SettingsSource::RegistrationDefaults, registration_defaults);
  lay(SettingsSource::UserSet, user_overrides);
  lay(SettingsSource::NetworkPolicy, network_policy);
  lay(SettingsSource::ConsumerOverrides, consumer_overrides);
  lay(SettingsSource::LocalPolicy, local_policy);
  lay(SettingsSource::Override, final_overrides);
}

// An organisation that the preferences themselves name restricts nothing: they were made under it.
bool ConfigHolder::restrict_to_organization() {
  // If a policy names A and the user names nothing, the first call records A, drops the settings
  // and returns true. The next call finds A recorded and returns false, so what the user sets
  // afterwards is kept. When A is no longer in force, the record is cleared, which again needs
  // writing, but nothing is dropped.
  auto in_force = merged.organization;
  if (in_force == user_overrides.organization) in_force.reset();
  if (in_force == user_overrides.restricted_by) return false;
  user_overrides.restricted_by = in_force;
  if (in_force) {
    LOG_INFO("Dropping settings that are not the user's to make").with("organization", *in_force);
    user_overrides.restrict();
    consumer_overrides = {};
  }
  return true;
}

bool ConfigHolder::is_locked_on() const {
  const auto& emergency = merged.emergency_disconnect;
  // An emergency disconnect sets switch_locked too, in FinalOverrides::widen(). It has to be
  // excluded here, or it would switch the device on. An unset switch_locked counts as not locked.
  return merged.switch_locked == true && !(emergency && emergency->disconnect);
}

bool ConfigHolder::switch_on_with_lock() {
  // With always_on already true there is nothing to write, so repeated calls return false.
  if (!is_locked_on() || user_overrides.always_on == true) return false;
  user_overrides.always_on = true;
  return true;
}

void ConfigHolder::set_network_layer(std::optional<settings::NetworkPolicySettings> policy) {
  network_policy = std::move(policy).value_or(settings::NetworkPolicySettings());
  // An interval of 0 counts as unset, so that it does not hide the value of a weaker layer.
  if (network_policy.auto_connect == 0) network_policy.auto_connect.reset();
  // Without this, the device could go on resolving names at the previous organisation.
  registration_defaults.gateway_id.reset();
  // Only an explicit false ties the device to its organisation; an unset value counts as leave to
  // go.
  if (network_policy.allowed_to_leave == false) return;
  network_policy.organization.reset();
  if (!local_policy.organization) {
    // The move takes the gateway_id from above the user's layer to below it, so the user's own
    // value wins. If the local policy names an organisation, it stays in the network policy.
    registration_defaults.gateway_id = std::exchange(network_policy.gateway_id, std::nullopt);
  }
}

namespace {

// Each overload carries out one kind of update.
struct Apply {
  using Change = ConfigHolder::Change;
  ConfigHolder& layers;

  // The defaults, the API's defaults and the local policy stay. An empty network policy also
  // clears the gateway_id among the registration defaults.
  Change operator()(update::Reset) {
    layers.set_network_layer({});
    layers.user_overrides = {};
    layers.consumer_overrides = {};
    layers.final_overrides = {};
    return {.user_overrides = true, .consumer_overrides = true, .final_overrides = true};
  }
  Change operator()(update::ResetFinalOverrides) {
    layers.final_overrides = {};
    return {.final_overrides = true};
  }
  Change operator()(update::EndExpiredOverrides) {
    const auto& overrides = layers.final_overrides;
    // Several ends may have passed at once. expired() gives the update that ends the earliest;
    // carrying it out here clears that time, so next_end() moves on and the loop comes to an end.
    while (overrides.next_end() <= async::continuous_now()) {
      LayerUpdate end = overrides.expired();
      // Some overloads take their update by non-const reference, so the visited variant has to be
      // a named variable.
      std::visit(*this, end);
    }
    return {};
  }

  Change operator()(update::LocalPolicy& policy) {
    layers.local_policy = std::move(policy.value).value_or(managed_policy::LocalPolicySettings());
    return {};
  }
  Change operator()(update::NetworkPolicy& policy) {
    layers.set_network_layer(std::move(policy.value));
    return {};
  }
  Change operator()(update::NetworkDefaults& defaults) {
    layers.api_defaults = std::move(defaults.value);
    return {};
  }

  Change operator()(update::UserOverrides& change) {
    // The file is marked for writing whatever the mutator's result.
    return {.result = change.mutator(layers.user_overrides), .user_overrides = true};
  }
  Change operator()(update::ConsumerOverrides& change) {
    return {.result = change.mutator(layers.consumer_overrides), .consumer_overrides = true};
  }
  Change operator()(update::BuildConsumerOverrides) {
    // The older place of the operation mode is the user's layer. It is copied only if the consumer
    // overrides have none, and the user's layer keeps its value.
    const auto& legacy = layers.user_overrides.operation_mode;
    if (!legacy) return {};
    LOG_DEBUG("Found legacy user operation mode while building consumer overrides")
        .with("operation_mode", *legacy);
    auto& mode = layers.consumer_overrides.operation_mode;
    if (!mode) mode = legacy;
    return {.consumer_overrides = true};
  }

  Change operator()(update::SuppressPolicy suppression) {
    using settings::EndTime;
    // Without a duration the end becomes none, which ends the suppression. This is the update that
    // expired() gives for it.
    layers.final_overrides.set_admin_override_until(
        suppression.value ? EndTime::after(*suppression.value) : EndTime());
    return {};
  }
  Change operator()(update::Pause pause) {
    layers.final_overrides.pause(pause.value);
    return {};
  }
  Change operator()(update::OperationModeOverride override) {
    layers.final_overrides.operation_mode = override.value;
    return {};
  }
  Change operator()(update::LanAccessOverride override) {
    layers.final_overrides.modify_lan_access(override.value);
    return {};
  }
  Change operator()(const update::EmergencyDisconnect& disconnect) {
    layers.final_overrides.update_emergency_disconnect(disconnect.value);
    return {.final_overrides = true};
  }
  Change operator()(update::DohMssClampOverride override) {
    layers.final_overrides.enable_doh_mss_clamp = override.value;
    return {.final_overrides = true};
  }
};

}  // namespace

// The update is taken by value, so the overloads can move its contents into the layers.
ConfigHolder::Change ConfigHolder::apply(LayerUpdate update) {
  Change change = std::visit(Apply{*this}, update);
  if (change.user_overrides) LOG_DEBUG("UserOverrides updated: {}", user_overrides);
  if (change.consumer_overrides) LOG_DEBUG("ConsumerOverrides updated: {}", consumer_overrides);
  if (change.final_overrides) LOG_DEBUG("FinalOverrides updated: {}", final_overrides);
  return change;
}

}  // namespace settings_manager
