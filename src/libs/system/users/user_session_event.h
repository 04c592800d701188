#pragma once

#include <cstdint>
#include <string>
#include <variant>

#include "record/record.h"

// Events of the users at the console: logging on and off, and locking the screen.
namespace users {

struct Logon {
  std::uint32_t session_id = 0;
  RECORD(Logon);
};
struct Logoff {};
struct Lock {};
struct Unlock {};

struct UserSessionEvent : std::variant<Logon, Logoff, Lock, Unlock> {
  using variant::variant;
  std::string to_text() const;  // Logon for session ID: 501
  UNION(UserSessionEvent);
};

}  // namespace users
