// The error that the home screen shows when there can be no connection: a code that support knows,
// and what to do.

#pragma once

#include <string>

#include "home/status_texts.h"

namespace home {

struct ErrorMapping {
  std::string code;  // "QZ_REGISTRATION_MISSING (Revoked)", the same in every language
  texts::Text title;
  texts::Text message;
  bool is_login_action = false;  // the user shall log in again; for all others, try again

  static ErrorMapping from_unable_reason(const daemon_status::UnableReason& reason,
                                         const UIStatusMessageState& status, const Texts& texts);
  static ErrorMapping from_connection_problem(ipc_manager::DaemonConnectionProblem problem,
                                              const Texts& texts);

  std::string help_url() const;  // the page that explains the code
};

// Whether the failure looks as if the network wanted a login first: such a network answers in place
// of the service, or not at all.
bool is_for_want_of_login(const daemon_status::UnableReason& reason,
                          const UIStatusMessageState& status);

}  // namespace home
