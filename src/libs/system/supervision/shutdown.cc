/*
 * Waits for the first signal and remembers it, so that later calls return without waiting for
 * another.
 */
#include "supervision/shutdown.h"

#include "events/log.h"

namespace supervision {

async::Task<> ShutdownHandle::requested() {
  if (is_requested_) co_return;
  int signal = co_await signals_.next();
  is_requested_ = true;
  if (signal == SIGINT) {
    LOG_INFO("SIGINT received");
  } else {
    LOG_INFO("SIGTERM received");
  }
}

}  // namespace supervision
