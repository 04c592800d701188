#pragma once

#include <chrono>
#include <memory>
#include <optional>
#include <vector>

#include "async/channel.h"
#include "async/continuous_time.h"
#include "async/notify.h"
#include "async/task.h"
#include "async/time.h"
#include "async/watch.h"
#include "settings/receivers.h"
#include "settings_manager/mdm_config.h"
#include "settings_manager/mutator.h"

namespace settings {
class LanAllowType;
class OperationMode;
struct EmergencyDisconnectUpdate;
struct NetworkDefaults;
struct NetworkPolicySettings;
}  // namespace settings

namespace settings_manager {

class LayerManager;
struct LayerUpdateTransaction;

// Changes the settings. Every change is visible to all who follow the configuration when its
// operation completes; mutators.h has the changes of the user's settings:
//
//   auto answer = co_await manager.update_user_prefs_with(set_always_on(true));
//
// Copies are handles of the same settings: coroutines take one. Operations may run at the same
// time, on any threads, and go on without the manager. When all copies are gone and the operations
// have ended, the settings' task makes the changes that were sent, and ends; the channels below end
// with it.
class VaylSettingsManager {
 public:
  // Reads the settings' files, of which none need exist, and follows the managed policy from then
  // on. `selected` is the managed configuration in use, if there is a choice.
  static async::Task<VaylSettingsManager> start(std::optional<MdmConfig> selected);
  VaylSettingsManager(const VaylSettingsManager&);
  VaylSettingsManager(VaylSettingsManager&&) noexcept;
  VaylSettingsManager& operator=(const VaylSettingsManager&);
  VaylSettingsManager& operator=(VaylSettingsManager&&) noexcept;
  ~VaylSettingsManager();

  // Each is a subscription of its own. It has seen the values of the start: changes since then
  // count as new.
  settings::ConfigurationReceiver configuration() const { return configuration_; }
  // At least as new as the configuration that the caller has seen.
  settings::SourcesReceiver sources() const { return sources_; }
  async::WatchReceiver<MdmConfigs> mdm_configs() const { return mdm_configs_; }
  async::WatchReceiver<std::optional<async::ContinuousInstant>> admin_override_until() const {
    return admin_override_until_;
  }

  // The layers of the user.
  async::Task<Answer> update_user_prefs_with(UserMutator mutator) const;
  async::Task<Answer> update_consumer_prefs_with(ConsumerMutator mutator) const;
  async::Task<Answer> clear_consumer_overrides() const;
  async::Task<Answer> build_consumer_overrides() const;  // from preferences of older versions
  // Sets the organisation of the registration, if it is known.
  async::Task<Answer> reset_settings_from_consumer(
      std::optional<settings::Organization> organization) const;
  // Preferences from before they had a version get one, and the organisation of the registration.
  async::Task<Answer> upgrade_user_prefs(std::optional<settings::Organization> organization) const;

  // The layers of the device API.
  async::Task<Answer> update_api(std::optional<settings::NetworkPolicySettings> policy) const;
  async::Task<Answer> update_network_defaults(settings::NetworkDefaults defaults) const;

  // The layer of the managed policy file, read anew; failures are logged. Without a name, the
  // file's first configuration counts.
  async::Task<> update_local_policy(std::optional<settings::Config> name) const;
  // Makes the watchers read the managed policy now. False when no watcher is running.
  bool refresh_mdm() const;

  // Overrides, which take precedence over all layers and end by themselves.
  async::Task<Answer> pause(std::optional<async::Duration> duration) const;  // zero: without end
  async::Task<Answer> allow_lan_access(settings::LanAllowType access) const;
  async::Task<Answer> set_admin_override_for(std::optional<async::Duration> duration) const;
  async::Task<Answer> set_operation_mode_final_override(
      std::optional<settings::OperationMode> mode) const;
  async::Task<Answer> set_doh_mss_clamp_final_override(std::optional<bool> enabled) const;
  async::Task<Answer> update_emergency_disconnect(settings::EmergencyDisconnectUpdate update) const;
  async::Task<Answer> reset_final_overrides() const;
  // For when the system wakes.
  async::Task<Answer> end_expired_overrides() const;

  // Forgets all but the managed policy and what the device API gives to every device.
  async::Task<Answer> reset() const;

 private:
  explicit VaylSettingsManager(LayerManager& layers);

  std::shared_ptr<const async::Sender<LayerUpdateTransaction>> layers_;
  settings::ConfigurationReceiver configuration_;
  settings::SourcesReceiver sources_;
  async::WatchReceiver<MdmConfigs> mdm_configs_;
  async::WatchReceiver<std::optional<async::ContinuousInstant>> admin_override_until_;
  std::vector<std::shared_ptr<async::Notify>> refresh_mdm_;
};

}  // namespace settings_manager
