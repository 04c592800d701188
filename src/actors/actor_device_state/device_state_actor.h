#pragma once

#include <optional>

#include "actor_device_state/collector.h"
#include "api_client/api_client.h"
#include "async/spawn.h"
#include "async/watch.h"
#include "bus/actor.h"
#include "network_info/messages.h"
#include "registration/messages.h"
#include "vayl_stats/messages.h"

namespace actor_device_state {

// Tells the organisation how the device is doing: ten seconds after the start or an enrolment, and
// then every five minutes while the computer is awake. It also answers how busy the computer is,
// with or without an enrolment.
class DeviceStateActor : public bus::Actor {
 public:
  DeviceStateActor(const async::WatchReceiver<registration::RegistrationState>& registration,
                   settings::ConfigurationReceiver settings,
                   FindPublicAddress find_address = find_public_address);

 private:
  using DeviceStateBuilder = api_uploads::DeviceStateBuilder;

  async::Task<> run() override;
  void on_registration_changed(const registration::RegistrationChanged& update);
  void on_power_status_changed(const network_info::PowerStatusChanged& update);
  void on_tunnel_stats(const vayl_stats::MasqueTunnelStatsUpdated& update);
  void begin_report();
  void send_report(std::expected<DeviceStateBuilder, async::TaskFailure> collected);

  api_session::MaybeSessionContext session_;
  settings::ConfigurationReceiver settings_;
  FindPublicAddress find_address_;
  async::Instant next_report_;
  bool is_asleep_ = false;
  std::optional<vayl_stats::MasqueTunnelStatsMessage> last_sample_;
  std::optional<api_uploads::TunnelStatsSnapshot> tunnel_stats_;  // once there are two samples
  load_meter::LoadMeter meter_;
  api_client::ApiClient api_;
  async::TaskHandle<DeviceStateBuilder> collection_;  // while a report is made
};

}  // namespace actor_device_state
