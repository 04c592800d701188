#pragma once

#include <expected>
#include <string>

#include "error/error.h"
#include "http/status.h"

namespace help_desk {

// Why the help desk has not taken a file or a ticket.
struct Failure {
  enum class Kind {
    unreachable,        // there is no answer; the cause says why
    refused,            // the status is no success
    unreadable_answer,  // a success whose text was cut off
    foreign_answer,     // a success whose text has no token
  };

  Kind kind;
  error::Error reason;
  http::StatusCode status = http::StatusCode();  // of refused
  std::string answer = {};                       // its text, of refused and foreign_answer

  const error::Error* cause() const { return &reason; }
  std::string to_text() const { return reason.to_text(); }
};

template <class T = void>
using Result = std::expected<T, Failure>;

}  // namespace help_desk
