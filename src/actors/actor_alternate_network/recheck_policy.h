#pragma once

#include <chrono>
#include <string>

#include "settings/managed_network.h"

namespace settings {
struct GlobalConfiguration;
}

namespace actor_alternate_network {

// When and how often a round of checks that has found nothing is repeated.
struct RecheckPolicy {
  std::chrono::seconds delay;
  settings::ManagedNetworkProbeCount count;

  static RecheckPolicy of(const settings::GlobalConfiguration& settings);

  bool allows_another(std::uint32_t rechecks_run) const;

  std::string to_debug() const;
  bool operator==(const RecheckPolicy&) const = default;
};

}  // namespace actor_alternate_network
