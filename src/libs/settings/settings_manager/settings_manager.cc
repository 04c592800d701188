#include "settings_manager/settings_manager.h"

#include "async/spawn.h"
#include "events/log.h"
#include "events/span.h"
#include "managed_policy/policy_file.h"
#include "record/describe.h"
#include "settings/global_configuration.h"
#include "settings_manager/layer_manager.h"
#include "settings_manager/local_policy.h"
#include "settings_manager/mutators.h"

namespace settings_manager {
namespace {

using async::Duration;
using async::Task;
using settings::EndTime;
using settings::LanAllowType;
using std::chrono::floor;
using std::chrono::seconds;

Task<> run(std::unique_ptr<LayerManager> layers) { co_await layers->run(); }

Task<Answer> reset_to_organization(LayerSender layers,
                                   std::optional<settings::Organization> organization) {
  Answer preferences = co_await send_and_await_update(
      layers, update::UserOverrides{start_anew(std::move(organization))});
  Answer consumer =
      co_await send_and_await_update(layers, update::ConsumerOverrides{unset_consumer_overrides()});
  co_return preferences ? consumer : preferences;
}

Task<> reread_local_policy(LayerSender layers, std::optional<settings::Config> name) {
  auto policy = co_await read_local_policy(managed_policy::get_mdm_path(), name);
  if (!policy) {
    LOG_WARN("Unable to refresh local policy from file").with("error", policy.error());
    co_return;
  }
  LOG_INFO("read local policy for config_name: {}, policy: {}", record::to_debug(name),
           record::to_debug(*policy));
  if (!co_await send_and_await_update(layers, update::LocalPolicy{*std::move(policy)})) {
    LOG_ERROR("Unable to apply local policy").with("config_name", record::to_debug(name));
  }
}

Task<Answer> suppress_policy(LayerSender layers, std::optional<Duration> duration) {
  SPAN_DEBUG(span, "set_admin_override_until").with("duration", duration);
  co_return co_await send_and_await_update(layers, update::SuppressPolicy{duration});
}

Task<Answer> override_doh_mss_clamp(LayerSender layers, std::optional<bool> enabled) {
  SPAN_DEBUG(span, "set_doh_mss_clamp_final_override").with("enabled", enabled);
  co_return co_await send_and_await_update(layers, update::DohMssClampOverride{enabled});
}

}  // namespace

// ---- Life ----

Task<VaylSettingsManager> VaylSettingsManager::start(std::optional<MdmConfig> selected) {
  auto layers = co_await LayerManager::load(std::move(selected));
  VaylSettingsManager manager(*layers);
  async::spawn("settings", run(std::move(layers))).detach();
  co_return manager;
}

VaylSettingsManager::VaylSettingsManager(LayerManager& layers)
    : layers_(layers.take_sender()),
      configuration_(layers.subscribe()),
      sources_(layers.sources()),
      mdm_configs_(layers.mdm_configs()),
      admin_override_until_(layers.subscribe_to_admin_override_until()),
      refresh_mdm_(layers.refresh_mdm()) {}

VaylSettingsManager::VaylSettingsManager(const VaylSettingsManager&) = default;
VaylSettingsManager::VaylSettingsManager(VaylSettingsManager&&) noexcept = default;
VaylSettingsManager& VaylSettingsManager::operator=(const VaylSettingsManager&) = default;
VaylSettingsManager& VaylSettingsManager::operator=(VaylSettingsManager&&) noexcept = default;
VaylSettingsManager::~VaylSettingsManager() = default;

// ---- The user's layers ----

Task<Answer> VaylSettingsManager::update_user_prefs_with(UserMutator mutator) const {
  return send_and_await_update(layers_, update::UserOverrides{std::move(mutator)});
}

Task<Answer> VaylSettingsManager::update_consumer_prefs_with(ConsumerMutator mutator) const {
  return send_and_await_update(layers_, update::ConsumerOverrides{std::move(mutator)});
}

Task<Answer> VaylSettingsManager::clear_consumer_overrides() const {
  return update_consumer_prefs_with(unset_consumer_overrides());
}

Task<Answer> VaylSettingsManager::build_consumer_overrides() const {
  return send_and_await_update(layers_, update::BuildConsumerOverrides());
}

Task<Answer> VaylSettingsManager::reset_settings_from_consumer(
    std::optional<settings::Organization> organization) const {
  return reset_to_organization(layers_, std::move(organization));
}

Task<Answer> VaylSettingsManager::upgrade_user_prefs(
    std::optional<settings::Organization> organization) const {
  bool has_organization = configuration_.value()->organization.has_value();
  return update_user_prefs_with(upgrade(has_organization ? std::nullopt : std::move(organization)));
}

// ---- The policies' layers ----

Task<Answer> VaylSettingsManager::update_api(
    std::optional<settings::NetworkPolicySettings> policy) const {
  return send_and_await_update(layers_, update::NetworkPolicy{std::move(policy)});
}

Task<Answer> VaylSettingsManager::update_network_defaults(
    settings::NetworkDefaults defaults) const {
  return send_and_await_update(layers_, update::NetworkDefaults{std::move(defaults)});
}

Task<> VaylSettingsManager::update_local_policy(std::optional<settings::Config> name) const {
  return reread_local_policy(layers_, std::move(name));
}

bool VaylSettingsManager::refresh_mdm() const {
  for (const auto& notifier : refresh_mdm_) notifier->notify_one();
  return !refresh_mdm_.empty();
}

// ---- Overrides ----

Task<Answer> VaylSettingsManager::pause(std::optional<Duration> duration) const {
  EndTime end;
  if (!duration) {
    LOG_INFO("Unpausing");
  } else if (*duration == Duration::zero()) {
    LOG_INFO("Pausing indefinitely");
    end = EndTime::indefinitely();
  } else {
    LOG_INFO("Pausing for {} seconds", floor<seconds>(*duration).count());
    end = EndTime::after(*duration);
  }
  return send_and_await_update(layers_, update::Pause{end});
}

Task<Answer> VaylSettingsManager::allow_lan_access(LanAllowType access) const {
  switch (access.kind()) {
    case LanAllowType::UntilReconnect:
      LOG_INFO("Allowing LAN access until reconnect");
      break;
    case LanAllowType::ForDuration:
      LOG_INFO("Allowing LAN access for {} seconds", floor<seconds>(access.duration()).count());
      break;
    case LanAllowType::NotAllowed:
      LOG_INFO("Disallowing LAN access");
  }
  return send_and_await_update(layers_, update::LanAccessOverride{access});
}

Task<Answer> VaylSettingsManager::set_admin_override_for(std::optional<Duration> duration) const {
  return suppress_policy(layers_, duration);
}

Task<Answer> VaylSettingsManager::set_operation_mode_final_override(
    std::optional<settings::OperationMode> mode) const {
  return send_and_await_update(layers_, update::OperationModeOverride{mode});
}

Task<Answer> VaylSettingsManager::set_doh_mss_clamp_final_override(
    std::optional<bool> enabled) const {
  return override_doh_mss_clamp(layers_, enabled);
}

Task<Answer> VaylSettingsManager::update_emergency_disconnect(
    settings::EmergencyDisconnectUpdate update) const {
  return send_and_await_update(layers_, update::EmergencyDisconnect{update});
}

Task<Answer> VaylSettingsManager::reset_final_overrides() const {
  return send_and_await_update(layers_, update::ResetFinalOverrides());
}

Task<Answer> VaylSettingsManager::end_expired_overrides() const {
  return send_and_await_update(layers_, update::EndExpiredOverrides());
}

Task<Answer> VaylSettingsManager::reset() const {
  return send_and_await_update(layers_, update::Reset());
}

}  // namespace settings_manager
