/*
 * Turns system notifications about network, routes and power into updates on the bus. start()
 * takes the first snapshot and hands it to the actor, whose run() then waits in one select for
 * messages, notifications and timers. Network, route and power events all end in collect(), which
 * compares a fresh snapshot with snapshot_, publishes the difference and sets the time of the next
 * unprompted look. A notification stream that fails ends the actor, while a failed collection is
 * only logged.
 */
#include "actor_connectivity/connectivity_actor.h"

#include <algorithm>

#include "async/blocking.h"
#include "config_store/watch.h"
#include "error/try.h"
#include "events/log.h"
#include "network_info/collect.h"
#include "network_info/dns_setup.h"

namespace actor_connectivity {

namespace {

using namespace std::chrono_literals;
using async::Task;
using network_info::NetworkInfo;

constexpr auto fallback_period = 4s;
constexpr auto summary_period = 30s;

// Runs on a blocking thread. If clearing fails, the daemon still starts, with the addresses left
// in the snapshot; only a failed collection is returned as an error.
error::IoResult<NetworkInfo> collect_initial_network_info() {
  auto info = network_info::collect();
  // A network that itself names such an address would have the user's own servers cleared.
  if (info && std::ranges::any_of(info->setup_dns, network_info::is_advertised_dns_target)) {
    LOG_WARN("System DNS requires forced clear");
    if (auto cleared = network_info::force_clear_dns()) {
      LOG_INFO("Force-cleared system DNS");
    } else {
      LOG_ERROR(
          "Unable to force-clear system DNS. The device's DNS setup likely needs manual fixing.")
          .with("err", cleared.error());
    }
    // Collected again so that the returned snapshot shows the DNS setup after the clearing, not
    // the one before it.
    info = network_info::collect();
  }
  if (!info) LOG_ERROR("Failed to collect initial network info").with("err", info.error());
  return info;
}

}  // namespace

Task<error::Result<NetworkInfo>> ConnectivityActor::start(bus::Bus* bus) {
  LOG_DEBUG("Initializing connectivity actor");
  // Before the snapshot, so that no change falls between the two.
  auto routes = CO_TRY(network_info::RouteMonitor::create(), "Failed to create a route monitor");
  NetworkInfo snapshot = CO_TRY(co_await async::blocking(collect_initial_network_info));
  // The snapshot is copied here, because the caller gets the same one; a failure in any step
  // before this leaves no actor registered.
  CO_TRY(bus->register_actor<ConnectivityActor>(snapshot, std::move(routes)));
  co_return snapshot;
}

ConnectivityActor::ConnectivityActor(NetworkInfo snapshot, network_info::RouteMonitor routes)
    : Actor(bus::ActorName::Connectivity),
      snapshot_(std::move(snapshot)),
      routes_(std::move(routes)) {
  inbox.handle([this](network_info::GetNetworkInfo) { return snapshot_; });
  inbox.handle(
      [this](network_info::GetLocalAreaNetwork) { return snapshot_.local_area_network(); });
  inbox.handle(this, &ConnectivityActor::on_get_power_state);
  // Injected ones, and its own.
  inbox.handle(
      [this](network_info::PowerStatusChanged update) { last_power_status_ = update.status; });
}

Task<> ConnectivityActor::run() {
  auto changes = co_await acquire_change_notifier();
  // An empty result means that the inbox has closed, which is an ordinary end and not a failure.
  if (!changes) co_return;
  auto power = network_info::PowerNotifier::create();
  if (!power)
    co_return fail(error::Error(power.error()).context("power notifier to be initialized"));

  async::Interval summaries(summary_period, async::MissedTicks::delay);
  next_fallback_ = async::after(fallback_period);
  while (inbox.is_open()) {
    // The select is built anew on each turn, so its sleep sees the next_fallback_ that the last
    // collect() has set. As that is a fixed instant and not a duration, a steady flow of messages
    // does not put the fallback off.
    co_await select(
        inbox.next(),
        on(changes->next(), [this](auto notified) { return on_network_change(notified); }),
        on(routes_.next(), [this](auto batch) { return on_route_changes(std::move(batch)); }),
        on(power->next(), [this](auto status) { return on_power_status(status); }),
        on(summaries.tick(), [this](async::Instant) { summarize_route_changes(); }),
        on(async::sleep_until(next_fallback_), [this] {
          LOG_TRACE("In the fallback interval arm");
          return collect();
        }));
  }
}

// Nothing when the bus has shut down meanwhile.
Task<std::optional<network_info::ChangeNotifier>> ConnectivityActor::acquire_change_notifier() {
  while (inbox.is_open()) {
    auto notifier = network_info::ChangeNotifier::create();
    if (notifier) co_return std::move(*notifier);
    LOG_ERROR("Failed to acquire network change notifier").with("err", notifier.error());
    // Requests are still answered from the first snapshot between the attempts, which are a second
    // apart.
    co_await handle_messages_until(async::after(1s));
  }
  co_return std::nullopt;
}

Task<> ConnectivityActor::handle_messages_until(async::Instant end) {
  // The select ends after a single message, so the loop goes on until the time is up.
  while (inbox.is_open() && async::now() < end)
    co_await select(inbox.next(), on(async::sleep_until(end), [] {}));
}

void ConnectivityActor::fail(error::Error error) {
  stop({.kind = bus::ActorRunResult::Kind::Panicked, .error = std::move(error)});
}

Task<> ConnectivityActor::on_network_change(platform::Result<> notified) {
  if (!notified)
    co_return fail(error::Error(notified.error()).context("network_change stream closed!"));
  // The resolver is refreshed before the snapshot is taken, so that the snapshot shows the result.
  // A failure does not keep the network from being collected.
  if (auto refreshed = co_await async::blocking(config_store::refresh_resolver); !refreshed) {
    LOG_WARN("Failed to refresh the system's resolver").with("err", refreshed.error());
  }
  co_await collect();
}

Task<> ConnectivityActor::on_route_changes(platform::Result<std::vector<routing::Change>> changes) {
  if (!changes)
    co_return fail(error::Error(changes.error()).context("route_change stream closed!"));
  route_change_count_ += changes->size();
  std::string lines;
  for (const routing::Change& change : *changes) lines += '\n' + change.to_text();
  LOG_DEBUG_TO("route-change", "Routes changed:{}", lines);
  co_await collect();
}

Task<> ConnectivityActor::on_power_status(machine::PowerStatus status) {
  LOG_DEBUG("New power state {}", status);
  // Stored before the sends below suspend, so that a GetPowerState handled meanwhile gets the new
  // state.
  last_power_status_ = status;
  co_await bus::send_update(network_info::PowerStatusChanged{status});
  co_await collect();
}

void ConnectivityActor::summarize_route_changes() {
  // A quiet period is not logged. Batches of 3 and 2 changes within one period give a single line
  // with 5.
  if (route_change_count_ == 0) return;
  LOG_DEBUG("Routes changed: {} in the last {} seconds", route_change_count_,
            summary_period.count());
  route_change_count_ = 0;
}

machine::WakeState ConnectivityActor::on_get_power_state(network_info::GetPowerState) const {
  if (!last_power_status_) LOG_DEBUG("Power status unavailable on request, defaulting to awake");
  // An unknown status compares unequal to Suspend and so counts as awake, as does WillWakeup.
  return last_power_status_ == machine::PowerStatus::Suspend ? machine::WakeState::Asleep
                                                             : machine::WakeState::Awake;
}

Task<> ConnectivityActor::collect() {
  auto fresh = co_await network_info::collect_off_thread();
  if (!fresh) {
    LOG_WARN("Failed to collect network info").with("err", fresh.error());
  } else if (auto changes = replace_if_changed(snapshot_, std::move(*fresh))) {
    co_await bus::send_update(network_info::NetworkInfoChanged{std::move(*changes)});
  }
  // Set after a failure too, which makes the next try come four seconds later. Left in the past,
  // it would make the fallback arm ready again on every turn of run().
  next_fallback_ = async::after(fallback_period);
}

}  // namespace actor_connectivity
