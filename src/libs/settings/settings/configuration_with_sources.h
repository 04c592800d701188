#pragma once

#include <string>

#include "record/record.h"
#include "settings/receivers.h"

namespace settings {

// The effective configuration and which layer each setting comes from, for clients. A setting
// without a source was set by no layer.
struct ConfigurationWithSources {
  SharedConfiguration config;
  Sources sources;
  RECORD(ConfigurationWithSources);

  // For people: a line for each setting that matters, its source first.
  std::string to_text() const;
};

}  // namespace settings
