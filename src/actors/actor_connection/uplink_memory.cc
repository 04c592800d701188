#include "actor_connection/uplink_memory.h"

#include <algorithm>

#include "actor_connection/network_policy.h"
#include "edge_dialer/idle_timeout.h"
#include "events/log.h"

namespace actor_connection {

using network_info::NetworkInfo;

UplinkMemory::UplinkMemory(const NetworkInfo& network) : addresses_(uplink_addresses(network)) {}

// A network that was away for a moment comes back with an address that it had before, and keeps
// what was learnt of it.
void UplinkMemory::forget(const NetworkInfo& now) {
  LOG_DEBUG("Resetting learned connection preferences on network change");
  preferences = {};
  auto addresses = uplink_addresses(now);
  if (addresses.empty()) return;
  connection_ids.keep_source_if_among(addresses);
  auto before = std::exchange(addresses_, addresses);
  if (std::ranges::find_first_of(addresses, before) != addresses.end()) return;
  LOG_DEBUG("Resetting H2 idle timeout store on network change");
  edge_dialer::forget_idle_timeouts();
}

bool UplinkMemory::on_start_ended(const NetworkInfo& now) {
  if (!std::exchange(has_left_, false)) return false;
  forget(now);
  return true;
}

}  // namespace actor_connection
