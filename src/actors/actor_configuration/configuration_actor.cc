/*
 * Runs the actor that holds the settings and the registration state, and tells the other actors
 * when they change. At startup, init chooses the organisation and configuration, starts the
 * settings manager, registers the actor and waits until run has finished the startup load. After
 * that, a single loop waits for watched values, messages and the events of the subjects, which
 * share state_ and the inbox. A change to the settings or the registration is published by a later
 * turn of the loop, when its receiver reports it.
 */
#include "actor_configuration/configuration_actor.h"

#include "actor_configuration/startup_config.h"
#include "actor_configuration/startup_load.h"
#include "actor_configuration/subjects.h"
#include "api_hosts/endpoint_manager.h"
#include "bus/send.h"
#include "error/try.h"
#include "events/log.h"
#include "settings_manager/messages.h"
#include "users/user_session_event_stream.h"
#include "vayl_ipc/transient_update.h"

namespace actor_configuration {
namespace {

using async::on;
using registration::RegistrationState;
using Loaded = async::OneshotSender<ConfigurationActorInitOutput>;

class ConfigurationActor : public bus::Actor {
 public:
  static constexpr bool can_reinitialize = false;

  ConfigurationActor(settings_manager::VaylSettingsManager manager,
                     async::Receiver<users::UserSessionEvent> sessions, Loaded loaded);

 private:
  Task<> run() override;
  bool is_alive(bool changed, std::string_view watched);

  // Changes that the loop follows.
  Task<> on_settings_changed(bool changed);
  Task<> on_registration_changed(bool changed);
  Task<> on_mdm_configs_changed(bool changed);
  Task<> on_admin_override_changed(bool changed);
  void on_user_session_event(const std::optional<users::UserSessionEventOrTimer>& event);

  // Messages.
  Task<> on_emergency_disconnect(settings_manager::EmergencyDisconnectChanged message);
  Task<> on_package_update(registration::PackageUpdateStateChanged message);
  Task<> on_power_status_changed(network_info::PowerStatusChanged message);

  // Must stay ahead of the receivers and of subjects_: members are built in the order of their
  // declaration, and these are built from it. They are also destroyed before it.
  State state_;
  settings::ConfigurationReceiver settings_ = state_.manager.configuration();
  async::WatchReceiver<RegistrationState> registration_ = state_.registration.subscribe();
  async::WatchReceiver<settings_manager::MdmConfigs> mdm_configs_ = state_.manager.mdm_configs();
  async::WatchReceiver<std::optional<async::ContinuousInstant>> admin_override_until_ =
      state_.manager.admin_override_until();
  users::UserSessionEventStream sessions_;
  Loaded loaded_;

  // Refers to the inbox of the base class, which exists before any member does. startup_ refers to
  // subjects_ in turn, so it has to come after it.
  Subjects subjects_{state_, inbox};
  StartupLoad startup_{subjects_};
};

ConfigurationActor::ConfigurationActor(settings_manager::VaylSettingsManager manager,
                                       async::Receiver<users::UserSessionEvent> sessions,
                                       Loaded loaded)
    : Actor(bus::ActorName::Configuration),
      state_(std::move(manager)),
      sessions_(std::move(sessions)),
      loaded_(std::move(loaded)) {
  inbox.handle([this](settings_manager::GetSettings) { return state_.settings(); });
  inbox.handle([this](registration::GetRegistrationState) { return registration_.value(); });
  inbox.handle(
      [this](settings_manager::GetSuppressionPolicy) { return admin_override_until_.value(); });
  // A change of network is another chance to fetch a configuration that is still missing.
  inbox.handle(
      [this](const network_info::NetworkInfoChanged&) { startup_.fetch_missing_config(); });
  inbox.handle(this, &ConfigurationActor::on_emergency_disconnect);
  inbox.handle(this, &ConfigurationActor::on_package_update);
  inbox.handle(this, &ConfigurationActor::on_power_status_changed);
}

// Changes come before messages, so that no flood of requests keeps them from being published.
Task<> ConfigurationActor::run() {
  co_await subjects_.handshake_times.load();
  co_await startup_.begin();
  subjects_.lost_key.follow();
  // Releases init, which has been waiting for this. It comes after the startup load, so that the
  // caller does not go on before the stored registration has been dealt with.
  loaded_.send(
      {state_.manager, state_.registration.subscribe(), subjects_.virtual_networks.announcement()});

  LOG_DEBUG("Starting configuration actor loop");
  while (inbox.is_open()) {
    // While a change is pending, requests stay in the list: the select below takes the change and
    // publishes it, and a later turn finds both receivers without news and sends. A handler that
    // replaces the registration and adds a request thus causes one turn that publishes and then,
    // if nothing else has changed, one that sends.
    if (!settings_.has_changed() && !registration_.has_changed()) subjects_.api.send_all();
    // An override lets the device connect in an emergency, and the settings have it try at once: so
    // the override is told first.
    co_await async::select(
        on(admin_override_until_.changed(),
           [this](bool changed) { return on_admin_override_changed(changed); }),
        on(settings_.changed(), [this](bool changed) { return on_settings_changed(changed); }),
        on(registration_.changed(),
           [this](bool changed) { return on_registration_changed(changed); }),
        on(mdm_configs_.changed(),
           [this](bool changed) { return on_mdm_configs_changed(changed); }),
        on(sessions_.next(), [this](auto event) { on_user_session_event(event); }), inbox.next(),
        subjects_.api.next(), subjects_.device_deletions.next(), subjects_.posture.next(),
        subjects_.posture.next_attempt(), subjects_.fetch.next(), subjects_.active.next(),
        subjects_.rotation.next(), subjects_.enrolment.next(), subjects_.sync.next(),
        subjects_.lost_key.next(), subjects_.handshake_times.next(), startup_.next());
  }
  // Reached once the inbox has closed. Stores the times that were loaded before the loop.
  co_await subjects_.handshake_times.store();
}

// False means that the sender of the watched value is gone, so no further change can come. The
// actor is then told to stop, and the callers publish nothing.
bool ConfigurationActor::is_alive(bool changed, std::string_view watched) {
  if (changed) return true;
  LOG_WARN("{} Sender was dropped early", watched);
  stop({bus::ActorRunResult::Kind::Shutdown});
  return false;
}

Task<> ConfigurationActor::on_settings_changed(bool changed) {
  if (!is_alive(changed, "merged settings")) co_return;
  // If this changes the registration, that is published by a later turn of the loop, after the
  // settings below.
  co_await subjects_.sync.sync_registration_state();
  co_await bus::send_update(settings_manager::SettingsChanged{settings_.value()});
}

Task<> ConfigurationActor::on_registration_changed(bool changed) {
  // This and the next call come before the check for a dropped sender, so they run even if there
  // is no new value.
  co_await startup_.on_registration_changed();
  subjects_.lost_key.follow();
  if (!is_alive(changed, "registration")) co_return;
  // The other actors hear of the change before the sync acts on it.
  co_await bus::send_update(registration::RegistrationChanged{registration_.latest()});
  co_await subjects_.sync.on_registration_changed();
}

Task<> ConfigurationActor::on_mdm_configs_changed(bool changed) {
  if (is_alive(changed, "mdm_configs")) co_await subjects_.managed.handle_mdm_configs_changed();
}

Task<> ConfigurationActor::on_admin_override_changed(bool changed) {
  if (!is_alive(changed, "admin_override_until")) co_return;
  co_await bus::send_update(settings_manager::AdminOverrideChanged{admin_override_until_.latest()});
}

void ConfigurationActor::on_user_session_event(
    const std::optional<users::UserSessionEventOrTimer>& event) {
  // No event means that the stream has ended. The actor does not go on without it, and names the
  // stream as the component that failed.
  if (!event) {
    return stop({.kind = bus::ActorRunResult::Kind::ShutdownPanic,
                 .component = bus::LongRunningComponent::UserSessionEventStream});
  }
  LOG_DEBUG("User session event received: {}", *event);
}

Task<> ConfigurationActor::on_emergency_disconnect(
    settings_manager::EmergencyDisconnectChanged message) {
  LOG_DEBUG("Received emergency disconnect update").with("update", message.update);
  // The sender gets no reply, so the log is where a failed update shows.
  if (!co_await state_.manager.update_emergency_disconnect(message.update))
    LOG_ERROR("Failed to update emergency disconnect settings").with("update", message.update);
}

Task<> ConfigurationActor::on_package_update(registration::PackageUpdateStateChanged message) {
  bool in_progress = message.state == machine::PackageUpdateState::InProgress;
  // Reads the old flag while setting the new one, so that the catch-up below runs once for each
  // freeze. InProgress sets the flag; the next message with another state finds it true, clears it
  // and catches up. One more such message finds it false and only sends the update at the end.
  bool was_frozen = std::exchange(state_.is_frozen, in_progress);
  if (in_progress) {
    LOG_INFO("Freezing registration updates (package update in progress)");
  } else if (was_frozen) {
    LOG_INFO("Unfreezing registration updates");
    // Goes through the managed configuration and the registration again, as changes that came
    // during the freeze may not have been acted on.
    co_await subjects_.managed.handle_mdm_configs_changed();
    co_await subjects_.sync.sync_registration_state();
  }
  co_await send_transient_update(vayl_ipc::update::PackageUpdateStateChanged{in_progress});
}

// The first message of a wake-up comes before the network does. An override that has run out in the
// sleep must end until then.
Task<> ConfigurationActor::on_power_status_changed(network_info::PowerStatusChanged message) {
  // Going to sleep ends no override. Each other status leads to the check, which does nothing
  // harmful if it is repeated on one wake-up.
  if (message.status == machine::PowerStatus::Suspend) co_return;
  std::ignore = co_await state_.manager.end_expired_overrides();
}

}  // namespace

Task<error::Result<ConfigurationActorInitOutput>> init(
    bus::Bus* bus, async::Receiver<users::UserSessionEvent> sessions) {
  LOG_DEBUG("Initializing configuration actor");
  auto selected = co_await get_org_and_config_for_daemon_startup();
  auto manager = co_await settings_manager::VaylSettingsManager::start(std::move(selected));
  // Done before the actor is registered, so that the endpoints follow the chosen settings by the
  // time its startup load begins.
  api_hosts::EndpointManager::get().update_from_settings(*manager.configuration().value());

  auto [loaded, when_loaded] = async::oneshot<ConfigurationActorInitOutput>();
  CO_TRY(bus->register_actor<ConfigurationActor>(manager, std::move(sessions), std::move(loaded)));
  auto output = co_await when_loaded.receive();
  // Nothing is received if the actor drops its sender unused, as when it goes away before the
  // startup load is complete.
  if (!output) co_return std::unexpected(error::Error("failed to load the registration"));
  co_return *std::move(output);
}

}  // namespace actor_configuration
