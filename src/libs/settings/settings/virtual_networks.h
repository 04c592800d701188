#pragma once

#include <optional>
#include <string>
#include <vector>

#include "identifiers/identifiers.h"
#include "record/record.h"

namespace settings {

struct PolicyVirtualNetwork {
  identifiers::VirtualNetworkId id;
  std::string name;
  std::string comment;
  RECORD(PolicyVirtualNetwork);
};

// The virtual networks that a device may use. The lists may contradict each other.
struct PolicyVirtualNetworks {
  std::vector<identifiers::VirtualNetworkId> allowed;
  identifiers::VirtualNetworkId default_network;  // when no allowed one is chosen
  std::optional<std::vector<PolicyVirtualNetwork>> networks;
  std::optional<identifiers::VirtualNetworkId> selected;
  RECORD(PolicyVirtualNetworks);

  bool contains(const identifiers::VirtualNetworkId& id) const;  // among the allowed ones
  const PolicyVirtualNetwork* named(const identifiers::VirtualNetworkId& id) const;  // or null
};

}  // namespace settings
