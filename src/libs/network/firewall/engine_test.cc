/*
 * Drives the engine, the captive lock, the edge window and the filter's watcher against a recorded
 * filter, which keeps the text of its rules, counts loads and fails on request. The tests send
 * changes through the commander and compare the rules that result. What a dropped lock or window
 * sends has no answer to wait for, so the tests wait for the firewall to settle before they look.
 */
#include "firewall/engine.h"

#include <gmock/gmock.h>

#include "async/join.h"
#include "async/testing.h"
#include "events/capture.h"
#include "firewall/captive_lock.h"
#include "firewall/edge_window.h"
#include "firewall/pf_watcher.h"
#include "firewall/test_firewall.h"
#include "test_network/test_network.h"

namespace firewall {
namespace {

using async::Task;
using test_network::address;
using test_network::network;
using testing::Contains;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using Builder = FirewallTransactionBuilder;
using enum EngineChange;

Task<> start(TestFirewall* firewall) {
  EXPECT_TRUE(co_await Builder().start({}, CatchAllPolicy::Deny).commit(firewall->commander()));
}

// Sends engine changes without the builder, all in one transaction. An empty list is valid and is
// answered with the state that the engine is in afterwards.
Task<Result<FirewallState>> order(TestFirewall* firewall, std::vector<EngineChange> changes) {
  auto answer = firewall->commander().send({.of_engine = changes});
  co_return (co_await answer.receive()).value();
}

// A `quick` rule decides for the first packet it matches, so the order of the text is part of what
// is tested. The input also has cases that must leave no trace: `en9` is replaced by the later
// `awdl0`, the repeated `edge_v6` gives one rule, and as a resolver in the tunnel it gives none,
// the tunnel having only an IPv4 address.
ASYNC_TEST(Engine, BuildsTheRulesInTheirOrder) {
  TestFirewall firewall;
  ip::SocketAddress edge{address("192.0.2.1"), 443}, edge_v6{address("2001:db8::1"), 500};
  CO_ASSERT(
      co_await Builder()
          .start({address("192.0.2.2")}, CatchAllPolicy::Ignore)
          .allow_interface("utun4", {address("100.96.0.2")})
          .allow_dns_resolvers_in_tunnel({{address("192.0.2.53"), 53}, edge_v6}, {Protocol::Udp})
          .allow_interfaces({"en9"})
          .allow_interfaces({"awdl0"})
          .allow_anycast_excluded_ips({address("192.0.2.11")})
          .allow_speedtest_excluded_ips({address("192.0.2.12")})
          .allow_tunnel(Protocol::Udp, {edge_v6, edge, edge_v6})
          .allow_tunnel(Protocol::Tcp, {edge})
          .allow_dns_resolvers({{address("192.0.2.54"), 853}}, {Protocol::Tcp})
          .allow_network_resolvers({address("10.0.0.1")})
          .set_apple_captive({{network("17.0.0.0/8")}})
          .set_allowed_subnets({network("10.0.0.0/8")})
          .add_dropped_subnets({network("fd00::/8")})
          .allow_customer_managed_endpoints({address("192.0.2.13")})
          .commit(firewall.commander()));
  // With `Ignore` there is no closing block rule; the dropped subnets come last, after everything
  // that is allowed.
  EXPECT_EQ(firewall.filter().rules(), R"(pass quick on lo0 from any to any
pass out quick on utun4 inet proto udp from 100.96.0.2 to 192.0.2.53 port = 53
pass in quick on utun4 inet proto udp from 192.0.2.53 port = 53 to 100.96.0.2
block drop out quick on utun4 from any to 100.96.0.2 keep state
pass out quick on utun4 from 100.96.0.2 to any keep state
pass out quick on utun4 from fe80::/10 to any keep state
pass in quick on utun4 from any to any keep state
pass in quick on awdl0 from any to any
pass out quick on awdl0 from any to any
pass out quick inet proto udp from any port = 68 to any port = 67 keep state
pass in quick inet proto udp from any port = 67 to any port = 68
pass in quick inet proto udp from any port = 68 to any port = 67 keep state
pass out quick inet proto udp from any port = 67 to any port = 68 keep state
pass out quick inet6 proto udp from fe80::/10 port = 546 to ff02::1:2 port = 547 keep state
pass in quick inet6 proto udp from fe80::/10 port = 546 to ff02::1:2 port = 547 keep state
pass out quick inet6 proto udp from ff02::1:2 port = 547 to fe80::/10 port = 546 keep state
pass out quick inet6 proto udp from fe80::/10 port = 546 to ff05::1:3 port = 547 keep state
pass in quick inet6 proto udp from fe80::/10 port = 546 to ff05::1:3 port = 547 keep state
pass out quick inet6 proto udp from ff05::1:3 port = 547 to fe80::/10 port = 546 keep state
pass out quick inet6 proto icmp6 from any to any
pass in quick inet6 proto icmp6 from any to any
pass in quick inet proto icmp from any to any
pass out quick inet proto tcp from any to 192.0.2.2 port = 443 keep state
pass out quick inet proto tcp from any to 192.0.2.11 port = 443 keep state
pass out quick inet proto icmp from any to 192.0.2.11 icmp-type echoreq
pass out quick inet proto udp from any to 192.0.2.12 keep state
pass out quick inet proto tcp from any to 192.0.2.12 port = 443 keep state
pass out quick inet proto udp from any to 192.0.2.1 port = 443 keep state
pass out quick inet6 proto udp from any to 2001:db8::1 port = 500 keep state
pass out quick inet proto tcp from any to 192.0.2.1 port = 443 keep state
pass out quick inet proto icmp from any to 192.0.2.1 icmp-type echoreq
pass out quick inet proto tcp from any to 192.0.2.54 port = 853
pass in quick inet proto tcp from 192.0.2.54 port = 853 to any
pass out quick inet proto udp from any to 10.0.0.1 port = 53
pass in quick inet proto udp from 10.0.0.1 port = 53 to any
pass out quick inet proto tcp from any to 10.0.0.1 port = 53
pass in quick inet proto tcp from 10.0.0.1 port = 53 to any
pass out quick proto udp from any to any port = 53 user = 0 keep state label "window 1"
pass out quick proto udp from any to any port = 53 user = 65 keep state label "window 1"
pass out quick proto tcp from any to 17.0.0.0/8 keep state label "window 1"
pass out quick from any to 10.0.0.0/8
pass in quick from 10.0.0.0/8 to any
pass out quick inet from any to 192.0.2.13
pass in quick inet from 192.0.2.13 to any
block drop out quick from any to fd00::/8
block drop in quick from fd00::/8 to any
)");

  // A reset keeps the host given to `start` and the customer's endpoint, and takes back the rest.
  // The policy becomes one of blocking, and with the tunnel's interface gone the rules for port
  // 123 appear.
  CO_ASSERT(co_await Builder().reset().commit(firewall.commander()));
  // The text begins with the end of the last general rule, to show that nothing stands between
  // that and the first host.
  EXPECT_THAT(firewall.filter().rules(), testing::EndsWith(R"(icmp from any to any
pass out quick inet proto tcp from any to 192.0.2.2 port = 443 keep state
pass out quick proto udp from any to any port = 123 user = 0 keep state label "window 3"
pass out quick proto udp from any to any port = 123 user = 266 keep state label "window 3"
pass out quick inet from any to 192.0.2.13
pass in quick inet from 192.0.2.13 to any
block drop in from any to any
block return out from any to any
)"));
}

ASYNC_TEST(Engine, EndsAlikeHoweverChangesFallIntoBatches) {
  // Each case has the changes in their order and whether rules are loaded in the end.
  const std::pair<std::vector<EngineChange>, bool> cases[] = {
      {{Start, Stop}, false},
      {{Start, EnterCaptiveLogin}, false},
      {{Start, EnterCaptiveLogin, LeaveCaptiveLogin}, true},
      {{Start, EnterCaptiveLogin, Start}, false},
      {{Start, EnterCaptiveLogin, Start, LeaveCaptiveLogin}, true},
      {{Start, Stop, LeaveCaptiveLogin}, false},
      {{Start, EnterCaptiveLogin, Stop, LeaveCaptiveLogin}, false},
      {{EnterCaptiveLogin, LeaveCaptiveLogin}, false},
  };
  for (const auto& [changes, loaded] : cases) {
    // Cuts each list at every place before its end. {Start, Stop} runs as {} then {Start, Stop},
    // and as {Start} then {Stop}. The first answer is awaited before the second part is sent, so
    // the parts cannot fall into one batch.
    for (auto cut = changes.begin(); cut != changes.end(); ++cut) {
      // A new firewall for each cut, as the wish would carry over.
      TestFirewall firewall;
      std::ignore = co_await order(&firewall, {changes.begin(), cut});
      auto state = co_await order(&firewall, {cut, changes.end()});
      EXPECT_EQ(state, loaded ? FirewallState::Enabled : FirewallState::Disabled);
      co_await firewall.settled();  // a transaction without orders changes nothing
      EXPECT_EQ(!firewall.filter().rules().empty(), loaded);
    }
  }
}

ASYNC_TEST(Engine, FailsAWholeBatchAndLoadsItsChangesNextTime) {
  TestFirewall firewall;
  co_await start(&firewall);
  CO_ASSERT(co_await order(&firewall, {EnterCaptiveLogin}));

  // One failure is enough to fail both transactions below, because they share a load: the count of
  // 2 is the load of `start` and this failed one. Taking the rules away for the login does not
  // count.
  firewall.filter().fail_next_loads(1);
  auto adding = Builder().add_allowed_subnets({network("10.0.0.0/8")}).commit(firewall.commander());
  auto reloaded = co_await order(&firewall, {LeaveCaptiveLogin});
  EXPECT_EQ(reloaded.error().to_text(),
            "An error occurred while trying to apply firewall rules: no room for rules");
  EXPECT_EQ((co_await std::move(adding)).error(), reloaded.error());
  EXPECT_EQ(firewall.filter().loads(), 2);

  // The empty transaction brings no change of its own. That the subnet appears shows that the
  // configuration kept it through the failed load, and `Enabled` that the wish to leave the login
  // was kept too.
  EXPECT_EQ(co_await order(&firewall, {}), FirewallState::Enabled);
  EXPECT_THAT(firewall.filter().rules(), HasSubstr("10.0.0.0/8"));
}

// Three busy answers and a success make 4 loads; four busy answers use up all tries and make 4
// more, hence 8. A failure that is not marked as busy is not tried again, as the test above shows
// with its single failed load.
ASYNC_TEST(Engine, TriesABusyFilterFourTimes) {
  TestFirewall firewall;
  firewall.filter().fail_next_loads(3, {"busy", true});
  EXPECT_TRUE(co_await order(&firewall, {Start}));
  firewall.filter().fail_next_loads(4, {"busy", true});
  EXPECT_EQ((co_await order(&firewall, {Start})).error(), (Error{Error::ApplyError, "busy"}));
  EXPECT_EQ(firewall.filter().loads(), 8);

  // A filter that cannot be switched on gives another kind of error than one that refuses the
  // rules.
  firewall.filter().switch_off(true);
  EXPECT_EQ((co_await order(&firewall, {Start})).error().kind, Error::FailedToEnable);
}

ASYNC_TEST(Engine, TakesItsRulesAlongWhenItEnds) {
  TestFirewall firewall;
  co_await start(&firewall);
  firewall.kill_engine();
  EXPECT_THAT(firewall.filter().rules(), IsEmpty());
  // A default `Error` is `NotRunning`. An order to the engine fails with it, while adding an empty
  // list of subnets has nothing to ask of the engine and succeeds.
  EXPECT_EQ((co_await Builder().stop().commit(firewall.commander())).error(), Error());
  EXPECT_TRUE(co_await Builder().add_allowed_subnets({}).commit(firewall.commander()));
  EXPECT_FALSE(co_await CaptiveLock::allow_captive_detection(firewall.commander()));
}

// Part of a rule that is there only while detection is allowed, so looking for it tells whether a
// lock is in force.
constexpr const char* probe_rule = "to any port = 80 user = 0";

ASYNC_TEST(CaptiveLock, OpensForAsLongAsItIsHeld) {
  TestFirewall firewall;
  // Without a started firewall there is nothing to open, and no lock is given.
  EXPECT_FALSE(co_await CaptiveLock::allow_captive_detection(firewall.commander()));
  co_await start(&firewall);
  std::string closed = firewall.filter().rules();
  EXPECT_THAT(closed, Not(HasSubstr(probe_rule)));

  auto lock = co_await CaptiveLock::allow_captive_detection(firewall.commander());
  EXPECT_THAT(firewall.filter().rules(), HasSubstr(probe_rule));
  // The transition uses up the old lock and gives a new one that stands for both steps. Dropping
  // that one must bring back the rules from before detection, not those with the probe's
  // exceptions.
  lock = co_await CaptiveLock::transition_to_captive_login(std::move(lock.value()));
  EXPECT_THAT(firewall.filter().rules(), IsEmpty());
  lock.reset();
  co_await firewall.settled();
  EXPECT_EQ(firewall.filter().rules(), closed);
}

// The exceptions belong to all holders together: the first lock to go must leave them for the
// second, and the last one closes them.
ASYNC_TEST(CaptiveLock, StaysOpenForTheOthersThatHoldOne) {
  TestFirewall firewall;
  co_await start(&firewall);
  auto recheck = co_await CaptiveLock::allow_captive_detection(firewall.commander());
  auto attempt = co_await CaptiveLock::allow_captive_detection(firewall.commander());
  recheck.reset();
  co_await firewall.settled();
  EXPECT_THAT(firewall.filter().rules(), HasSubstr(probe_rule));
  attempt.reset();
  co_await firewall.settled();
  EXPECT_THAT(firewall.filter().rules(), Not(HasSubstr(probe_rule)));
}

ASYNC_TEST(CaptiveLock, ALoginThatIsGivenUpHalfWayIsReverted) {
  TestFirewall firewall;
  co_await start(&firewall);
  std::string closed = firewall.filter().rules();
  auto lock = co_await CaptiveLock::allow_captive_detection(firewall.commander());
  // Polls the transition once and drops it unfinished, which the false result confirms. The lock
  // was moved into it, so its end has to undo both the detection and whatever part of the login
  // was already ordered.
  EXPECT_FALSE(
      co_await async::poll_once(CaptiveLock::transition_to_captive_login(std::move(*lock))));
  co_await firewall.settled();
  EXPECT_EQ(firewall.filter().rules(), closed);
}

ASYNC_TEST(CaptiveLock, IsRevertedOnceByATransactionThatCarriesIt) {
  TestFirewall firewall;
  co_await start(&firewall);
  // The closing transaction reverts the lock itself and takes it along, so that the lock does not
  // revert once more when it goes. Without a failure that makes 1 load; with one failure a second
  // load has to follow, which makes 2.
  for (std::size_t failures : {0, 1}) {
    auto lock = co_await CaptiveLock::allow_captive_detection(firewall.commander());
    int loads = firewall.filter().loads();
    firewall.filter().fail_next_loads(failures);
    Builder closing;
    closing.revert_captive_portal_lock(lock.value());
    std::ignore = co_await closing.commit_with_captive_lock(std::move(lock), firewall.commander());
    // Leaves time for a surplus load to show up. Settling would send a transaction of its own and
    // disturb the count.
    co_await async::sleep(std::chrono::seconds(1));
    EXPECT_EQ(firewall.filter().loads() - loads, 1 + failures);
    EXPECT_THAT(firewall.filter().rules(), Not(HasSubstr(probe_rule)));
  }
}

ASYNC_TEST(EdgeWindow, LeavesOnlyTheWinnersHole) {
  TestFirewall firewall;
  co_await start(&firewall);
  std::string closed = firewall.filter().rules();
  // TCP is asked for twice and the endpoint has no IPv6 address. Neither may add a rule; an unset
  // address would show as `::` in the text.
  auto open = [&] {
    return EdgeFirewallWindow::open({{.v4 = {address("192.0.2.1"), 443}}}, firewall.commander(),
                                    {Protocol::Tcp, Protocol::Udp, Protocol::Tcp});
  };
  auto tcp_hole = HasSubstr("tcp from any to 192.0.2.1 port = 443");
  {
    auto window = co_await open();
    EXPECT_THAT(firewall.filter().rules(), AllOf(tcp_hole, Not(HasSubstr("to :: "))));
  }
  // The window went out of scope without a winner, so both holes must be closed again.
  co_await firewall.settled();
  EXPECT_EQ(firewall.filter().rules(), closed);

  firewall.filter().fail_next_loads(1);
  // The failed load has left the exceptions in the configuration, so a failed window must take
  // them out again, or the next load would open them.
  EXPECT_FALSE(co_await open());
  co_await firewall.settled();
  EXPECT_EQ(firewall.filter().rules(), closed);
  {
    // After the window is settled, its end must no longer touch the winner's hole, while the
    // loser's is already gone.
    auto window = co_await open();
    EXPECT_TRUE(co_await window->settle(Protocol::Udp));
  }
  co_await firewall.settled();
  EXPECT_THAT(firewall.filter().rules(),
              AllOf(Not(tcp_hole), HasSubstr("udp from any to 192.0.2.1 port = 443")));
}

// The filter is switched off twice and switched on again by the watcher each time, but only the
// first time is reported. The counts 0, 1, 1, 1 are totals of the captured lines, not new ones per
// call.
TEST(Watcher, ReportsAnIncidentOnce) {
  auto filter = std::make_shared<RecordedFilter>();
  auto handle = filter->open();
  events::Capture log("sentry-message");
  auto reports_after = [&](bool switched_off) {
    if (switched_off) filter->switch_off();
    EXPECT_TRUE(ensure_firewall_enabled(*handle));
    EXPECT_EQ(handle->is_running(), true);
    return log.lines().size();
  };
  EXPECT_EQ(reports_after(false), 0);
  EXPECT_EQ(reports_after(true), 1);
  EXPECT_EQ(reports_after(true), 1);
  EXPECT_EQ(reports_after(false), 1);

  // This time the filter stays off whatever is tried, which is returned as an error and reported
  // under a message of its own.
  filter->switch_off(true);
  EXPECT_EQ(ensure_firewall_enabled(*handle).error().to_text(),
            R"(UnableToEnablePf("switched off for good"))");
  EXPECT_THAT(log.lines(),
              Contains(HasSubstr("debug_unreachable: 'critical: pf cannot be re-enabled'")));
}

}  // namespace
}  // namespace firewall
