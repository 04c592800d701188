#pragma once

#include <expected>
#include <string>

#include "async/task.h"
#include "connect_attempt/stage.h"

namespace connect_attempt {

// The properties of a failure that decide whether to try again.
struct AttemptFailure {
  bool is_timeout = false;        // nothing answered in time
  bool is_unrecoverable = false;  // trying again cannot help, also behind a portal
  std::string text;               // for logs
};

// An operation that connects and can be repeated. It keeps the result of the last run, or its
// error, for the owner. Dropping a run stops everything that it has started.
class ConnectAttempt {
 public:
  virtual async::Task<std::expected<void, AttemptFailure>> run(ConnectAttemptStage stage) = 0;

 protected:
  ~ConnectAttempt() = default;
};

}  // namespace connect_attempt
