#pragma once

#include "actor_emergency_disconnect/external_signal.h"
#include "actor_emergency_disconnect/signals.h"
#include "api_client/api_client.h"
#include "api_endpoints/account.h"
#include "async/spawn.h"
#include "async/watch.h"
#include "bus/actor.h"
#include "fs/file_watcher.h"
#include "network_info/messages.h"
#include "notifications/messages.h"
#include "registration/messages.h"
#include "settings_manager/messages.h"

namespace actor_emergency_disconnect {

// Lets an organisation order its devices off the tunnel, even while other ways to them are
// impaired. It listens to three sources: the device API, polled and by pushes; a server of the
// organisation's own, which the managed policy names; and a file on the device. What they say
// together is published whenever it changes. The configuration actor stores that, and after a
// restart it comes back with the settings.
//
// A source that cannot be reached keeps what it said last.
class EmergencyDisconnectActor : public bus::Actor {
 public:
  EmergencyDisconnectActor(
      const async::WatchReceiver<registration::RegistrationState>& registration,
      const settings::ConfigurationReceiver& configuration,
      ExternalSignalChecker check_external = check_signal);

 private:
  using ExternalConfiguration = settings::ExternalEmergencyDisconnectConfiguration;

  async::Task<> run() override;
  async::Task<> start();
  void restore(const settings::EmergencyDisconnect& stored);
  async::Task<> publish_if_changed();

  async::Task<> on_settings_changed(settings_manager::SettingsChanged update);
  async::Task<> on_registration_changed(registration::RegistrationChanged update);
  void on_power_status_changed(const network_info::PowerStatusChanged& update);
  void on_network_info_changed(const network_info::NetworkInfoChanged& update);

  // ---- The device API ----
  void set_api_interval(std::chrono::nanoseconds interval);
  void request_disconnect_state_from_api();
  async::Task<> on_api_response(
      api_client::ApiClientResponse<api_endpoints::GetEmergencyDisconnect> response);
  async::Task<> on_api_notification(notifications::ApiNotificationReceived update);
  async::Task<> on_api_signal(Signal signal);

  // ---- The organisation's own server ----
  bool update_external_configuration(std::optional<ExternalConfiguration> configuration);
  void start_external_polls();
  void spawn_external_check();
  async::Task<> on_external_signal(std::expected<ExternalSignal, async::TaskFailure> checked);

  // ---- The file on the device ----
  bool update_local_switch(std::optional<bool> enabled);
  void watch_local_file();
  async::Task<> on_local_file_changed();

  const ExternalSignalChecker check_external_;
  const std::string local_file_;
  registration::RegistrationState registration_;
  settings::SharedConfiguration first_configuration_;  // until it has started

  Signals signals_;
  std::optional<settings::EmergencyDisconnectUpdate> last_published_;

  api_client::ApiClient api_;
  async::Interval api_polls_;
  async::Instant last_api_request_;
  std::optional<ExternalConfiguration> external_;
  std::optional<async::Interval> external_polls_;  // while there is such a server
  std::optional<bool> local_enabled_;
  std::optional<fs::FileWatcher> local_watcher_;
  std::optional<async::TaskHandle<ExternalSignal>> external_check_;  // one at a time
};

}  // namespace actor_emergency_disconnect
