#pragma once

#include <optional>

#include "network_info/network_info.h"

namespace captive_portal {

// The configuration of one run of the detections.
struct Config {
  std::optional<network_info::NetworkInfo> network_info = {};
  // The probes leave through the snapshot's primary interface, wherever the routes lead.
  bool use_primary_interface = false;

  void update_network_info(network_info::NetworkInfo snapshot) {
    network_info = std::move(snapshot);
  }
};

}  // namespace captive_portal
