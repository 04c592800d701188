// Notifications that the service has pushed, on the bus. The notification actor sends all of them.

#pragma once

#include "bus/names.h"
#include "notifications/notification.h"

namespace notifications {

// For the emergency-disconnect actor.
struct ApiNotificationReceived {
  static constexpr auto kind = bus::ActorUpdateName::ApiNotificationReceived;
  EmergencyDisconnect notification;
};

// For the re-authentication actor.
struct ReauthGFNotification {
  static constexpr auto kind = bus::ActorUpdateName::ReauthGFNotification;
  Authenticate notification;
};

// For the actor of remote commands, which checks the command and reports its result to the service.
struct ExecuteRemoteCommand {
  static constexpr auto kind = bus::ActorCommand::RemoteDexCommand;
  dex_commands::RemoteDexCommand command;
};

}  // namespace notifications
