#include "actor_configuration/settings_sync.h"

#include "actor_configuration/enrolment.h"
#include "actor_configuration/key_rotation.h"
#include "actor_configuration/parking.h"
#include "api_hosts/endpoint_manager.h"
#include "events/log.h"
#include "managed_policy/policy_file.h"
#include "settings/global_configuration.h"
#include "settings/queries.h"
#include "settings_manager/local_policy.h"

namespace actor_configuration {

using registration::RegistrationInvalidatedReason;
using settings::GlobalConfiguration;

namespace {

constexpr std::chrono::minutes until_keychain_is_tried_again{5};
constexpr std::chrono::minutes until_policy_is_read_again{1};
constexpr std::chrono::seconds until_missing_policy_counts{20};

// `active` is null when there is no registration, which settings with an organisation want.
std::optional<RegistrationInvalidatedReason> why_out_of_date(const SharedRegistration& active,
                                                             const GlobalConfiguration& settings) {
  if (auto reason = active ? active->invalidated_by_settings(settings) : std::nullopt) {
    LOG_INFO("New settings have invalidated the previous registration")
        .with("previous_auth_method", active->secrets.stored_auth_method)
        .with("previous_compliance_environment", active->secrets.compliance_environment)
        .with("reason", *reason);
    return reason;
  }
  auto organization = active ? active->config.organization() : std::nullopt;
  LOG_DEBUG("Checking for registration vs settings account mismatch")
      .with("reg_is_guild", organization.has_value())
      .with("settings_is_guild", settings.organization.has_value())
      .with("reg_org", organization)
      .with("settings_org", settings.organization);
  if (organization == settings.organization) return std::nullopt;
  return RegistrationInvalidatedReason::AccountMismatch;
}

// Whether the registration gets the name of the configuration in force at once. An answer that came
// while the policy file was away has taken the name from it, and without one the next start would
// begin with the first configuration.
//
// The only configuration of a file is not chosen by its name. A registration without one may have
// been made before there was a policy, which perhaps is only tried: the next start would delete the
// registration for its name if the file is gone by then.
bool needs_name(const registration::RegistrationConfig& registered,
                const std::optional<settings::Config>& name) {
  if (!registered.organization() || !name) return false;
  return registered.config_name() || !std::holds_alternative<settings::SingleConfig>(*name);
}

}  // namespace

Task<> SettingsSync::sync_registration_state() {
  if (state_.is_frozen) {
    LOG_INFO("Deferring sync registration state due to active freeze");
    co_return;
  }
  auto settings = state_.settings();
  enrolment_.follow_settings();
  if (!state_.is<registration::NewInProgress>()) co_await register_anew(settings);
  if (before_) {
    LOG_INFO("User Settings Changed: {}", settings::diff_string(*before_, *settings));
  } else {
    LOG_INFO("New User Settings");
  }
  follow_api_hosts(*settings);
  co_await follow_tunnel_protocol(settings);
  before_ = settings;
}

Task<> SettingsSync::try_again() {
  next_try_ = async::never;
  if (!state_.is_frozen && !state_.is<registration::NewInProgress>())
    co_await register_anew(state_.settings());
}

// An enrolment that has failed is followed up by Enrolment.
Task<> SettingsSync::on_registration_changed() {
  const bool is_enrolling = state_.is<registration::NewInProgress>();
  const bool was_enrolling = std::exchange(was_enrolling_, is_enrolling);
  if (was_enrolling && state_.any_registration()) co_await sync_registration_state();
}

Task<> SettingsSync::register_anew(settings::SharedConfiguration settings) {
  next_try_ = async::never;
  if (settings->config_name) missing_policy_counts_at_ = {};
  auto old = state_.any_registration();
  auto reason = why_out_of_date(old, *settings);
  if (!reason) {
    if (old && needs_name(old->config, settings->config_name))
      co_await active_.update_config_name(*settings->config_name);
    co_return;
  }
  if (old && old->config.organization() && co_await awaits_policy(settings)) {
    LOG_INFO("Keeping the registration, as the managed policy file has no effect yet")
        .with("reason", *reason);
    co_return;
  }
  if (auto chance = old ? co_await enrolment_.next_chance() : async::Instant();
      chance > async::now()) {
    LOG_INFO("Keeping the registration, as its successor has to wait").with("reason", *reason);
    next_try_ = chance;
    co_return;
  }
  LOG_DEBUG("Registration is detected as out of date. Attempting to re-register with new settings")
      .with("invalidated_reason", *reason)
      .with("old_reg", state_.registration.value());
  if (old && !co_await give_up(old, *reason)) {
    next_try_ = async::after(until_keychain_is_tried_again);
    co_return;
  }
  if (!old && !state_.awaits_stored() && has_left_organization())
    co_await active_.leave_organization();
  co_await enrolment_.enrol_with_service_token();
}

// Whether there is a managed policy of which these settings know nothing: its administrator has
// mistyped something, or has just corrected it. What the settings lack then is nobody's decision.
// While the file is being replaced, it may be missing for a moment.
Task<bool> SettingsSync::awaits_policy(settings::SharedConfiguration settings) {
  if (settings->config_name) co_return false;
  auto policy = co_await settings_manager::read_policy_file(managed_policy::get_mdm_path());
  if (policy && !*policy) {
    if (missing_policy_counts_at_ == async::never)
      missing_policy_counts_at_ = async::after(until_missing_policy_counts);
    if (missing_policy_counts_at_ <= async::now()) co_return false;
    next_try_ = missing_policy_counts_at_;
    co_return true;
  }
  missing_policy_counts_at_ = async::never;
  next_try_ = async::after(until_policy_is_read_again);
  co_return true;
}

Task<bool> SettingsSync::give_up(SharedRegistration old, RegistrationInvalidatedReason reason) {
  bool is_kept = may_return(*old) && reason == RegistrationInvalidatedReason::AccountMismatch;
  // After a switch the registration is parked already, after a change of the policy it is not.
  if (is_kept && !co_await is_slot_taken(state_.storage, old) &&
      !co_await park(state_.storage, old))
    co_return false;
  co_await active_.force_new_registration(reason);
  if (is_kept) co_return true;
  co_await device_deletions_.request(old->secrets);
  co_await state_.storage.delete_by_id(old->secrets.registration_id);
  co_return true;
}

// Whether the user's preferences may still name an organisation that the device has left: they keep
// it while a policy names it too. After a change of the environment the user signs in to the same
// organisation there, so the name stays.
bool SettingsSync::has_left_organization() const {
  const auto state = state_.registration.value();
  const auto* missing = std::get_if<registration::Missing>(&state);
  const auto* why = missing ? std::get_if<registration::Invalidated>(&missing->reason) : nullptr;
  return why && why->reason != RegistrationInvalidatedReason::ComplianceEnvironmentMismatch;
}

// Whether the user may switch back to the organisation of this registration.
bool SettingsSync::may_return(const registration::Registration& old) const {
  auto organization = old.config.organization();
  if (!organization) return false;
  std::vector<settings::Organization> offered;
  for (const auto& [name, its] : state_.manager.mdm_configs().value()) offered.push_back(its);
  LOG_INFO("mdm configs in update_settings").with("orgs_in_mdm_configs", offered);
  return std::ranges::count(offered, *organization) > 0;
}

// A registration that is kept without its policy stays in the environment that this has named.
void SettingsSync::follow_api_hosts(GlobalConfiguration settings) const {
  const auto active = state_.any_registration();
  if (active && active->config.organization())
    settings.compliance_environment = active->secrets.compliance_environment;
  api_hosts::EndpointManager::get().update_from_settings(settings);
}

// Rotates the keys for another tunnel protocol, also when a change has been taken back: the
// registration fits again then, but the service may have the key of the rotation in between.
Task<> SettingsSync::follow_tunnel_protocol(settings::SharedConfiguration settings) {
  auto active = state_.any_registration();
  auto protocol = settings->vayl_tunnel_protocol;
  bool has_changed = before_ && before_->vayl_tunnel_protocol != protocol;
  if (!active || (!has_changed && active->config.tunnel_key_data.tunnel_type == protocol))
    co_return;
  auto keys = registration::RegistrationTunnelKeys::for_protocol(protocol);
  LOG_INFO("New user settings modify the tunnel protocol, rotating keys")
      .with("new_settings.vayl_tunnel_protocol", protocol)
      .with("new_key_data", record::to_debug(keys));
  co_await rotation_.spawn(*active, keys);
}

}  // namespace actor_configuration
