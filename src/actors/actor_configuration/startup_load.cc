#include "actor_configuration/startup_load.h"

#include "actor_configuration/subjects.h"
#include "api_endpoints/network_defaults.h"
#include "api_endpoints/registration_upkeep.h"
#include "api_transport/direct_fetch.h"
#include "async/blocking.h"
#include "error/try.h"
#include "events/log.h"
#include "managed_policy/policy_file.h"
#include "settings/field_name.h"
#include "settings/global_configuration.h"
#include "settings_manager/local_policy.h"
#include "settings_manager/mutators.h"
#include "vayl_storage/config_file.h"

namespace actor_configuration {

using namespace std::chrono_literals;
using api_endpoints::ApiEndpoint;
using api_endpoints::DefaultNetworkSettingsRequest;
using registration::Registration;
using vayl_storage::StorageError;
using enum StorageError::Kind;
using Loaded = vayl_storage::Result<Registration>;

namespace {

constexpr auto account_mismatch = registration::RegistrationInvalidatedReason::AccountMismatch;
constexpr auto policy_patience = 15s;
constexpr auto load_patience = 5min;
constexpr std::uint64_t seconds_for_portal = 180;
// Without the config the device cannot connect, and the firewall may hold all else back.
const api_request::RetryPolicy until_answered = api_request::Custom{
    .backoff = backoff::Exponential{.min_delay = 2s, .max_delay = 1min, .jitter = true},
    .max_rate_limit_attempts = std::numeric_limits<std::uint8_t>::max()};

// ---- Finding the registration ----

// False also while the system is still writing the file.
Task<bool> can_read_mdm_file() {
  auto policy = co_await settings_manager::read_policy_file(managed_policy::get_mdm_path());
  co_return policy && *policy;
}

Task<> wait_for_mdm_file() {
  auto began = async::now();
  while (!co_await can_read_mdm_file()) co_await async::sleep(500ms);
  LOG_INFO("Detected MDM file after {}ms", (async::now() - began) / 1ms);
}

// After a reboot the system writes the file anew, and may be later with that than this daemon. A
// file that cannot be read in the end is there all the same: its administrator may have mistyped
// something.
Task<bool> mdm_file_appears() {
  if (co_await can_read_mdm_file()) co_return true;
  LOG_INFO(
      "Registration indicates VAYL was MDM controlled prior to service restart. Waiting the 1.5x "
      "debounce duration for macOS to generate Managed Preferences");
  std::ignore = co_await async::timeout(policy_patience, wait_for_mdm_file());
  co_return managed_policy::mdm_file_exists();
}

// The lost file knew for which managed configuration the registration was made, and the settings
// have begun with the first. If that belongs to another organisation, this chooses one of the
// registration's own organisation.
std::optional<settings::Config> own_config_name(const State& state,
                                                const registration::RegistrationConfig& config) {
  auto organization = config.organization();
  if (!organization || organization == state.settings()->organization) return config.config_name();
  for (const auto& [name, its] : state.manager.mdm_configs().value()) {
    if (its == *organization) return name;
  }
  return config.config_name();
}

// Joins the secrets with the config in the device API's answer. Refuses the config of another
// registration: once stored, it would make the next start erase the secrets.
Loaded complete(const State& state, vayl_storage::SecretsWithoutConfig found,
                api_endpoints::VaylRegistrationResponse response) {
  auto config = std::move(response).into_registration_config(found.config_name);
  if (!config) {
    LOG_WARN("Failed to parse registration config from API response").with("err", config.error());
    return vayl_storage::fail(ApiFetchFailed, config.error());
  }
  if (config->registration_id != found.secrets.registration_id)
    return vayl_storage::fail(ApiFetchFailed, "the answer is about another registration");
  config->stored_config_name = own_config_name(state, *config);
  return Registration::new_from_components(std::move(found.secrets), *std::move(config));
}

// The API actor does not exist yet.
Task<Loaded> fetch_and_persist_registration_config(const State* state,
                                                   vayl_storage::SecretsWithoutConfig found) {
  LOG_INFO("Local config file missing or corrupted, fetching from API")
      .with("registration_id", found.secrets.registration_id);
  auto response = co_await api_transport::fetch_registration_config(
      {api_session::SecretsOnlySessionContext::from_secrets(found.secrets),
       state->alternate_network});
  if (!response) {
    bool has_no_client =
        std::holds_alternative<api_transport::ClientCreationError>(response.error());
    LOG_WARN("Failed to {}",
             has_no_client ? "create API client" : "fetch registration config from API")
        .with("err", response.error());
    co_return vayl_storage::fail(ApiFetchFailed, response.error());
  }
  auto completed = CO_TRY(complete(*state, std::move(found), *std::move(response)));
  if (auto written = co_await state->storage.persist_config(completed.config); !written)
    LOG_WARN("Failed to persist recovered registration config to disk")
        .with("err", written.error());
  co_return completed;
}

Task<Loaded> load(Subjects* subjects) {
  State& state = subjects->state;
  auto name = state.settings()->config_name;
  bool is_pre_login = name && std::holds_alternative<settings::PreLoginConfig>(*name);
  auto loaded = co_await state.storage.load(
      std::nullopt, name,
      is_pre_login ? vayl_storage::RegistrationKind::PreLogin : state.registration_kind());
  if (loaded) co_return loaded;
  if (const auto& found = loaded.error().found) {
    auto fetched = co_await fetch_and_persist_registration_config(&state, *found);
    if (!fetched) state.awaits_config = found;
    co_return fetched;
  }
  if (loaded.error().kind == RegistrationMismatch)
    co_await subjects->active.force_new_registration(account_mismatch);
  co_return loaded;
}

// Returns the registration, unless it was made under a managed policy that is gone. Then it is
// deleted.
Task<Loaded> verify(Subjects* subjects, Registration loaded) {
  const auto& config = loaded.config;
  if (!config.config_name() || co_await mdm_file_appears()) co_return loaded;
  LOG_WARN(
      "MDM configuration file not found. Invalidating cached registration as MDM configuration "
      "cannot be verified.")
      .with("registration_id", config.registration_id)
      .with("config_name", config.config_name())
      .with("organization", config.organization())
      .with("account", record::to_debug(config.account));
  co_await subjects->device_deletions.request(loaded.secrets);
  co_await subjects->state.storage.delete_by_id(config.registration_id);
  co_await subjects->active.force_new_registration(account_mismatch);
  co_return std::unexpected(StorageError{NotFound});
}

// ---- While it is loading ----

// Has the settings be what they were with the registration, so that the device stays protected by
// its organisation's policy. While that is lost, nobody leaves an organisation, and there are some
// minutes to log in to a captive portal: behind one, the policy could not be fetched again.
Task<> apply_stored_policy(State* state) {
  auto config = co_await async::blocking(vayl_storage::read_config_file);
  const auto& secrets = state->awaits_config;
  const bool is_organizations = secrets ? secrets->secrets.registration_id.is_team()
                                        : state->settings()->organization.has_value();
  std::optional<settings::NetworkPolicySettings> policy;
  if (config) {
    policy = config->policy;
    require(co_await state->manager.upgrade_user_prefs(config->organization()));
  } else if (is_organizations) {
    policy.emplace().captive_portal = seconds_for_portal;
    policy->allowed_to_leave = false;
  }
  require(co_await state->manager.update_api(std::move(policy)));
}

// ---- Going on with it ----

// The settings would end a registration of another organisation than the preferences name. Only a
// damaged file has such preferences, or a sign-in that has failed while the registration was
// loading.
Task<> correct_organization(const State* state, std::optional<settings::Organization> registered) {
  auto sources = state->manager.sources().value();
  auto source = sources.find(settings::FieldName::Organization);
  if (source == sources.end() || source->second != settings::SettingsSource::UserSet ||
      state->settings()->organization == registered)
    co_return;
  LOG_WARN("The preferences name another organization than the registration")
      .with("organization", state->settings()->organization)
      .with("registered", registered);
  require(co_await state->manager.update_user_prefs_with(
      registered ? settings_manager::set_organization(*std::move(registered))
                 : settings_manager::keep_only_switch()));
}

Task<> bring_into_force(State* state, SharedRegistration registration) {
  const auto& manager = state->manager;
  const auto& config = registration->config;
  auto organization = config.organization();
  if (config.config_name()) {
    co_await manager.update_local_policy(config.config_name());
  } else if (!organization) {
    require(co_await manager.build_consumer_overrides(), "Unable to build ConsumerOverrides");
  }
  require(co_await manager.upgrade_user_prefs(organization),
          "Unable to modify UserOverrides with registered_org");
  co_await correct_organization(state, organization);
  if (organization)
    require(co_await manager.clear_consumer_overrides(), "Unable to clear ConsumerOverrides");
  state->registration.send(registration::Registered{registration});
  require(co_await manager.update_api(config.policy));
}

Task<IpcResponse> on_network_defaults(const State* state,
                                      Answered<DefaultNetworkSettingsRequest> answered) {
  if (!answered.result) co_return IpcStatus::of(answered.result.error());
  require(co_await state->manager.update_network_defaults(*std::move(answered.result)),
          "Failed to update network defaults");
  co_return IpcStatus::Success;
}

// Without a registration either host may be the one that can be reached.
Task<> ask_for_network_defaults(Subjects* subjects) {
  const State* state = &subjects->state;
  auto active = state->any_registration();
  for (auto endpoint : {ApiEndpoint::Consumer, ApiEndpoint::Gatefold}) {
    if (active && active->config.organization().has_value() != (endpoint == ApiEndpoint::Gatefold))
      continue;
    subjects->api.spawn(DefaultNetworkSettingsRequest{endpoint}, [state](auto answered) {
      return on_network_defaults(state, std::move(answered));
    });
  }
  require(
      co_await state->manager.update_network_defaults(api_endpoints::initial_network_defaults()),
      "Failed to update initial network defaults");
}

Task<> begin_first_refresh(Subjects* subjects) {
  State& state = subjects->state;
  auto active = state.any_registration();
  if (!active) co_return;
  if (!state.is_frozen) state.registration.send(registration::RefreshInProgress{active});
  subjects->fetch.flush();
  if (!state.get_session_details_for_gf()) co_return;
  if (!active->secrets.override_codes) co_await subjects->rotation.renew();  // its answer has them
  co_await subjects->description.send(std::nullopt);
  subjects->posture.fetch_rules();
}

// ---- When only its secrets were found ----

Task<IpcResponse> on_missing_config(Subjects* subjects, Answered<MissingConfigRequest> answered) {
  State& state = subjects->state;
  auto found = state.awaits_config;
  if (!found || state.is<registration::NewInProgress>()) co_return IpcStatus::RegistrationExists;
  if (!answered.result) {
    const auto& error = answered.result.error();
    if (auto reason = invalidation_in(error)) {
      state.awaits_config.reset();
      co_await subjects->active.handle_invalidated(found->secrets, found->config_name, *reason);
      co_await subjects->sync.sync_registration_state();
    }
    co_return IpcStatus::of(error);
  }
  auto completed = complete(state, *found, *std::move(answered.result));
  if (!completed) co_return IpcStatus::InvalidApiResponse;
  state.awaits_config.reset();
  auto verified = co_await verify(subjects, *std::move(completed));
  if (!verified) co_return IpcStatus::MissingRegistration;
  co_await bring_into_force(&state, std::make_shared<const Registration>(*verified));
  const auto status = co_await subjects->active.take_answer(*std::move(verified));
  // The settings may have changed while there was no registration to compare them with.
  co_await subjects->sync.sync_registration_state();
  co_return status;
}

}  // namespace

Task<> StartupLoad::begin() {
  co_await read();
  co_await ask_for_network_defaults(subjects_);
  co_await subjects_->sync.sync_registration_state();
  co_await subjects_->virtual_networks.start();
  co_await begin_first_refresh(subjects_);
  fetch_missing_config();
}

Task<> StartupLoad::read() {
  State& state = subjects_->state;
  const bool was_silent = state.keychain_is_silent;
  auto loaded = co_await load(subjects_);
  state.keychain_is_silent = !loaded && loaded.error().is_silence();
  state.is_unread_deleted = state.keychain_is_silent && co_await state.storage.is_unread_deleted();
  next_read_ = state.keychain_is_silent ? async::after(*pauses_.next()) : async::never;
  // If only the registration's own item cannot be read, there may never be an answer. After a while
  // the device is without a registration then, and can enrol again, by itself or when its user has
  // signed in: the firewall would keep the page for that out of reach while the switch is locked.
  state.is_unreadable = state.keychain_is_silent && state.is_overdue &&
                        (state.is_unreadable || co_await state.storage.can_store());
  if (state.keychain_is_silent && was_silent) co_return publish_loading();
  if (!state.keychain_is_silent) co_await subjects_->device_deletions.request_all();
  if (loaded) loaded = co_await verify(subjects_, *std::move(loaded));
  if (loaded) {
    co_await bring_into_force(&state, std::make_shared<const Registration>(*std::move(loaded)));
    co_return;
  }
  LOG_WARN("Failed to load Registration").with("error", loaded.error());
  state.is_overdue = false;
  patience_end_ = state.is_loading() ? async::after(load_patience) : async::never;
  if (state.is_loading()) {
    co_await apply_stored_policy(&state);
  } else {
    require(co_await state.manager.update_api(std::nullopt));
    // Not after other failures: the registration may be read later, and must find settings that
    // fit.
    if (loaded.error().is_absence()) co_await subjects_->active.leave_organization();
  }
  publish_loading();
}

// Tells the other actors whether a registration is loading, and whether that is overdue.
void StartupLoad::publish_loading() {
  State& state = subjects_->state;
  const auto told = state.registration.value();
  const bool is_overdue = state.is_loading() && state.is_overdue;
  if (told.is_loading() == state.is_loading() && told.is_overdue() == is_overdue) return;
  if (const auto* missing = std::get_if<registration::Missing>(&told)) {
    state.send_missing(missing->reason);
  } else if (state.is<registration::NewInProgress>()) {
    state.send_new_in_progress();
  }
}

void StartupLoad::lose_patience() {
  patience_end_ = async::never;
  if (!subjects_->state.is_loading()) return;
  subjects_->state.is_overdue = true;
  if (subjects_->state.keychain_is_silent) next_read_ = async::now();  // may end the loading
  LOG_WARN("The stored registration cannot be read, so the device goes on without it")
      .with("is_switch_locked", subjects_->state.settings()->switch_locked);
  publish_loading();
}

Task<> StartupLoad::go_on() {
  if (patience_end_ <= async::now()) lose_patience();
  if (next_search_ <= async::now()) fetch_missing_config();
  if (next_read_ <= async::now()) co_await read_again();
}

// Somebody who signs in meanwhile replaces the stored registration, whatever that is.
Task<> StartupLoad::read_again() {
  State& state = subjects_->state;
  if (!state.keychain_is_silent) {
    next_read_ = async::never;
    co_await subjects_->device_deletions.request_all();
  } else if (!state.is<registration::Missing>()) {
    next_read_ = async::after(*pauses_.next());
  } else {
    co_await read();
    if (state.keychain_is_silent) co_return;
    LOG_INFO("The keychain has answered").with("registration", state.registration.value());
    co_await subjects_->sync.sync_registration_state();
    co_await subjects_->virtual_networks.registration_updated();
    co_await begin_first_refresh(subjects_);
    fetch_missing_config();
  }
}

void StartupLoad::fetch_missing_config() {
  next_search_ = async::never;
  const auto& found = subjects_->state.awaits_config;
  if (!found) return;
  auto request = MissingConfigRequest::from_secrets(found->secrets, found->config_name);
  request.retry_policy = until_answered;
  subjects_->api.spawn(std::move(request), [this, number = ++searches_](auto answered) {
    return end_search(number, std::move(answered));
  });
}

// No retry helps, for example, where the hardware key cannot be used before a user has logged in.
Task<IpcResponse> StartupLoad::end_search(int number, Answered<MissingConfigRequest> answered) {
  auto response = co_await on_missing_config(subjects_, std::move(answered));
  if (subjects_->state.awaits_config && number == searches_) next_search_ = async::after(1min);
  co_return response;
}

// The secrets of a registration without config have been overwritten when another is in force.
Task<> StartupLoad::on_registration_changed() {
  State& state = subjects_->state;
  const bool was_enrolling = std::exchange(is_enrolling_, state.is<registration::NewInProgress>());
  if (state.any_registration()) {
    state.keychain_is_silent = state.is_unread_deleted = false;
    patience_end_ = async::never;
    const auto found = std::exchange(state.awaits_config, nullptr);
    if (found && !state.is_active(found->secrets.registration_id))
      co_await subjects_->device_deletions.request(found->secrets);
  } else if (was_enrolling && !is_enrolling_) {
    fetch_missing_config();
  }
}

}  // namespace actor_configuration
