#include "actor_configuration/configuration_actor.h"

#include "actor_configuration/connect_switch.h"
#include "actor_configuration/lan_access.h"
#include "actor_configuration/startup_config.h"
#include "actor_configuration/state.h"
#include "api_hosts/endpoint_manager.h"
#include "error/try.h"
#include "events/log.h"
#include "registration/messages.h"
#include "registration/registration.h"
#include "registration/registration_info.h"
#include "settings/global_configuration.h"
#include "settings/queries.h"
#include "settings_manager/messages.h"
#include "users/user_session_event_stream.h"
#include "vayl_ipc/transient_update.h"

namespace actor_configuration {
namespace {

using async::on;
using async::Task;
using registration::RegistrationState;
using vayl_ipc::ConfigRequest;
using vayl_ipc::IpcResponse;
using vayl_ipc::IpcStatus;
namespace request = vayl_ipc::request;

Task<bool> send_transient_update(vayl_ipc::TransientUpdate update) {
  return bus::send(vayl_ipc::BroadcastTransientUpdate{std::move(update)});
}

class ConfigurationActor : public bus::Actor {
 public:
  static constexpr bool can_reinitialize = false;

  ConfigurationActor(State state, async::Receiver<users::UserSessionEvent> sessions);

 private:
  Task<> run() override;
  bool is_alive(bool changed, std::string_view watched);

  // What the loop follows.
  Task<> on_settings_changed(bool changed);
  Task<> on_registration_changed(bool changed);
  Task<> on_mdm_configs_changed(bool changed);
  Task<> on_admin_override_changed(bool changed);
  void on_user_session_event(const std::optional<users::UserSessionEventWrapper>& event);

  // Messages.
  Task<> on_emergency_disconnect(settings_manager::EmergencyDisconnectChanged message);
  Task<> on_package_update(registration::PackageUpdateStateChanged message);
  Task<IpcResponse> on_reset_settings(ConfigRequest<request::ResetSettings> message);
  IpcResponse on_get_account(ConfigRequest<request::GetAccount>) const;

  Task<> handle_mdm_configs_changed();
  std::optional<registration::RegistrationInfo> registration_info() const;

  State state_;
  settings::ConfigurationReceiver settings_ = state_.manager.configuration();
  settings::SharedConfiguration logged_settings_ = settings_.value();
  async::WatchReceiver<RegistrationState> registration_ = state_.registration_since_start;
  async::WatchReceiver<settings_manager::MdmConfigs> mdm_configs_ = state_.manager.mdm_configs();
  async::WatchReceiver<std::optional<async::Instant>> admin_override_until_ =
      state_.manager.admin_override_until();
  users::UserSessionEventStream sessions_;

  ConnectSwitch connect_switch_{state_, inbox};
  LanAccess lan_access_{state_, inbox};
};

ConfigurationActor::ConfigurationActor(State state,
                                       async::Receiver<users::UserSessionEvent> sessions)
    : Actor(bus::ActorName::Configuration),
      state_(std::move(state)),
      sessions_(std::move(sessions)) {
  inbox.handle([this](settings_manager::GetSettings) { return state_.settings(); });
  inbox.handle([this](registration::GetRegistrationState) { return registration_.value(); });
  inbox.handle(
      [this](settings_manager::GetSuppressionPolicy) { return admin_override_until_.value(); });
  inbox.handle([this](ConfigRequest<request::GetRegistrationInfo>) {
    return IpcResponse(registration_info());
  });
  inbox.handle(this, &ConfigurationActor::on_get_account);
  inbox.handle(this, &ConfigurationActor::on_reset_settings);
  inbox.handle(this, &ConfigurationActor::on_emergency_disconnect);
  inbox.handle(this, &ConfigurationActor::on_package_update);
}

// Changes come before messages, so that no flood of requests keeps them from being published.
Task<> ConfigurationActor::run() {
  LOG_DEBUG("Starting configuration actor loop");
  while (inbox.is_open()) {
    co_await async::select(
        on(settings_.changed(), [this](bool changed) { return on_settings_changed(changed); }),
        on(registration_.changed(),
           [this](bool changed) { return on_registration_changed(changed); }),
        on(mdm_configs_.changed(),
           [this](bool changed) { return on_mdm_configs_changed(changed); }),
        on(admin_override_until_.changed(),
           [this](bool changed) { return on_admin_override_changed(changed); }),
        on(sessions_.next(), [this](auto event) { on_user_session_event(event); }), inbox.next());
  }
}

bool ConfigurationActor::is_alive(bool changed, std::string_view watched) {
  if (changed) return true;
  LOG_WARN("{} Sender was dropped early", watched);
  stop({bus::ActorRunResult::Kind::Shutdown});
  return false;
}

Task<> ConfigurationActor::on_settings_changed(bool changed) {
  if (!is_alive(changed, "merged settings")) co_return;
  auto current = settings_.latest();
  auto before = std::exchange(logged_settings_, current);
  LOG_INFO("User Settings Changed: {}", settings::diff_string(*before, *current));
  api_hosts::EndpointManager::get().update_from_settings(*current);
  co_await bus::send_update(settings_manager::SettingsChanged{current});
}

Task<> ConfigurationActor::on_registration_changed(bool changed) {
  if (is_alive(changed, "registration"))
    co_await bus::send_update(registration::RegistrationChanged{registration_.latest()});
}

Task<> ConfigurationActor::on_mdm_configs_changed(bool changed) {
  if (is_alive(changed, "mdm_configs")) co_await handle_mdm_configs_changed();
}

Task<> ConfigurationActor::on_admin_override_changed(bool changed) {
  if (!is_alive(changed, "admin_override_until")) co_return;
  co_await bus::send_update(settings_manager::AdminOverrideChanged{admin_override_until_.latest()});
}

void ConfigurationActor::on_user_session_event(
    const std::optional<users::UserSessionEventWrapper>& event) {
  if (!event) {
    return stop({.kind = bus::ActorRunResult::Kind::ShutdownPanic,
                 .component = bus::LongRunningComponent::UserSessionEventStream});
  }
  LOG_DEBUG("User session event received: {}", *event);
}

Task<> ConfigurationActor::on_emergency_disconnect(
    settings_manager::EmergencyDisconnectChanged message) {
  LOG_DEBUG("Received emergency disconnect update").with("update", message.update);
  if (!co_await state_.manager.update_emergency_disconnect(message.update))
    LOG_ERROR("Failed to update emergency disconnect settings").with("update", message.update);
}

Task<> ConfigurationActor::on_package_update(registration::PackageUpdateStateChanged message) {
  bool in_progress = message.state == machine::PackageUpdateState::InProgress;
  bool was_frozen = std::exchange(state_.is_frozen, in_progress);
  if (in_progress) {
    LOG_INFO("Freezing registration updates (package update in progress)");
  } else if (was_frozen) {
    LOG_INFO("Unfreezing registration updates");
    co_await handle_mdm_configs_changed();
  }
  co_await send_transient_update(vayl_ipc::update::PackageUpdateStateChanged{in_progress});
}

Task<> ConfigurationActor::handle_mdm_configs_changed() {
  if (state_.is_frozen) {
    LOG_INFO("Deferring mdm configs changed due to active freeze");
    co_return;
  }
  co_await send_transient_update(vayl_ipc::update::LocalPolicyConfigurationsUpdated{});
}

Task<IpcResponse> ConfigurationActor::on_reset_settings(
    ConfigRequest<request::ResetSettings> message) {
  auto allowed = state_.ensure_not_frozen();
  if (allowed) allowed = state_.ensure_unlocked(message.enforce_guild_lock);
  if (!allowed) co_return allowed.error();
  state_.registration.send(registration::Missing{
      registration::Invalidated{registration::RegistrationInvalidatedReason::ManualDeletion}});
  co_return vayl_ipc::response_to<request::ResetSettings>(
      outcome_of(co_await state_.manager.reset()));
}

IpcResponse ConfigurationActor::on_get_account(ConfigRequest<request::GetAccount>) const {
  auto info = registration_info();
  return info ? IpcResponse(std::move(*info)) : IpcStatus::MissingRegistration;
}

std::optional<registration::RegistrationInfo> ConfigurationActor::registration_info() const {
  auto registration = state_.any_registration();
  if (!registration) return std::nullopt;
  return registration->to_registration_info(std::nullopt);
}

}  // namespace

Task<error::Result<ConfigurationActorInitOutput>> init(
    bus::Bus& bus, async::Receiver<users::UserSessionEvent> sessions) {
  LOG_DEBUG("Initializing configuration actor");
  auto selected = co_await get_org_and_config_for_daemon_startup();
  State state(co_await settings_manager::VaylSettingsManager::start(std::move(selected)));
  api_hosts::EndpointManager::get().update_from_settings(*state.settings());
  ConfigurationActorInitOutput output{state.manager, state.registration.subscribe()};
  CO_TRY(bus.register_actor<ConfigurationActor>(std::move(state), std::move(sessions)));
  co_return output;
}

}  // namespace actor_configuration
