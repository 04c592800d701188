#pragma once

#include <map>
#include <memory>
#include <string>

#include "record/record.h"
#include "settings/field_name.h"
#include "settings/settings_source.h"

namespace settings {

struct GlobalConfiguration;

// The effective configuration and which layer each setting comes from, for clients. A setting
// without a source was set by no layer.
struct ConfigurationWithSources {
  std::shared_ptr<const GlobalConfiguration> config;  // never null
  std::map<FieldName, SettingsSource> sources;
  RECORD(ConfigurationWithSources);

  // For people: a line for each setting that matters, its source first.
  std::string to_text() const;
};

}  // namespace settings
