#pragma once

#include "async/task.h"
#include "settings/receivers.h"

namespace vayl_svc {

// Writes the settings and where each comes from to the log, now and whenever they change. Ends with
// the settings manager.
async::Task<> log_settings(settings::ConfigurationReceiver configuration,
                           settings::SourcesReceiver sources);

}  // namespace vayl_svc
