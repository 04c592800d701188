#include "settings/network_defaults.h"

#include "record/describe.h"
#include "settings/optional_global_configuration.h"

namespace settings {

DESCRIBE_RECORD(NetworkDefaults) {
  record.field("split_config", split_config);
  record.field("android_app_denylist", android_app_denylist);
  record.field("apple_connectivity_check", apple_connectivity_check);
}

OptionalGlobalConfiguration NetworkDefaults::widen(const OptionalGlobalConfiguration&) const {
  OptionalGlobalConfiguration layer;
  layer.split_config = split_config;
  layer.apple_connectivity_check = apple_connectivity_check;
  return layer;
}

}  // namespace settings
