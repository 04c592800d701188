/*
 * Describes the JSON of pushed notifications and of the responses to them. The kind is found in
 * two steps: "type" chooses between a message and an action, and a second tag inside "data"
 * chooses which one.
 */
#include "notifications/notification.h"

#include "record/describe.h"

namespace notifications {

DESCRIBE_RECORD(ClientNotification) {
  record.field("timestamp", timestamp);
  record.field("correlation_id", correlation_id);
  record.field("title", title);
  record.field("msg", msg);
  // Marked secret here, so the marking belongs to the field and not to its callers.
  record.field("support_url", support_url).secret();  // it may hold a password
}

DESCRIBE_UNION(NotificationMessage) {
  choice.tagged_by("action");
  choice.refuse_numbers();
  choice.variant<UpdateConfig>("update-config");
  choice.variant<ClientNotification>("client-notification");
}

DESCRIBE_RECORD(Authenticate) {
  record.field("team", team);
  record.field("rule", rule);
  // May be missing, unlike team and rule, which have no fallback here.
  record.field("allow_silent_reauth", allow_silent_reauth).or_default();
}

DESCRIBE_RECORD(ExecCommand) { record.field("command", command); }

DESCRIBE_RECORD(EmergencyDisconnect) {
  record.field("disconnect", disconnect);
  record.field("timestamp", timestamp);
}

DESCRIBE_UNION(ActionMessage) {
  choice.tagged_by("name");
  choice.refuse_numbers();
  choice.variant<Authenticate>("authenticate");
  choice.variant<ExecCommand>("exec-command");
  choice.variant<EmergencyDisconnect>("emergency-disconnect");
}

DESCRIBE_UNION(NotificationBody) {
  // The body's content sits under "data", while the unions inside keep their tag among their own
  // fields.
  choice.tagged_by("type", "data");
  choice.refuse_numbers();
  choice.variant<NotificationMessage>("notification");
  choice.variant<ActionMessage>("action");
}

DESCRIBE_RECORD(Notification) {
  record.objects_only();
  record.field("id", id);
  // Puts the body's keys beside the id:
  // {"id":...,"type":"action","data":{"name":"exec-command","command":...}}.
  record.field("inner", inner).flattened();
}

DESCRIBE_RECORD(NotificationResponse) {
  record.field("action", action);
  record.field("params", params);
}

}  // namespace notifications
