/*
 * Describes the JSON form of a device's virtual networks and looks them up by ID. The two lookups
 * search different lists, so an allowed ID need not have a named entry, nor the other way round.
 */
#include "settings/virtual_networks.h"

#include <algorithm>

#include "record/describe.h"

namespace settings {

DESCRIBE_RECORD(PolicyVirtualNetwork) {
  record.field("id", id);
  record.field("name", name);
  record.field("comment", comment).or_default();
}

DESCRIBE_RECORD(PolicyVirtualNetworks) {
  record.field("allowed", allowed);
  record.field("default", default_network);
  record.field("networks", networks).or_default().omit_unset();
  record.field("selected", selected).or_default().omit_unset();
}

bool PolicyVirtualNetworks::contains(const identifiers::VirtualNetworkId& id) const {
  return std::ranges::find(allowed, id) != allowed.end();
}

// The result points into networks and is valid only until that list changes.
const PolicyVirtualNetwork* PolicyVirtualNetworks::named(
    const identifiers::VirtualNetworkId& id) const {
  if (!networks) return nullptr;
  auto found = std::ranges::find(*networks, id, &PolicyVirtualNetwork::id);
  return found == networks->end() ? nullptr : &*found;
}

}  // namespace settings
