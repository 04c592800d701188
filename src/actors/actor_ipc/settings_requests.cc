// Reading the settings; the mode and the user's plain preferences.

#include "actor_ipc/dispatcher.h"
#include "actor_ipc/topics.h"
#include "managed_policy/policy_file.h"
#include "registration/registration.h"
#include "settings/configuration_with_sources.h"
#include "settings/global_configuration.h"
#include "settings_manager/local_policy.h"
#include "settings_manager/mutators.h"
#include "vayl_ipc/answers.h"

namespace actor_ipc {
namespace {

namespace mutators = settings_manager;
using vayl_ipc::ConfigRequest;

// An organisation's users keep the mode that it chose, unless its policy says otherwise.
bool allows_mode_switch(const Call& call) {
  return call.settings->allow_mode_switch.value_or(!call.is_managed());
}

Task<Outcome<>> set_mode(request::SetMode request, Call call) {
  if (!allows_mode_switch(call)) co_return std::unexpected(IpcStatus::NotAuthorized);
  settings::OperationMode mode = static_cast<settings::OperationMode::Kind>(request.value);
  // Only an override is stronger than the policy that allows the switch.
  co_return co_await outcome_when_made(
      call.settings->allow_mode_switch
          ? call.manager().set_operation_mode_final_override(mode)
          : call.manager().update_consumer_prefs_with(mutators::set_mode(mode)));
}

// A registration that is kept without its policy stays in the environment that this has named.
settings::SharedConfiguration settings_of(const Call& call) {
  const auto& active = call.registration;
  if (!active || !active->config.organization() ||
      active->secrets.compliance_environment == call.settings->compliance_environment)
    return call.settings;
  auto settings = std::make_shared<settings::GlobalConfiguration>(*call.settings);
  settings->compliance_environment = active->secrets.compliance_environment;
  return settings;
}

settings::ConfigurationWithSources get_settings_and_sources(request::GetSettingsAndSources,
                                                            const Call& call) {
  return {settings_of(call), call.manager().sources().value()};
}

vayl_ipc::MdmConfigurations get_mdm_configurations(request::GetMDMConfigurations,
                                                   const Call& call) {
  vayl_ipc::MdmConfigurations answer;
  if (call.settings->config_name) answer.active = call.settings->config_name->to_text();
  for (const auto& [name, organization] : call.manager().mdm_configs().value())
    answer.available.push_back(name.to_text());
  return answer;
}

// The watchers tell nobody what they find, so the file is also read here. That logs why it cannot
// be used.
Task<Outcome<>> refresh_mdm(request::RefreshMdm, Call call) {
  if (!call.manager().refresh_mdm()) co_return std::unexpected(IpcStatus::NotFound);
  const auto policy =
      co_await settings_manager::read_local_policy(managed_policy::get_mdm_path(), std::nullopt);
  if (!policy) co_return std::unexpected(IpcStatus::OtherError);
  co_return {};
}

}  // namespace

void add_settings_requests(Dispatcher& dispatcher) {
  using namespace request;
  dispatcher.on<GetAppSettings>([](auto, const Call& call) { return settings_of(call); });
  dispatcher.on<GetSettingsAndSources>(get_settings_and_sources);
  dispatcher.on<GetSupportUrl>(
      [](auto, const Call& call) { return call.settings->support_url.value_or(""); });
  dispatcher.on<GetMDMConfigurations>(get_mdm_configurations);
  dispatcher.on<RefreshMdm>(refresh_mdm);
  dispatcher.forward<ConfigRequest<ResetSettings>>();

  dispatcher.on<GetAllowModeSwitch>(
      [](auto, const Call& call) { return allows_mode_switch(call); });
  dispatcher.on<SetMode>(set_mode);

  dispatcher.on_change<SetDisableWiFi>(mutators::set_disable_wifi);
  dispatcher.on_change<SetDisableEthernet>(mutators::set_disable_ethernet);
  dispatcher.on_change<SetFamiliesMode>(mutators::set_families_mode);
  dispatcher.on_change<SetVaylProxyPort>(mutators::set_vayl_proxy_port);
  dispatcher.on_change<SetDisableConnectivityChecks>(mutators::set_disable_connectivity_checks);
  dispatcher.on_change<SetHighTimeouts>(mutators::set_high_timeouts);
  dispatcher.on_change<SetDeviceActiveStateEnabled>(mutators::set_device_active_state_enabled);
  dispatcher.on_change<ResetDeviceActiveStateEnabled>(
      [] { return mutators::set_device_active_state_enabled(std::nullopt); });
}

}  // namespace actor_ipc
