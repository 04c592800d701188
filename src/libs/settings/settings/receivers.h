// The channels through which all other tasks follow the settings.

#pragma once

#include <map>
#include <memory>

#include "async/watch.h"
#include "settings/field_name.h"
#include "settings/settings_source.h"

namespace settings {

struct GlobalConfiguration;

using SharedConfiguration = std::shared_ptr<const GlobalConfiguration>;  // never null
using ConfigurationReceiver = async::WatchReceiver<SharedConfiguration>;

using Sources = std::map<FieldName, SettingsSource>;
using SourcesReceiver = async::WatchReceiver<Sources>;

}  // namespace settings
