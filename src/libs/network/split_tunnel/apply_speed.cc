// Applies a split tunnel of many prefixes, rules and routes, and prints the milliseconds it took.
//
//   split_tunnel_apply_speed INTERFACE < prefixes

#include <iostream>

#include "async/runtime.h"
#include "error/try.h"
#include "firewall/engine.h"
#include "split_tunnel/route_manager.h"
#include "split_tunnel/routing_plan.h"

namespace {

using namespace split_tunnel;

// Takes its arguments by value, because a coroutine's frame keeps only copies alive while it is
// suspended. The time covers planning, the firewall commit and the creation of the route manager,
// one after the other.
async::Task<error::Result<async::Duration>> measure(TunnelRouting routing, std::string interface) {
  auto engine = firewall::FirewallEngine::create().value();
  // The engine's task is started before the clock, so setting it up is not measured. The commit
  // below goes through this engine's commander.
  auto running = async::spawn("Firewall engine", std::move(engine.task));

  async::Instant start = async::now();
  TunnelRoutingPlan plan = ConnectionRouting().plan(routing, std::nullopt);
  firewall::FirewallTransactionBuilder changes;
  split_firewall_operation(routing, plan).apply_to(changes);
  CO_TRY(co_await changes.start({}, firewall::CatchAllPolicy::Ignore).commit(engine.commander));
  // An empty LAN configuration adds no exceptions, so the routes come from the prefixes alone.
  CO_TRY(
      VaylRouteManager::create(async::WatchSender(plan.include_ranges),
                               std::make_unique<DesktopRouteApplier>(interface, LanRangeConfig())));
  co_return async::now() - start;
}

}  // namespace

// Exits with 2 for a wrong number of arguments and with 1 if applying fails. Each input line has
// to hold one network.
int main(int count, char** arguments) {
  if (count != 2) return 2;
  TunnelRouting routing{.mode = settings::SplitConfig::Include};
  for (std::string line; std::getline(std::cin, line);) {
    routing.networks.push_back(ip::Network::from_text(line).value());
  }
  auto taken = async::Runtime().block_on(measure(std::move(routing), arguments[1]));
  if (!taken) {
    std::cerr << taken.error().to_text() << '\n';
    return 1;
  }
  std::cout << std::chrono::duration<double, std::milli>(*taken).count() << '\n';
}
