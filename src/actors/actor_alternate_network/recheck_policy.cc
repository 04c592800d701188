/*
 * Turns the optional probe settings into a delay and a count within fixed limits, and tells
 * whether the count admits another recheck.
 */
#include "actor_alternate_network/recheck_policy.h"

#include <algorithm>

#include "settings/global_configuration.h"

namespace actor_alternate_network {

RecheckPolicy RecheckPolicy::of(const settings::GlobalConfiguration& settings) {
  using Count = settings::ManagedNetworkProbeCount;
  constexpr std::uint64_t shortest_delay = 30, longest_delay = 300;
  constexpr std::uint32_t most_rechecks = 10;

  auto seconds = settings.managed_network_probe_interval_secs.value_or(shortest_delay);
  Count count = settings.managed_network_probe_count.value_or(Count(1));
  // A continuous count has an empty limit, which compares as less than any number, so the cap
  // leaves it continuous.
  if (count.limit() > most_rechecks) count = Count(most_rechecks);
  // 0 seconds become 30, and 1000 become 300.
  return {std::chrono::seconds(std::clamp(seconds, shortest_delay, longest_delay)), count};
}

// The limit is read only when there is one. A count of 2 admits a recheck after 0 and 1, but not
// after 2.
bool RecheckPolicy::allows_another(std::uint32_t rechecks_run) const {
  return count.is_continuous() || rechecks_run < *count.limit();
}

std::string RecheckPolicy::to_debug() const {
  return "RecheckPolicy { delay: " + std::to_string(delay.count()) +
         "s, count: " + count.to_debug() + " }";
}

}  // namespace actor_alternate_network
