#pragma once

#include <optional>
#include <vector>

#include "managed_network_probe/check.h"

namespace managed_network_probe {

// Checks all networks concurrently, each up to three times. Returns the name of the first one
// found.
async::Task<std::optional<std::string>> detect_network(
    std::vector<managed_networks::AlternateNetwork> networks, TlsConfiguration configuration);

}  // namespace managed_network_probe
