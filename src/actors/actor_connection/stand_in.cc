#include "actor_connection/stand_in.h"

#include "events/log.h"
#include "extension_commands/provider_cycle.h"
#include "settings/global_configuration.h"
#include "settings/queries.h"

namespace actor_connection {

using namespace std::chrono_literals;
using extension_commands::PacketTunnelStartStatus;
using extension_commands::VpnConfiguration;
using settings::SharedConfiguration;

namespace {

// Doubling from five minutes gives 10, 20, 40, 80, 160 and 320 minutes; the next step would be 640
// and is cut to 360.
constexpr async::Duration longest_pause = 6h;
constexpr auto longest_try = 240s;  // the actor has the app try four times, for a minute at most

// Returns whether it is to take over. `told_need` is empty unless somebody waits for the next one.
async::Task<bool> start_extension(VpnConfiguration configuration,
                                  std::optional<daemon_status::PacketTunnelSetup> told_need) {
  extension_commands::ProviderCycle cycle;
  auto progress = cycle.senders().subscribe_start_status();
  co_await cycle.begin(configuration);
  auto end = co_await async::timeout(
      longest_try, progress.wait_for([](const std::optional<PacketTunnelStartStatus>& now) {
        return now && now->kind != PacketTunnelStartStatus::Starting;
      }));
  // The outer layer is empty after the timeout, the inner one if the wait ended without a final
  // status. Neither is a reason to give up the daemon's tunnel.
  if (!end || !*end) co_return false;
  const auto& [kind, failure] = ***end;
  co_return kind == PacketTunnelStartStatus::Started ||
      (failure.kind == connection_errors::PacketTunnelStartFailure::SetupRequired && told_need &&
       failure.setup != *told_need);
}

}  // namespace

SharedConfiguration DaemonStandIn::follow(SharedConfiguration asked) {
  asked_ = std::move(asked);
  if (!uses_network_extension(*asked_) || !is_switched_on(*asked_)) return end();
  if (!is_on() && async::now() < earliest_try_) next_try_ = earliest_try_;
  if (!is_on()) return asked_;
  // Changes a copy, since asked_ must keep the provider that was asked for: end() hands it back.
  auto in_force = std::make_shared<settings::GlobalConfiguration>(*asked_);
  in_force->tunnel_provider = settings::TunnelProvider::Daemon;
  return in_force;
}

SharedConfiguration DaemonStandIn::begin_after_failure(
    const daemon_status::ConnectionStartupFailure& failure) {
  const auto* needs = std::get_if<daemon_status::PacketTunnelSetupRequired>(&failure);
  told_need_ = needs ? std::optional(needs->setup) : std::nullopt;
  if (std::holds_alternative<daemon_status::PacketTunnelUnavailable>(failure))
    earliest_try_ = async::after(pause_);
  return begin(pause_);
}

SharedConfiguration DaemonStandIn::begin_before_change() { return begin(0s); }

SharedConfiguration DaemonStandIn::begin(async::Duration first_try) {
  if (!is_on()) {
    LOG_INFO("The daemon carries the tunnel until the extension can start");
    next_try_ = async::after(first_try);
  }
  return follow(asked_);
}

// Keeps pause_ and earliest_try_, so that a later follow() still respects them.
SharedConfiguration DaemonStandIn::end() {
  next_try_ = async::never;
  try_ = {};
  return asked_;
}

void DaemonStandIn::hasten() {
  if (!is_on() || async::now() < earliest_try_) return;
  // During a running try this takes effect only afterwards: next_try() sleeps without end until
  // finish() has emptied try_, and then another try is due at once.
  next_try_ = async::now();
  is_asked_ = true;
}

void DaemonStandIn::try_extension() {
  // Counted from the beginning of the try. A try waits four minutes at most and the shortest pause
  // is five, so at least one minute lies between them.
  next_try_ = async::after(pause_);
  try_ = async::spawn("extension try",
                      start_extension({.on_demand = true, .enforce_routes = asked_->enforce_routes},
                                      std::exchange(is_asked_, false) ? told_need_ : std::nullopt));
}

bool DaemonStandIn::finish(const std::expected<bool, async::TaskFailure>& has_started) {
  try_ = {};
  const bool takes_over = has_started.value_or(false);
  // Grows before it is known whether the extension will connect, so that a failure right after the
  // takeover already finds the longer pause. A try that does not lead to a takeover leaves it
  // alone.
  if (takes_over) pause_ = std::min(2 * pause_, longest_pause);
  return takes_over;
}

}  // namespace actor_connection
