#pragma once

#include <memory>
#include <set>

#include "async/task.h"
#include "async/watch.h"
#include "error/io_error.h"
#include "split_tunnel/active_config.h"

namespace split_tunnel {

// Completes when the changes of routes that were asked for before it was made are in force.
using RouteUpdateBarrier = async::Task<error::IoResult<>>;

// Moves single addresses into or out of a running tunnel. One call at a time; none waits.
class RouteManager {
 public:
  virtual ~RouteManager() = default;

  virtual RouteUpdateBarrier route_update_barrier();  // this one is complete at once
  virtual error::IoResult<> include_in_tunnel(const ip::Address& address) = 0;
  virtual error::IoResult<> exclude_from_tunnel(const ip::Address& address) = 0;
};

// Keeps the routing table equal to the range that goes into the tunnel.
class RouteApplier {
 public:
  virtual ~RouteApplier() = default;

  // A failure may leave some of the changes applied; the next call completes them.
  virtual error::IoResult<> apply(const IpRange& range) = 0;
};

// For the daemon's own tunnel device, and that of the extension. The routes disappear with the
// device, which the extension may keep from one connection to the next, and from one daemon to the
// next: the first range also replaces what those have left.
class DesktopRouteApplier final : public RouteApplier {
 public:
  // Without an interface it does nothing.
  DesktopRouteApplier(std::optional<std::string> interface, LanRangeConfig lan)
      : interface_(std::move(interface)), lan_(std::move(lan)) {}

  error::IoResult<> apply(const IpRange& range) override;

 private:
  const std::optional<std::string> interface_;
  const LanRangeConfig lan_;
  std::optional<std::set<ip::Network>> installed_;  // once it was looked up
};

// The route manager of a tunnel in the daemon. Its changes are in force when it returns, and
// published then.
class VaylRouteManager final : public RouteManager {
 public:
  // Installs the routes of the current range, which takes some microseconds for each.
  static error::IoResult<std::unique_ptr<VaylRouteManager>> create(
      async::WatchSender<IpRange> range, std::unique_ptr<RouteApplier> applier);

  error::IoResult<> include_in_tunnel(const ip::Address& address) override;
  error::IoResult<> exclude_from_tunnel(const ip::Address& address) override;

 private:
  VaylRouteManager(async::WatchSender<IpRange> range, std::unique_ptr<RouteApplier> applier)
      : range_(std::move(range)), applier_(std::move(applier)) {}
  error::IoResult<> change_to(IpRange range);

  async::WatchSender<IpRange> range_;
  std::unique_ptr<RouteApplier> applier_;
};

}  // namespace split_tunnel
