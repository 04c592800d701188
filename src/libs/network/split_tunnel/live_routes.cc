/*
 * Gathers resolved addresses for an updater and lets others wait until it has confirmed them. The
 * size of the address set serves as the generation: add_resolved() raises it and wakes the
 * updater, pending_update() hands out the list with its number, and a barrier waits for a status
 * that reaches the number at its making.
 */
#include "split_tunnel/live_routes.h"

#include <utility>

#include "stats/recorder.h"

namespace split_tunnel {

namespace {

RouteUpdateBarrier wait_for_generation(async::WatchReceiver<RouteUpdateStatus> updates,
                                       std::uint64_t target) {
  auto status = co_await updates.wait_for(
      [target](const RouteUpdateStatus& now) { return now.generation >= target || now.failed; });
  // The generation counts before the failure: a barrier whose addresses are confirmed succeeds
  // even if a later update has failed.
  if (status && status->generation >= target) co_return {};
  co_return std::unexpected(
      error::IoError(error::IoKind::other, status ? "Network Extension route update failed"
                                                  : "Network Extension route updater stopped"));
}

}  // namespace

void LiveSplitRoutes::add_resolved(const ip::Address& address) {
  async::Instant now = async::now();
  std::unique_lock lock(mutex_);
  // A known address makes no new generation and does not wake the updater.
  if (!resolved_.insert(address).second) return;
  auto previous = std::exchange(last_resolved_at_, now);
  lock.unlock();

  if (previous) {
    stats::StatisticsRecorder::histogram("resolved_ip_interarrival_ms",
                                         "network_extension_route_update")
        .record(std::chrono::duration<double, std::milli>(now - *previous).count());
  }
  changed_.notify_one();
}

RouteUpdateBarrier LiveSplitRoutes::route_update_barrier() const {
  std::lock_guard lock(mutex_);
  return wait_for_generation(status_, resolved_.size());
}

LiveSplitRoutes::PendingUpdate LiveSplitRoutes::pending_update() const {
  std::lock_guard lock(mutex_);
  // List and number are taken under one lock, so confirming generation 3 vouches for exactly the
  // first three addresses.
  PendingUpdate update{routing_, resolved_.size()};
  for (const ip::Address& address : resolved_) update.routing.networks.emplace_back(address);
  return update;
}

RouteUpdateBarrier NeRouteManager::route_update_barrier() {
  return routes_->route_update_barrier();
}

error::IoResult<> NeRouteManager::include_in_tunnel(const ip::Address& address) {
  routes_->add_resolved(address);
  return {};
}

error::IoResult<> NeRouteManager::exclude_from_tunnel(const ip::Address& address) {
  return include_in_tunnel(address);
}

}  // namespace split_tunnel
