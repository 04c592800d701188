#pragma once

#include <string>

#include "async/spawn.h"
#include "async/watch.h"

namespace captive_retry {

// Tells the clients of a captive portal: at once, and every two minutes until it is stopped or
// dropped.
class PortalReminder {
 public:
  // Starts the reminders. If they are running, only the content of the next one changes.
  void announce(std::string url);
  void stop() { task_ = {}; }

 private:
  async::WatchSender<std::string> url_{std::string()};
  async::TaskHandle<> task_;
};

}  // namespace captive_retry
