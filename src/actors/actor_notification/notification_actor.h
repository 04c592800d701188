#pragma once

#include "actor_notification/transport.h"
#include "async/notify.h"
#include "async/spawn.h"
#include "async/watch.h"
#include "bus/actor.h"
#include "daemon_status/messages.h"
#include "registration/messages.h"

namespace actor_notification {

// Listens to what the service pushes to the device while that is enrolled in an organisation, and
// passes it on over the bus (dispatch.h).
class NotificationActor : public bus::Actor {
 public:
  NotificationActor(const async::WatchReceiver<registration::RegistrationState>& registration,
                    std::shared_ptr<const NotificationConnector> connector);

 private:
  async::Task<> run() override;
  void follow(const registration::RegistrationState& state);
  void on_status_changed(const daemon_status::StatusChanged& update);

  const std::shared_ptr<const NotificationConnector> connector_;
  const registration::RegistrationState first_state_;
  const std::shared_ptr<async::Notify> doubts_ = std::make_shared<async::Notify>();
  std::size_t status_ = 0;  // its kind
  std::optional<api_session::GuildSessionContext> session_;
  async::TaskHandle<> channel_;  // of that session
};

}  // namespace actor_notification
