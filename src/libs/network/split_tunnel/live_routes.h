#pragma once

#include <mutex>

#include "async/notify.h"
#include "async/time.h"
#include "split_tunnel/active_config.h"
#include "split_tunnel/route_manager.h"

namespace split_tunnel {

// The packet-tunnel extension's progress in applying routes.
struct RouteUpdateStatus {
  std::uint64_t generation = 0;  // the last one that it has confirmed
  bool failed = false;           // the update after that one
};

// The routing of a tunnel in the extension, which takes routes only as a whole list. Addresses are
// gathered here, from any task, each new one as a generation; one updater waits for them, sends all
// that have come as one update, and publishes how that went.
class LiveSplitRoutes {
 public:
  // The updater has the sending end of `status`.
  LiveSplitRoutes(TunnelRouting routing, async::WatchReceiver<RouteUpdateStatus> status)
      : routing_(std::move(routing)), status_(std::move(status)) {}

  void add_resolved(const ip::Address& address);
  RouteUpdateBarrier route_update_barrier() const;

  // ---- For the updater ----

  // Completes when an address has been added since its last completion.
  async::Notify::Notified resolved() { return changed_.notified(); }

  struct PendingUpdate {
    TunnelRouting routing;  // with all resolved addresses
    std::uint64_t generation = 0;
  };
  PendingUpdate pending_update() const;

 private:
  const TunnelRouting routing_;
  const async::WatchReceiver<RouteUpdateStatus> status_;
  async::Notify changed_;

  mutable std::mutex mutex_;        // guards the two below
  std::set<ip::Address> resolved_;  // their number is the generation
  std::optional<async::Instant> last_resolved_at_;
};

// The routing's mode decides whether an address goes into the tunnel or stays out.
class NeRouteManager final : public RouteManager {
 public:
  explicit NeRouteManager(std::shared_ptr<LiveSplitRoutes> routes) : routes_(std::move(routes)) {}

  RouteUpdateBarrier route_update_barrier() override;
  error::IoResult<> include_in_tunnel(const ip::Address& address) override;
  error::IoResult<> exclude_from_tunnel(const ip::Address& address) override;

 private:
  std::shared_ptr<LiveSplitRoutes> routes_;
};

}  // namespace split_tunnel
