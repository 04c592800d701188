/*
 * Describes the console's events as records and gives them a text for people, in which only a
 * logon has wording of its own.
 */
#include "users/user_session_event.h"

#include "record/describe.h"

namespace users {

DESCRIBE_RECORD(Logon) { record.field("session_id", session_id); }

DESCRIBE_UNION(UserSessionEvent) {
  choice.variant<Logon>("Logon");
  choice.variant<Logoff>("Logoff");
  choice.variant<Lock>("Lock");
  choice.variant<Unlock>("Unlock");
}

std::string UserSessionEvent::to_text() const {
  if (auto* logon = std::get_if<Logon>(this))
    return "Logon for session ID: " + std::to_string(logon->session_id);
  // The others carry no data, so their debug form is just the name, such as "Unlock".
  return record::to_debug(*this);
}

}  // namespace users
