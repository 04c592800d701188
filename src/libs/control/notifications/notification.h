#pragma once

#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "dex_commands/remote_command.h"
#include "record/record.h"
#include "timing/date_time.h"

// What the service pushes to the devices of an organisation, and how they acknowledge it.
namespace notifications {

struct UpdateConfig {};  // the registration has changed
// A message for the user, from a rule of the organisation's gateway.
struct ClientNotification {
  timing::DateTime timestamp;
  std::string correlation_id;  // in the service's records
  std::string title;
  std::string msg;
  std::string support_url;
  RECORD(ClientNotification);
};
struct NotificationMessage : std::variant<UpdateConfig, ClientNotification> {
  using variant::variant;
  UNION(NotificationMessage);
};

// The user's sign-in has expired.
struct Authenticate {
  std::optional<std::string> team;
  std::optional<std::string> rule;
  bool allow_silent_reauth = true;
  RECORD(Authenticate);
};
struct ExecCommand {
  dex_commands::RemoteDexCommand command;
  RECORD(ExecCommand);
};
struct EmergencyDisconnect {
  bool disconnect = false;
  timing::DateTime timestamp;
  RECORD(EmergencyDisconnect);
};
struct ActionMessage : std::variant<Authenticate, ExecCommand, EmergencyDisconnect> {
  using variant::variant;
  UNION(ActionMessage);
};

struct NotificationBody : std::variant<NotificationMessage, ActionMessage> {
  using variant::variant;
  UNION(NotificationBody);
};

using NotificationId = std::string;  // whatever the service has chosen

struct Notification {
  NotificationId id;
  NotificationBody inner;
  RECORD(Notification);
};

struct NotificationResponse {
  std::string action = "checkpoint";
  std::vector<NotificationId> params;  // those that are acknowledged
  RECORD(NotificationResponse);
};

}  // namespace notifications
