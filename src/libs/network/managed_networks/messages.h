// Managed networks on the bus. The alternate-network actor sends the update and answers the
// request.

#pragma once

#include <optional>
#include <string>

#include "bus/names.h"

namespace managed_networks {

// After every round of checks, also when the answer is the same as before.
struct AlternateNetworkChanged {
  static constexpr auto kind = bus::ActorUpdateName::AlternateNetworkChanged;
  std::optional<std::string> name;  // of the network that the device is on
};

struct GetAlternateNetwork {
  static constexpr auto kind = bus::ActorRequest::GetAlternateNetwork;
  using Answer = std::optional<std::string>;
};

}  // namespace managed_networks
