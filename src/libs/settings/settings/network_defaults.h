#pragma once

#include <optional>
#include <string>
#include <vector>

#include "ip/network.h"
#include "record/record.h"
#include "settings/split_tunnel.h"

namespace settings {

struct OptionalGlobalConfiguration;

// The default network settings that the device API gives to every device.
struct NetworkDefaults {
  std::optional<SplitConfig> split_config;
  std::vector<std::string> android_app_denylist;  // for other systems: no part of the layer
  std::optional<std::vector<ip::Network>> apple_connectivity_check;
  RECORD(NetworkDefaults);

  OptionalGlobalConfiguration widen(const OptionalGlobalConfiguration& weaker) const;
};

}  // namespace settings
