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

constexpr async::Duration longest_pause = 6h;
constexpr auto longest_try = 240s;  // the actor has the app try four times, for a minute at most

async::Task<bool> start_extension(VpnConfiguration configuration) {
  extension_commands::ProviderCycle cycle;
  auto progress = cycle.senders().subscribe_start_status();
  co_await cycle.begin(configuration);
  auto end = co_await async::timeout(
      longest_try, progress.wait_for([](const std::optional<PacketTunnelStartStatus>& now) {
        return now && now->kind != PacketTunnelStartStatus::Starting;
      }));
  co_return end && *end && (**end)->kind == PacketTunnelStartStatus::Started;
}

}  // namespace

SharedConfiguration DaemonStandIn::follow(SharedConfiguration asked) {
  asked_ = std::move(asked);
  if (!uses_network_extension(*asked_) || !is_switched_on(*asked_) || !is_on()) return end();
  auto in_force = std::make_shared<settings::GlobalConfiguration>(*asked_);
  in_force->tunnel_provider = settings::TunnelProvider::Daemon;
  return in_force;
}

SharedConfiguration DaemonStandIn::begin_after_failure() { return begin(pause_); }
SharedConfiguration DaemonStandIn::begin_before_change() { return begin(0s); }

SharedConfiguration DaemonStandIn::begin(async::Duration first_try) {
  if (!is_on()) {
    LOG_INFO("The daemon carries the tunnel until the extension can start");
    next_try_ = async::after(first_try);
  }
  return follow(asked_);
}

SharedConfiguration DaemonStandIn::end() {
  next_try_ = async::never;
  try_ = {};
  return asked_;
}

void DaemonStandIn::hasten() {
  if (is_on()) next_try_ = async::now();
}

void DaemonStandIn::try_extension() {
  next_try_ = async::after(pause_);
  try_ =
      async::spawn("extension try",
                   start_extension({.on_demand = true, .enforce_routes = asked_->enforce_routes}));
}

bool DaemonStandIn::finish(const std::expected<bool, async::TaskFailure>& has_started) {
  try_ = {};
  const bool takes_over = has_started.value_or(false);
  if (takes_over) pause_ = std::min(2 * pause_, longest_pause);
  return takes_over;
}

}  // namespace actor_connection
