#pragma once

#include "settings/optional_global_configuration.h"

namespace settings {

// Makes a layer from the settings that `record` has under the same names.
template <class Record>
OptionalGlobalConfiguration widened(const Record& record) {
  OptionalGlobalConfiguration layer;
#define SETTING(type, key, ...) \
  if constexpr (requires { record.key; }) layer.key = record.key;
#include "settings/table.inc"
  return layer;
}

}  // namespace settings
