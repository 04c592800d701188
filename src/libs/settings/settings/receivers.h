// The channels through which all other tasks follow the settings.

#pragma once

#include <cstdint>
#include <map>
#include <memory>

#include "async/watch.h"
#include "settings/settings_source.h"

namespace settings {

struct GlobalConfiguration;
enum class FieldName : std::uint8_t;  // field_name.h

using SharedConfiguration = std::shared_ptr<const GlobalConfiguration>;  // never null
using ConfigurationReceiver = async::WatchReceiver<SharedConfiguration>;

using Sources = std::map<FieldName, SettingsSource>;
using SourcesReceiver = async::WatchReceiver<Sources>;

}  // namespace settings
