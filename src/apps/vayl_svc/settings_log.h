#pragma once

#include <map>
#include <memory>

#include "async/task.h"
#include "async/watch.h"
#include "settings/field_name.h"
#include "settings/settings_source.h"

namespace settings {
struct GlobalConfiguration;
}

namespace vayl_svc {

// Writes the settings and where each comes from to the log, now and whenever they change. Ends with
// the settings manager.
async::Task<> log_settings(
    async::WatchReceiver<std::shared_ptr<const settings::GlobalConfiguration>> configuration,
    async::WatchReceiver<std::map<settings::FieldName, settings::SettingsSource>> sources);

}  // namespace vayl_svc
