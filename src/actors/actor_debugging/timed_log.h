#pragma once

#include "async/time.h"
#include "settings/future_system_time.h"
#include "settings_manager/settings_manager.h"

namespace settings {
struct GlobalConfiguration;
}

namespace actor_debugging {

// A log that lasts until the time that a setting of the user says, so it also ends when the daemon
// has crashed meanwhile.
class TimedLog {
 public:
  using Setting = settings::FutureSystemTime settings::GlobalConfiguration::*;
  using Mutator = settings_manager::UserMutator (*)(settings::FutureSystemTime end);

  TimedLog(Setting setting, Mutator mutator) : setting_(setting), mutator_(mutator) {}

  // Has it go on for so long at least. Both return whether the setting could be changed.
  async::Task<bool> extend(settings_manager::VaylSettingsManager settings, async::Duration length);
  // Leaves it alone if somebody has changed it since.
  async::Task<bool> restore(settings_manager::VaylSettingsManager settings);

 private:
  Setting setting_;
  Mutator mutator_;
  settings::FutureSystemTime before_;
  settings::FutureSystemTime during_;
};

}  // namespace actor_debugging
