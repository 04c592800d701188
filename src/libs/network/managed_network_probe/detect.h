#pragma once

#include <optional>
#include <vector>

#include "managed_network_probe/check.h"

namespace managed_network_probe {

// Checks all networks side by side, each up to three times. The name of the first that is found.
async::Task<std::optional<std::string>> detect_network(
    std::vector<managed_networks::AlternateNetwork> networks, TlsConfiguration configuration);

}  // namespace managed_network_probe
