#pragma once

#include "actor_configuration/state.h"
#include "bus/inbox.h"
#include "daemon_status/messages.h"

namespace actor_configuration {

// Ends the user's access to the local network with the connection, where the policy grants it
// "until reconnect". Access for a number of minutes ends by itself.
class LanAccess {
 public:
  LanAccess(State& state, bus::Inbox& inbox);

 private:
  async::Task<> on_status_changed(daemon_status::StatusChanged update);

  State& state_;
};

}  // namespace actor_configuration
