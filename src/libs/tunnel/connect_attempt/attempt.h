#pragma once

#include <expected>
#include <string>

#include "async/task.h"
#include "connect_attempt/stage.h"

namespace connect_attempt {

// As much of a failure as decides whether to try again.
struct AttemptFailure {
  bool is_timeout = false;        // nothing answered in time
  bool is_unrecoverable = false;  // trying again cannot help, also behind a portal
  std::string text;               // for logs
};

// Something that connects, as the loop that repeats it sees it. It keeps what the last run has
// made, or its error, for its owner. A run that is dropped leaves nothing running.
class ConnectAttempt {
 public:
  virtual async::Task<std::expected<void, AttemptFailure>> run(ConnectAttemptStage stage) = 0;

 protected:
  ~ConnectAttempt() = default;
};

}  // namespace connect_attempt
