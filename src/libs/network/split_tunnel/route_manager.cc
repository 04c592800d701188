/*
 * Brings the installed routes into line with the range that goes into the tunnel. VaylRouteManager
 * changes a copy of the current range, has the applier install it and publishes it only then;
 * DesktopRouteApplier works out which routes differ from those on the interface and adds or
 * removes just these.
 */
#include "split_tunnel/route_manager.h"

#include <algorithm>
#include <utility>

#include "error/try.h"
#include "events/log.h"
#include "routing/routes.h"
#include "split_tunnel/routing_plan.h"

namespace split_tunnel {

namespace {

routing::Prefix prefix_of(const ip::Network& network) {
  return routing::Prefix::of(network.address().bytes(), network.prefix());
}

ip::Network network_of(const routing::Prefix& prefix) {
  auto bytes = prefix.address();
  return {prefix.is_v6 ? ip::Address(bytes.first<16>()) : ip::Address(bytes.first<4>()),
          prefix.length};
}

platform::Result<std::set<ip::Network>> installed_routes(routing::InterfaceRoutes& routes) {
  std::set<ip::Network> networks;
  for (const routing::Prefix& prefix : TRY(routes.list())) networks.insert(network_of(prefix));
  return networks;
}

RouteUpdateBarrier applied() { co_return {}; }

}  // namespace

RouteUpdateBarrier RouteManager::route_update_barrier() { return applied(); }

// Compares the range with the installed routes, not with the range before: on the local network
// those differ.
error::IoResult<> DesktopRouteApplier::apply(const IpRange& range) {
  if (!interface_) return {};
  auto routes = TRY(routing::InterfaceRoutes::open(*interface_));
  // Read from the system once; after that the set is kept up to date below. A failed lookup leaves
  // it unset, so the next call tries again.
  if (!installed_) installed_ = TRY(installed_routes(routes));
  std::vector<ip::Network> wanted = tunnel_routes(range, lan_).networks(), added, removed;
  // set_difference needs both lists in the same ascending order, which networks() and the set
  // provide.
  std::ranges::set_difference(wanted, *installed_, std::back_inserter(added));
  std::ranges::set_difference(*installed_, wanted, std::back_inserter(removed));

  // New routes first: what stays in the tunnel is never without one.
  for (const ip::Network& network : added) {
    TRY(routes.add(prefix_of(network)));
    // Noted route by route, so that after a failure midway the next call does only what is left.
    installed_->insert(network);
  }
  for (const ip::Network& network : removed) {
    auto deleted = routes.remove(prefix_of(network));
    // A route that is already gone is as good as removed.
    if (!deleted && deleted.error() != std::errc::no_such_process) {
      return std::unexpected(deleted.error());
    }
    if (!deleted) LOG_WARN("Tried to delete route, but it's already gone").with("range", network);
    installed_->erase(network);
  }
  return {};
}

error::IoResult<std::unique_ptr<VaylRouteManager>> VaylRouteManager::create(
    async::WatchSender<IpRange> range, std::unique_ptr<RouteApplier> applier) {
  TRY(applier->apply(range.value()));
  return std::unique_ptr<VaylRouteManager>(
      new VaylRouteManager(std::move(range), std::move(applier)));
}

error::IoResult<> VaylRouteManager::include_in_tunnel(const ip::Address& address) {
  LOG_INFO("Including IP {}", address);
  IpRange range = range_.value();
  // An address that is already inside needs no route and is not published.
  return range.add(address) ? change_to(std::move(range)) : error::IoResult<>();
}

error::IoResult<> VaylRouteManager::exclude_from_tunnel(const ip::Address& address) {
  LOG_INFO("Excluding IP {}", address);
  IpRange range = range_.value();
  return range.remove(address) ? change_to(std::move(range)) : error::IoResult<>();
}

error::IoResult<> VaylRouteManager::change_to(IpRange range) {
  // On failure the published range stays as it was, and the next change starts from it.
  TRY(applier_->apply(range));
  range_.send(std::move(range));
  return {};
}

}  // namespace split_tunnel
