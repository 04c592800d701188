/*
 * Keeps addresses in an ordered set behind a mutex. Copies of the cache point to the same set, so
 * what one retains shows up in the snapshots of all.
 */
#include "split_tunnel/cache.h"

#include <mutex>
#include <set>

namespace split_tunnel {

struct DynamicSplitTunnelCache::Shared {
  std::mutex mutex;
  std::set<ip::Address> addresses;
};

DynamicSplitTunnelCache::DynamicSplitTunnelCache() : shared_(std::make_shared<Shared>()) {}

void DynamicSplitTunnelCache::retain_addresses(std::span<const ip::Address> addresses) const {
  std::lock_guard lock(shared_->mutex);
  shared_->addresses.insert(addresses.begin(), addresses.end());
}

std::vector<ip::Address> DynamicSplitTunnelCache::snapshot() const {
  std::lock_guard lock(shared_->mutex);
  return {shared_->addresses.begin(), shared_->addresses.end()};
}

// Works on a snapshot, so the lock is not held while the range is built. The mode is passed
// through unchanged.
TunnelRouting DynamicSplitTunnelCache::widen_subnets(TunnelRouting routing) const {
  IpRange range(routing.networks);
  for (const ip::Address& address : snapshot()) range.add(address);
  return {routing.mode, range.networks()};
}

}  // namespace split_tunnel
