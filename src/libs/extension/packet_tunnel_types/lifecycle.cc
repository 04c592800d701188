/*
 * Translates lifecycle operations to and from command-line words, and outcomes to the line the app
 * prints.
 */
#include "packet_tunnel_types/lifecycle.h"

#include <algorithm>
#include <utility>

namespace packet_tunnel_types {

std::vector<std::string> LifecycleOperation::to_words() const {
  if (kind == stopAndDisarmOnDemand) return {"stop-and-disarm-on-demand"};
  return {kind == startAndArmOnDemand ? "start-and-arm-on-demand" : "start-and-disarm-on-demand",
          enforce_routes ? "routes-enforced" : "routes-unenforced"};
}

std::optional<LifecycleOperation> LifecycleOperation::from_words(
    std::span<const std::string> words) {
  for (Kind kind : {startAndArmOnDemand, startAndDisarmOnDemand, stopAndDisarmOnDemand}) {
    // Trying each operation against to_words keeps the spelling in one place. A stop has the same
    // word for both flags, so it is read back with enforce_routes false.
    for (LifecycleOperation operation : {LifecycleOperation{kind, false}, {kind, true}}) {
      if (std::ranges::equal(operation.to_words(), words)) return operation;
    }
  }
  return std::nullopt;
}

// For blockedBySystemPolicy the line ends in ":15".
std::string outcome_line(PacketTunnelLifecycleOutcome outcome) {
  return "quorvane-packet-tunnel-lifecycle-outcome:v6:" +
         std::to_string(std::to_underlying(outcome)) + "\n";
}

}  // namespace packet_tunnel_types
