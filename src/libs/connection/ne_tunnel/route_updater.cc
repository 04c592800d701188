/*
 * Plans include ranges and split routes from a routing, has the settings writer deliver the routes
 * to the extension, and publishes the ranges once the update is confirmed. The first routes and
 * later additions both go through push. The loop that follows the live routes reports its progress
 * in status_, to which those routes subscribe.
 */
#include "ne_tunnel/route_updater.h"

#include "stats/recorder.h"

namespace ne_tunnel {

namespace {

void record_statistic(const char* name, double value) {
  stats::StatisticsRecorder::histogram(name, "network_extension_route_update").record(value);
}

}  // namespace

// Members are built in the order of their declaration, so status_ must stay ahead of live_, which
// subscribes to it here.
NeRouteUpdater::NeRouteUpdater(split_tunnel::ConnectionRouting connection,
                               split_tunnel::TunnelRouting routing, ip::Address peer,
                               PacketTunnelSettingsUpdater settings,
                               async::WatchSender<split_tunnel::IpRange> include_range)
    : connection_(std::move(connection)),
      peer_(peer),
      settings_(std::move(settings)),
      include_range_(std::move(include_range)),
      live_(std::make_shared<split_tunnel::LiveSplitRoutes>(std::move(routing),
                                                            status_.subscribe())) {}

std::unique_ptr<split_tunnel::RouteManager> NeRouteUpdater::route_manager() const {
  return std::make_unique<split_tunnel::NeRouteManager>(live_);
}

async::Task<Updated> NeRouteUpdater::push(split_tunnel::TunnelRouting routing) {
  split_tunnel::IpRange range = connection_.plan(routing, peer_).include_ranges;
  Updated updated =
      co_await settings_.replace_split_routes(connection_.provider_split_routes(range, routing));
  if (updated) include_range_.send(std::move(range));
  co_return updated;
}

async::Task<connection_errors::VaylRuntimeError> NeRouteUpdater::follow_resolved_hosts(
    NeRouteUpdater updater) {
  std::uint64_t applied = 0;
  while (true) {
    co_await updater.live_->resolved();
    auto pending = updater.live_->pending_update();
    if (pending.generation <= applied) continue;

    // With generation 3 applied and 7 pending, one request covers the difference and 4 is
    // recorded.
    record_statistic("resolved_ips_per_update_request", double(pending.generation - applied));
    async::Instant began = async::now();
    Updated updated = co_await updater.push(std::move(pending.routing));
    record_statistic("provider_request_duration_ms",
                     std::chrono::duration<double, std::milli>(async::now() - began).count());
    if (updated) applied = pending.generation;
    // Sent before an error ends the loop, so that subscribers learn of the failure too; `applied`
    // then still names the last confirmed generation.
    updater.status_.send({.generation = applied, .failed = !updated});
    if (!updated) co_return updated.error();
  }
}

}  // namespace ne_tunnel
