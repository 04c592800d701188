#pragma once

#include <QSocketNotifier>

#include "state/events.h"

namespace desktop {

// Tells the app that the system has recovered from a failure. The plug-in `sysrecover` hears it.
class SystemRecovery {
 public:
  explicit SystemRecovery(state::Events<>& recovery);  // which outlives it

 private:
  void read();

  state::Events<>& recovery_;
  int (*read_)() = nullptr;
  std::optional<QSocketNotifier> readable_;
};

}  // namespace desktop
