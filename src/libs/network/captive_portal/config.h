#pragma once

#include <optional>

#include "network_info/network_info.h"

namespace captive_portal {

struct Config {
  std::optional<network_info::NetworkInfo> network_info;
  bool use_primary_interface = false;  // the probes' sockets are bound to it
};

}  // namespace captive_portal
