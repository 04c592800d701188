/*
 * Switches the Mac between the configurations of its policy file, and deletes stored registrations
 * whose organisation the policy no longer offers. A client's request is checked against the policy
 * and then either completed at once or, if a registration for the new organisation is parked, sent
 * on to the API for its config. The answer resumes the switch, which parks the registration in
 * force and activates the other. A counter shared by both halves makes an answer to an outdated
 * switch end without effect. Changes of the policy file enter separately and only delete.
 */
#include "actor_configuration/managed_configurations.h"

#include "actor_configuration/parking.h"
#include "device_info/device_info.h"
#include "device_info/identity.h"
#include "error/try.h"
#include "events/log.h"
#include "managed_policy/policy_file.h"
#include "settings/global_configuration.h"
#include "settings_manager/local_policy.h"
#include "vayl_ipc/transient_update.h"

namespace actor_configuration {

using api_endpoints::VaylRegistrationResponseSecrets;
using registration::Registration;
using registration::RegistrationConfig;
using settings::Config;
using settings::Organization;
using vayl_storage::RegistrationCacheType;

namespace {

// A file that cannot be read and a configuration that is not there both give nullopt, so callers
// treat them alike.
Task<std::optional<managed_policy::LocalPolicySettings>> read_policy(std::optional<Config> name) {
  auto policy = co_await settings_manager::read_local_policy(managed_policy::get_mdm_path(), name);
  co_return policy ? *std::move(policy) : std::nullopt;
}

// False also if nobody can say, because the file cannot be read, or its configurations lack a name.
Task<bool> is_without_organizations() {
  auto policy = co_await settings_manager::read_policy_file(managed_policy::get_mdm_path());
  if (!policy) co_return false;
  if (!*policy) co_return true;
  // A file without a policy counts as having no organisations, an empty policy does not, and a
  // policy with contents does if no configuration can be enumerated from it.
  co_return !(**policy).empty() && managed_policy::enumerate_mdm_configs(**policy).empty();
}

}  // namespace

ManagedConfigurations::ManagedConfigurations(State& state, ApiRequests& api,
                                             ActiveRegistration& active,
                                             DeviceDeletions& device_deletions, bus::Inbox& inbox)
    : state_(state), api_(api), active_(active), device_deletions_(device_deletions) {
  serve(inbox, this, &ManagedConfigurations::on_set_configuration);
}

// ---- Beginning a switch ----

Served ManagedConfigurations::on_set_configuration(
    ConfigRequest<request::SetMDMConfiguration> message) {
  CO_TRY(state_.ensure_not_frozen());
  // Nobody knows yet whose registration would have to be parked.
  if (state_.is_loading()) co_return IpcStatus::StorageError;
  const Config& name = message.request.value;
  if (!std::holds_alternative<settings::NamedConfig>(name)) {
    LOG_ERROR("Given config_name is not a MDM configuration").with("config_name", name);
    co_return IpcStatus::NotFound;
  }
  LOG_INFO("Set current MDM configuration").with("config_name", name);
  // NotFound stands unless find() succeeds. The update is sent in either case, so clients hear of
  // the configurations even after a failed switch.
  Outcome<StateRequestOutcome> outcome = std::unexpected(IpcStatus::NotFound);
  if (auto found = co_await find(name)) outcome = co_await switch_to(found->first, found->second);
  co_await send_transient_update(vayl_ipc::update::LocalPolicyConfigurationsUpdated{});
  co_return outcome;
}

// The list follows the file only after a while, so both must have it.
Task<std::optional<settings_manager::MdmConfig>> ManagedConfigurations::find(Config name) const {
  auto offered = state_.manager.mdm_configs().value();
  if (std::ranges::count(offered, name, &settings_manager::MdmConfig::first) == 0) {
    LOG_INFO("No mdm configuration exists for given config_name.").with("config_name", name);
  } else if (auto policy = co_await read_policy(name); !policy) {
    LOG_INFO("No mdm configuration exists in the local policy for a given config_name.")
        .with("config_name", name);
  } else if (!policy->config_name || !policy->organization) {
    LOG_INFO("Configuration is missing required fields display_name and/or organization")
        .with("config_name", name);
  } else {
    // Name and organisation are returned as the file has them now, not as the offered list has
    // them.
    co_return settings_manager::MdmConfig(*policy->config_name, *policy->organization);
  }
  co_return std::nullopt;
}

Served ManagedConfigurations::switch_to(Config name, Organization organization) {
  // Counted before anything else, so that choosing the configuration already in force also cancels
  // a switch that is still waiting for the API.
  const std::uint64_t number = ++switches_;
  auto current = state_.settings();
  // Without a registration, goes on also for the configuration in force: its organisation's
  // registration may be parked, because a restart forgets a switch to an organisation that the Mac
  // has not joined.
  if (current->config_name == name && !state_.is<registration::Missing>()) {
    LOG_INFO("Config to switch to is the same as current config. Returning...");
    co_return IpcStatus::Success;
  }
  if (!co_await state_.manager.set_operation_mode_final_override(std::nullopt))
    LOG_WARN("Failed to clear operation mode override during MDM config switch");
  // Has to come before the policy or the registration changes, because the audit entry reads the
  // configuration and account being left from the current state.
  co_await audit(name, organization);

  // Without a current configuration or organisation there is nothing to park or rename, and the
  // new policy alone decides what follows.
  if (!current->config_name || !current->organization) {
    LOG_INFO("No current org exists (in consumer mode?). Only updating local policy");
    co_await state_.manager.update_local_policy(name);
    co_return IpcStatus::Success;
  }
  LOG_INFO("Switching to configuration")
      .with("current_config_name", *current->config_name)
      .with("current_org", *current->organization)
      .with("config_name", name)
      .with("new_org", organization);

  // A registration belongs to an organisation and not to one of its configurations, so within the
  // same organisation it is kept and only its config's name changes.
  if (state_.any_registration() && current->organization == organization) {
    LOG_INFO("Switching to configuration within the same organization.");
    co_await active_.update_config_name(name);
  } else if (auto parked = co_await state_.storage.get_reg_secrets_for_org(
                 organization, state_.registration_kind())) {
    LOG_INFO("Completed getting org secrets for new org: {}", organization);
    LOG_INFO("Started GetConfigToSwitchRegistrationRequest")
        .with("registration_id", parked->registration_id);
    // Neither the registration nor the policy has been touched yet, so the Mac stays with the
    // current organisation until the answer comes. The callback takes the number along to notice a
    // later switch.
    co_return api_.call(Request::from_secrets(*parked, name),
                        [this, parked, number](auto answered) {
                          return on_fetched(std::move(answered), *parked, number);
                        });
  } else {
    // Parking comes before the policy is updated, because park_active() goes by the organisation
    // in the settings. If it fails, the switch ends with the old policy still in force.
    if (!co_await park_active()) co_return IpcStatus::StorageError;
    LOG_INFO("No secrets for requested org. Only updating local policy")
        .with("new_org", organization);
  }
  co_await state_.manager.update_local_policy(name);
  co_return IpcStatus::Success;
}

Task<> ManagedConfigurations::audit(Config name, Organization organization) const {
  auto serial_number = co_await device_info::get_serial_number();
  auto active = state_.any_registration();
  auto current = state_.settings()->config_name;
  LOG_INFO_TO("structlog", "User switched the managed configuration")
      .with("event", "SetMdmConfigV0")
      .with("account_id_switch_from", active ? active->config.account.id().to_text() : "")
      .with("account_name_switch_from",
            active ? active->config.account.organization().value_or("") : "")
      .with("account_name_switch_to", organization.name)
      .with("config_switch_from", current ? current->to_audit_log_string() : "")
      .with("config_switch_to", name.to_audit_log_string())
      .with("hostname", device_info::get_device_name().value_or(""))
      .with("serial_number", serial_number.value_or(""));
}

// ---- Finishing it ----

Task<IpcResponse> ManagedConfigurations::on_fetched(Answered<Request> answered,
                                                    registration::RegistrationSecrets parked,
                                                    std::uint64_t number) {
  const auto& name = answered.request->config;
  // If switch 4 waits for the API and the user chooses again, switches_ is 5 when the answer
  // arrives. 4 != 5, so the answer is dropped and the later choice stands.
  if (number != switches_) {
    LOG_INFO("Ending a switch, as another configuration was chosen meanwhile")
        .with("config_name", name);
    co_return IpcStatus::of(api_request::Cancelled());
  }
  if (!answered.result) {
    auto reason = invalidation_in(answered.result.error());
    // An error that does not say the parked registration is invalid, such as a failed connection,
    // ends the switch and leaves everything as it was.
    if (!reason) co_return IpcStatus::of(answered.result.error());
    // If this fails, the switch goes on as if no registration had been parked.
    if (!co_await park_active()) co_return IpcStatus::StorageError;
    co_await active_.handle_invalidated(parked, name, *reason);
    co_return IpcStatus::Success;
  }
  // Has to be read before the next line, which moves the result away.
  auto fetched = VaylRegistrationResponseSecrets::from_response(*answered.result);
  auto config = std::move(*answered.result).into_registration_config(name);
  if (!config) {
    LOG_WARN("Failed to convert API response to RegistrationConfig for org switch")
        .with("err", config.error());
    co_return IpcStatus::InvalidApiResponse;
  }
  co_return co_await switch_registration(*std::move(config), std::move(fetched));
}

Task<IpcStatus> ManagedConfigurations::switch_registration(
    RegistrationConfig config, VaylRegistrationResponseSecrets fetched) {
  auto organization = config.organization();
  LOG_INFO("Running switch_registration")
      .with("org", organization)
      .with("config_name", config.config_name());
  if (!organization) {
    LOG_ERROR("Received registration config without valid organization");
    co_return IpcStatus::ApiErrorInvalidRegistration;
  }
  // Done before the registration in force is parked, so a mismatch is found while there is still
  // nothing to undo.
  auto registration = co_await recreate_registration(*organization, std::move(config));
  if (!registration) co_return IpcStatus::RegistrationMismatch;
  // The registration is put together from the stored secrets and the fetched config, so the
  // override codes that came with the answer have to be added here.
  fetched.apply_override_codes(registration->secrets);

  // Kept from before the parking, so that a failed activation can return to it. If there was no
  // registration, there is nothing to restore.
  auto old = state_.any_registration();
  bool same_organization = state_.settings()->organization == organization;
  if (!same_organization && !co_await park_active()) co_return IpcStatus::StorageError;
  auto status = co_await active_.activate_parked(*std::move(registration));
  if (status == IpcStatus::Success) {
    LOG_INFO("Switched registration")
        .with("new_org", *organization)
        .with("same_organization", same_organization);
  } else if (old) {
    co_await active_.restore(old);
  }
  co_return status;
}

// Reads secrets and policy again, as both may have changed while the API was asked. If the
// organisation has meanwhile been given another registration, the ids differ and the fetched
// config is not joined to the wrong secrets.
Task<std::optional<Registration>> ManagedConfigurations::recreate_registration(
    Organization organization, RegistrationConfig config) const {
  auto secrets =
      co_await state_.storage.get_reg_secrets_for_org(organization, state_.registration_kind());
  if (!secrets) {
    LOG_ERROR("error getting registration secrets for org: {}", organization)
        .with("e", secrets.error());
  } else if (auto policy = co_await read_policy(config.config_name()); !policy) {
    LOG_INFO("No mdm configuration exists for given organization config")
        .with("org", organization)
        .with("config_name", config.config_name());
  } else if (policy->organization != organization) {
    LOG_INFO("No mdm configuration exists for given organization: {}", organization);
  } else if (secrets->registration_id == config.registration_id) {
    co_return Registration::new_from_components(*std::move(secrets), std::move(config));
  }
  co_return std::nullopt;
}

Task<bool> ManagedConfigurations::park_active() const {
  auto organization = state_.settings()->organization;
  // Having nothing to park counts as success: there is no organisation, or the registration is not
  // that of the organisation in the settings. False therefore means that storing failed, and
  // callers stop the switch.
  if (!organization || !state_.registration.value().matches_org(*organization)) co_return true;
  co_return co_await park(state_.storage, state_.any_registration());
}

// ---- When the policy changes ----

Task<> ManagedConfigurations::handle_mdm_configs_changed() {
  if (state_.is_frozen) {
    LOG_INFO("Deferring mdm configs changed due to active freeze");
    co_return;
  }
  auto offered = state_.manager.mdm_configs().value();
  // An empty list alone is no proof, as the file may be unreadable for the moment. Stored
  // registrations are deleted on an empty list only if the file itself confirms it.
  if (!offered.empty() || co_await is_without_organizations())
    co_await delete_all_but(std::move(offered));
  co_await send_transient_update(vayl_ipc::update::LocalPolicyConfigurationsUpdated{});
}

Task<> ManagedConfigurations::delete_all_but(settings_manager::MdmConfigs offered) const {
  auto is_gone = [&](const Organization& one) {
    // Only the organisation counts. If two configurations name acme and one is removed, the count
    // is still 1 and acme's registrations stay.
    return std::ranges::count(offered, one, &settings_manager::MdmConfig::second) == 0;
  };
  const auto& storage = state_.storage;
  auto active_user = co_await storage.get_active_user_from_cache();
  auto users = co_await storage.enumerate_orgs_from_cache();
  // If the cache cannot be enumerated, the loop runs over an empty map and nothing is deleted.
  for (const auto& [user, known] : users.value_or(vayl_storage::RegistrationsByUser())) {
    // The active user's own active registration is left alone here, even if its organisation is
    // gone.
    if (known.active_org && is_gone(*known.active_org) && user != active_user) {
      co_await device_deletions_.request_stored(*known.active_org, user.name,
                                                RegistrationCacheType::Active);
      // All accounts share one file, which is that of the registration in force or loading, if
      // there is one.
      if (!state_.any_registration() && !state_.is_loading())
        co_await storage.delete_registration_config(user.name);
    }
    // Parked registrations are checked for each user, the active one included.
    for (const auto& organization : known.cached_orgs) {
      if (is_gone(organization))
        co_await device_deletions_.request_stored(organization, user.name,
                                                  RegistrationCacheType::Cached);
    }
  }
}

}  // namespace actor_configuration
