// Hearing that the computer goes to sleep and wakes.
//
// On Linux it is told by lines that are appended to /var/db/platform/power/events below the root:
// "sleep", "wake", and "cancel" for a sleep that was called off.

#pragma once

#include <string>
#include <vector>

#include "platform/directory_watch.h"

namespace power {

enum class Event { will_sleep, will_not_sleep, will_power_on, has_powered_on };

// Never holds up a sleep. For one thread at a time.
class Watch {
 public:
  static platform::Result<Watch> start();

  int descriptor() const { return directory_.descriptor(); }  // readable when there may be events

  // Everything since the last call, in order; never waits. An error ends the watch.
  platform::Result<std::vector<Event>> read_events();

 private:
  explicit Watch(platform::DirectoryWatch directory) : directory_(std::move(directory)) {}

  platform::DirectoryWatch directory_;
  std::string seen_;  // the whole lines of the file that were told, or were there at the start
};

}  // namespace power
