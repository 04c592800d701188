/*
 * Drives DNS answers through a DnsSplitTracker and checks that they are held until their addresses
 * have a route and a firewall rule. Connection joins the tracker to a LiveSplitRoutes, a test
 * firewall and a SplitUpdateCoordinator; answer() returns a task that ends once the answer is
 * released. The tests stand in for the updater: they read the pending generation and publish a
 * status, which lets the coordinator go on.
 */
#include "split_tunnel/dns_tracker.h"

#include <gmock/gmock.h>

#include "async/testing.h"
#include "events/capture.h"
#include "firewall/test_firewall.h"
#include "product/service_addresses.h"
#include "split_tunnel/live_routes.h"
#include "test_network/test_network.h"

namespace split_tunnel {
namespace {

using namespace std::chrono_literals;
using async::Task;
using settings::SplitConfig;
using test_network::address;
using test_network::network;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

SplitConfig hosts(SplitConfig::Mode mode, std::vector<std::string> names) {
  SplitConfig config{.mode = mode};
  for (std::string& name : names) config.hosts.push_back({.host = name});
  return config;
}

// Case and a final dot do not count. "*.a.example" takes names at any depth below a.example but
// not a.example itself, "*b.example" takes names with that ending, and a plain name takes only
// itself. The vendor host stays out of the tunnel in both modes, even against "*"; the
// connectivity check stays in it, even with an empty list.
TEST(HostMatcher, KnowsWildcardsAndTheBuiltInNames) {
  std::string vendor(product::device_management_hosts[0]), check(product::connectivity_check_host);
  HostMatcher excluded(hosts(SplitConfig::Exclude, {"*.A.example.", "*b.example", "c.example"}));
  for (std::string name :
       {"x.y.a.example", "b.example", "ab.example", "c.example", vendor.c_str()}) {
    EXPECT_TRUE(excluded.matches(name)) << name;
  }
  for (std::string name : {"a.example", "xa.example", "x.c.example", check.c_str()}) {
    EXPECT_FALSE(excluded.matches(name)) << name;
  }
  EXPECT_FALSE(HostMatcher(hosts(SplitConfig::Include, {"*"})).matches(vendor));
  EXPECT_TRUE(HostMatcher(hosts(SplitConfig::Include, {})).matches(check));
}

// A connection whose tunnel is in the extension; the test confirms its routes.
struct Connection {
  explicit Connection(SplitConfig::Mode mode, DynamicSplitTunnelCache known = {})
      : cache(known),
        routes(std::make_shared<LiveSplitRoutes>(TunnelRouting{.mode = mode}, status->subscribe())),
        tracker(hosts(mode, {"wiki.example"}), cache, IpRange(fixed),
                std::make_unique<NeRouteManager>(routes)) {
    firewall::FirewallTransactionBuilder()
        .start({}, firewall::CatchAllPolicy::Ignore)
        .fire_and_forget(firewall.commander());
  }

  // Ends when the answer may go on.
  async::TaskHandle<> answer(std::vector<AnsweredHost> hosts) {
    // The call has to succeed and to find an update to wait for, or value() fails. The tracker
    // runs before the task is spawned, so answers are checked in the order of the calls.
    return async::spawn("answer",
                        coordinator.submit(tracker.check_split_tunnel(hosts).value().value()));
  }
  async::TaskHandle<> answer(std::string_view ip) {
    return answer({{{"wiki.example"}, {address(ip)}}});
  }

  Task<> confirm_routes() {
    // The generation is the number of addresses so far, so this confirms all of them; the sleep
    // lets the waiting tasks run.
    status->send({.generation = routes->pending_update().generation});
    co_await async::sleep(1s);
  }

  const std::vector<ip::Network> fixed{network("192.0.2.53/32")};
  // Optional so that a test can drop the sender, as when the updater stops. It stands before
  // routes, whose constructor needs a subscription to it.
  std::optional<async::WatchSender<RouteUpdateStatus>> status{RouteUpdateStatus()};
  firewall::TestFirewall firewall;
  DynamicSplitTunnelCache cache;
  std::shared_ptr<LiveSplitRoutes> routes;
  DnsSplitTracker tracker;
  SplitUpdateCoordinator coordinator{firewall.commander()};
};

ASYNC_TEST(DnsSplitTracker, HoldsAnswersUntilRouteAndRuleAreInForce) {
  Connection connection(SplitConfig::Exclude);
  auto first = connection.answer({{{"b.cdn.example.", "A.cdn.example.", "Wiki.Example."},
                                   {address("203.0.113.9"), address("192.0.2.53")}}});
  auto second = connection.answer("203.0.113.9");
  co_await connection.routes->resolved();
  co_await async::sleep(1s);
  EXPECT_FALSE(first.ended() || second.ended());
  EXPECT_THAT(connection.routes->pending_update().routing.networks,
              ElementsAre(network("203.0.113.9/32")));

  co_await connection.confirm_routes();
  EXPECT_TRUE(first.ended() && second.ended());
  EXPECT_THAT(
      connection.firewall.filter().rules(),
      AllOf(HasSubstr("pass out quick from any to 203.0.113.9\n"), Not(HasSubstr("192.0.2.53"))));
  // One load for the start and one for the address, which both answers share.
  EXPECT_EQ(connection.firewall.filter().loads(), 2);

  Connection next(SplitConfig::Exclude, connection.cache);
  // The cache already knows the address, so the answer is released without a confirmation and no
  // generation is asked for.
  co_await next.answer("203.0.113.9").wait();
  EXPECT_EQ(next.routes->pending_update().generation, 0);
}

ASYNC_TEST(DnsSplitTracker, IgnoresFixedAddressesAndOtherNames) {
  Connection connection(SplitConfig::Include);
  const std::vector<AnsweredHost> hosts = {{{"wiki.example"}, {address("192.0.2.53")}},
                                           {{"b.example", "a.example"}, {address("203.0.113.9")}}};
  EXPECT_FALSE(connection.tracker.check_split_tunnel(hosts).value());
  co_return;
}

ASYNC_TEST(DnsSplitTracker, TriesAFailedAddressAgainWithTheNextAnswer) {
  Connection connection(SplitConfig::Include);
  // The start has to be loaded first, or the failure set below would hit it instead of the
  // address's rule.
  co_await connection.firewall.settled();
  events::Capture log("split_tunnel::update_coordinator");
  connection.firewall.filter().fail_next_loads(1);
  auto first = connection.answer("203.0.113.9"), second = connection.answer("203.0.113.9");
  co_await connection.confirm_routes();
  EXPECT_THAT(log.lines(),
              testing::UnorderedElementsAre(HasSubstr("no room for rules"),
                                            HasSubstr("split firewall update cancelled")));
  EXPECT_THAT(connection.cache.snapshot(), IsEmpty());

  // No confirmation this time: the routes still hold the address as generation 1, which is
  // confirmed, and only the rule must be loaded again.
  co_await connection.answer("203.0.113.9").wait();
  EXPECT_THAT(connection.firewall.filter().rules(),
              HasSubstr("block drop out quick from any to 203.0.113.9"));
  EXPECT_THAT(connection.cache.snapshot(), ElementsAre(address("203.0.113.9")));
}

ASYNC_TEST(SplitUpdateCoordinator, ReleasesAnswersWhoseRoutesWillNotCome) {
  using End = void (*)(Connection&);
  const std::pair<End, const char*> cases[] = {
      {[](Connection& it) { it.status->send({.failed = true}); }, "route update failed"},
      {[](Connection& it) { it.status.reset(); }, "Network Extension route updater stopped"},
      {[](Connection& it) { it.coordinator.close(); }, "split update canceled"},
  };
  for (auto [end, reason] : cases) {
    Connection connection(SplitConfig::Exclude);
    events::Capture log("split_tunnel::update_coordinator");
    auto held = connection.answer("203.0.113.9");
    EXPECT_FALSE(co_await async::timeout(1h, connection.coordinator.drained()));
    end(connection);
    co_await connection.coordinator.drained();
    co_await held.wait();
    EXPECT_THAT(log.lines(), ElementsAre(HasSubstr(reason)));

    // After close() a new address is released without a confirmation and brings no load: the one
    // counted is the start.
    connection.coordinator.close();
    co_await connection.answer("203.0.113.10").wait();
    EXPECT_EQ(connection.firewall.filter().loads(), 1);
  }
}

}  // namespace
}  // namespace split_tunnel
