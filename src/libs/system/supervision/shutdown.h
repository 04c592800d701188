#pragma once

#include "async/signals.h"
#include "async/task.h"

namespace supervision {

// The request to end this process: SIGTERM, or SIGINT from a terminal. While one exists, neither
// ends the process by itself.
class ShutdownHandle {
 public:
  // Completes when the request has come, and from then on at once. For one task at a time.
  async::Task<> requested();

 private:
  async::Signals signals_{SIGINT, SIGTERM};
  bool is_requested_ = false;
};

}  // namespace supervision
