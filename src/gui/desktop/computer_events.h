#pragma once

#include <QSocketNotifier>

#include "host/host.h"
#include "platform/recovery.h"
#include "power/watch.h"

namespace desktop {

// Tells the app what happens to the computer.
class ComputerEvents {
 public:
  // Both outlive it.
  ComputerEvents(state::Events<host::PowerEvent>& power, state::Events<>& recovery);

 private:
  void read_power();
  void tell(host::PowerEvent event, std::string_view words);
  void read_recovery();

  state::Events<host::PowerEvent>& power_;
  state::Events<>& recovery_;
  platform::Result<power::Watch> power_watch_;
  platform::Result<platform::RecoveryWatch> recovery_watch_;
  std::optional<QSocketNotifier> power_readable_, recovery_readable_;
};

}  // namespace desktop
