#pragma once

#include <string>
#include <vector>

#include "vayl_diag/dialogue.h"

namespace vayl_diag {

struct WifiInterface {
  std::string name;
  std::string ssid;  // empty when the system does not tell it

  bool operator==(const WifiInterface&) const = default;
};

// Finds the Wi-Fi interfaces that are in a network, each once.
async::Task<error::Result<std::vector<WifiInterface>>> find_wifi_interfaces();

// Asks only when there are several.
async::Task<error::Result<WifiInterface>> choose_wifi_interface(
    Dialogue* dialogue, std::vector<WifiInterface> interfaces);

}  // namespace vayl_diag
