#pragma once

#include "async/time.h"
#include "async/watch.h"
#include "bus/actor.h"
#include "network_info/messages.h"
#include "registration/messages.h"
#include "settings_manager/messages.h"

namespace actor_global_acceleration {

// The service decides by where the device is whether it shall use endpoints that are closer than
// the usual ones. So this has the registration fetched again whenever that decision may be another,
// and tells the structured log of each change.
class GlobalAccelerationActor : public bus::Actor {
 public:
  GlobalAccelerationActor(const async::WatchReceiver<registration::RegistrationState>& registration,
                          const settings::ConfigurationReceiver& configuration);

 private:
  async::Task<> on_settings_changed(settings_manager::SettingsChanged update);
  async::Task<> on_network_info_changed(network_info::NetworkInfoChanged update);
  async::Task<> request_registration_fetch() const;

  settings::SharedConfiguration configuration_;
  registration::RegistrationState registration_;
  async::Instant decision_since_ = async::now();  // the endpoints are chosen as they are now
};

}  // namespace actor_global_acceleration
