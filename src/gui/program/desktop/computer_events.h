#pragma once

#include <QSocketNotifier>

#include "host/host.h"
#include "power/watch.h"

namespace desktop {

// Tells the app when the computer goes to sleep and wakes.
class ComputerEvents {
 public:
  explicit ComputerEvents(state::Events<host::PowerEvent>& power);  // which outlives it

 private:
  void read_power();
  void tell(host::PowerEvent event, std::string_view words);

  state::Events<host::PowerEvent>& power_;
  platform::Result<power::Watch> watch_;
  std::optional<QSocketNotifier> readable_;
};

}  // namespace desktop
