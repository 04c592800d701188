// Connecting, failing, trying again and shutting down.

#include "actor_connection/test_world.h"
#include "events/capture.h"

namespace actor_connection::test {
namespace {

using namespace connection_requests;
using async::sleep;
using daemon_status::PacketTunnelSetup;
using edge::ProtocolRacePreference;
using testing::HasSubstr;
using testing::Not;
using tunnel_protocol::TunnelConnectionError;
using vayl_ipc::IpcStatus;

// Shows as ConnectivityCheckFailed. Two in a row over HTTP/3 also swap the protocol race, which
// edge_is_away is not used for here.
const VaylStartupError failed_check{VaylStartupError::FailedConnectivityCheck,
                                    daemon_status::ConnectivityCheckFailureReason::Unknown};
const VaylStartupError edge_is_away{VaylStartupError::HappyEyeballsFailure,
                                    TunnelConnectionError{TunnelConnectionError::TimedOut}};

ASYNC_TEST(Switch, BringsUpFirewallAndConnectionAndTakesBothAway) {
  World world;
  world.settings.always_on = false;
  co_await world.start();
  EXPECT_EQ(world.rules(), "");
  EXPECT_EQ(world.attempts(), 0);

  world.settings.always_on = true;
  co_await world.publish_settings();
  // No time has been given for the start yet: the rules must be there before the connection is.
  EXPECT_THAT(world.rules(), HasSubstr(api_address.to_text()));
  co_await sleep(start_takes);
  EXPECT_EQ(std::get<daemon_status::Connected>(world.status).edge_connection_source_ip,
            ip::Address(192, 168, 1, 2));

  world.settings.always_on = false;
  co_await world.publish_settings();
  EXPECT_EQ(world.take_story(), (Texts{"Connecting", "Connected", "Manual"}));
  EXPECT_EQ(world.host->running, 0);
  EXPECT_EQ(world.rules(), "");
}

// The switch goes off before start_takes has passed. The minute that follows gives a late success
// or a retry time to show itself, and neither may.
ASYNC_TEST(Switch, CancelsAStart) {
  World world;
  co_await world.start();
  world.settings.always_on = false;
  co_await world.publish_settings();
  co_await sleep(1min);
  EXPECT_EQ(world.take_story(), (Texts{"Connecting", "Manual"}));
  EXPECT_EQ(world.host->running, 0);
}

ASYNC_TEST(Switch, EndsACheckOfTheNetworkWhoseVerdictWouldHideIt) {
  World world;
  world.host->spoils_https = true;
  world.host->start_failures = {edge_is_away};
  co_await world.start();
  // The start fails after start_takes and the check begins 5 s later, so 50 ms more lands in the
  // middle of it. The assertion below makes sure of that, as the test would prove nothing
  // otherwise.
  co_await sleep(start_takes + 5050ms);
  CO_ASSERT(world.host->rechecks == 1);
  world.settings.always_on = false;
  co_await world.publish_settings();
  co_await sleep(1min);
  // Had the check not been cancelled, its verdict would have been published over Manual.
  EXPECT_EQ(world.story.back(), "Manual");
}

ASYNC_TEST(States, AreLoggedWithWhatHasChangedThem) {
  events::Capture log("actor_connection::run_loop");
  World world;
  // Our own resolver among the network's brings about DnsDelay, and the failed check brings about
  // Retry, so that one run passes through all the states expected below.
  world.network = with_own_resolver(home());
  world.host->start_failures = {failed_check};
  co_await world.start();
  co_await sleep(1min);
  co_await world.bus.stop();

  Texts changes;
  for (const std::string& line : log.lines()) {
    // Cut at "from=", so that what the log puts before it does not matter.
    if (line.contains("changed its state")) changes.push_back(line.substr(line.find("from=")));
  }
  // DnsDelay comes twice: the first delay cleared its deadline when it ran out, and the network
  // still lists our resolver when the retry begins.
  EXPECT_EQ(changes, (Texts{"from=Down to=DnsDelay event=startup",
                            "from=DnsDelay to=Connecting event=dns_restore_delay",
                            "from=Connecting to=Retry event=connection_driver",
                            "from=Retry to=DnsDelay event=connectivity_recheck_result",
                            "from=DnsDelay to=Connecting event=dns_restore_delay",
                            "from=Connecting to=Connected event=connection_driver",
                            "from=Connected to=ShuttingDown event=shutdown"}));
}

using connection_errors::PacketTunnelStartFailure;

VaylStartupError extension_cannot_start(PacketTunnelStartFailure failure) {
  using namespace connection_errors;
  // The failure is wrapped as a real start would report it: inside a connect error, inside a
  // startup error of the extension.
  const NetworkExtensionConnectError error{NetworkExtensionConnectError::PacketTunnelCannotStart,
                                           failure};
  return {VaylStartupError::NetworkExtension,
          NetworkExtensionStartupError{NetworkExtensionStartupError::Connect, error}};
}
VaylStartupError needs_approval() {
  return extension_cannot_start(
      {PacketTunnelStartFailure::SetupRequired, PacketTunnelSetup::VpnConfigurationApproval});
}

ASYNC_TEST(Switch, BeginsTheNextAttemptAlsoWhenItIsOnAlready) {
  World world;
  world.host->start_failures = {needs_approval()};
  co_await world.start();
  // Less than the 30 s for which a needed approval is left on display, so no retry has come yet.
  co_await sleep(20s);
  EXPECT_EQ(world.take_story(), (Texts{"Connecting", "PacketTunnelSetupRequired"}));

  // The first request begins the second attempt. The second one finds a connection and must leave
  // the count at 2.
  for (int i = 0; i < 2; ++i) {
    co_await bus::send(daemon_status::Connect{});
    co_await sleep(1min);
    EXPECT_EQ(world.attempts(), 2);
  }
  EXPECT_EQ(world.take_story(), (Texts{"Connecting", "Connected"}));
}

ASYNC_TEST(DnsDelay, EndsAfterFiveSecondsOrWhenTheResolversAreBack) {
  World world;
  world.network = with_own_resolver(home());
  co_await world.start();
  co_await sleep(3s);
  EXPECT_EQ(in_short(world.status), "Connecting") << "nobody has disconnected it";
  // The deadline stands at 5 s. This comes at 3 s, and 1.9 s later, at 4.9 s, there is still no
  // attempt; the remaining 100 ms complete the five seconds.
  co_await bus::send(daemon_status::Restart{});  // does not prolong it
  co_await sleep(1900ms);
  EXPECT_EQ(world.attempts(), 0);
  co_await sleep(100ms + start_takes);
  EXPECT_EQ(world.host->running, 1);

  // The network still lists our resolver, so a new delay begins. It is cut short after 1 s by a
  // network without it, where the second attempt begins at once.
  co_await bus::send(daemon_status::Reconnect{});
  co_await sleep(1s);
  EXPECT_EQ(world.attempts(), 1);
  co_await world.move_to(home());
  EXPECT_EQ(world.attempts(), 2);
}

// The last wait is far longer than the delay, so a deadline that still led to an attempt would
// show in the count.
ASYNC_TEST(DnsDelay, DoesNotConnectWhoHasSwitchedOffMeanwhile) {
  World world;
  world.network = with_own_resolver(home());
  co_await world.start();
  world.settings.always_on = false;
  co_await world.publish_settings();
  co_await sleep(1min);
  EXPECT_EQ(world.attempts(), 0);
}

ASYNC_TEST(FailedStart, IsRepeatedBehindTheFirewallOnceTheNetworkWorks) {
  World world;
  world.host->start_failures = {failed_check};
  world.host->network_works = false;
  co_await world.start();
  // 100 ms before the check is due, which is 5 s after the failure.
  co_await sleep(start_takes + 4900ms);
  EXPECT_EQ(world.take_story(), (Texts{"Connecting", "ConnectivityCheckFailed"}));
  EXPECT_EQ(world.host->rechecks, 0);
  const std::string closed = world.rules();
  // The rules of the pause admit the API but no longer name the tunnel's interface.
  EXPECT_THAT(closed, AllOf(HasSubstr(api_address.to_text()), Not(HasSubstr("utun9"))));

  // Now 5.05 s after the failure, so the check is under way and the rules are open for it. Four
  // seconds later it has failed and they are as before.
  co_await sleep(150ms);
  EXPECT_NE(world.rules(), closed) << "open for the check";
  co_await sleep(4s);
  EXPECT_EQ(world.rules(), closed);
  EXPECT_EQ(world.host->rechecks, 1);
  EXPECT_EQ(world.attempts(), 1);

  world.host->network_works = true;
  // About 11 s after the failure, before the time for the start itself: room for one further
  // check, which now succeeds and leads to the attempt.
  co_await sleep(2s + start_takes);
  EXPECT_EQ(world.story.back(), "Connected");
  EXPECT_EQ(world.host->rechecks, 2);
}

// The hosts that the checks ask may be barred, down, or have names that the network does not know.
ASYNC_TEST(FailedStart, IsRepeatedEachMinuteWhateverTheChecksSay) {
  for (bool network_works : {false, true}) {
    World world;
    // More failures than the hours below can use up, so no start succeeds before they are cleared.
    world.host->start_failures.assign(1000, edge_is_away);
    world.host->network_works = network_works;
    co_await world.start();
    co_await sleep(1min);
    EXPECT_GE(world.attempts(), 4);
    co_await sleep(1h);
    // At least 4 attempts fall in the first minute and about one in each minute after that, which
    // makes 60 to 80 in all.
    EXPECT_THAT(world.attempts(), testing::AllOf(testing::Ge(60), testing::Le(80)));
    const int checks = world.host->rechecks;
    co_await sleep(1h);
    // At most two checks a minute, even after hours without success.
    EXPECT_LE(world.host->rechecks, checks + 120);

    const std::size_t before = world.attempts();
    co_await world.move_to(cafe());
    co_await sleep(1min);
    EXPECT_GE(world.attempts(), before + 4) << "soon again on another network";
    co_await sleep(1h);
    world.host->start_failures.clear();
    // A pause lasts a minute at most, so one minute and one start are enough to connect.
    co_await sleep(1min + start_takes);
    EXPECT_EQ(world.story.back(), "Connected");
  }
}

ASYNC_TEST(FailedStart, IsSoonRepeatedWhenTheNetworkHasChangedDuringIt) {
  World world;
  world.host->start_failures.assign(1000, edge_is_away);
  co_await world.start();
  co_await sleep(1h);
  while (in_short(world.status) != "Connecting") co_await sleep(100ms);
  const std::size_t before = world.attempts();
  co_await world.move_to(cafe());
  // The change does not break off the running start. When that fails, the next follows within 10
  // s, not after the minute that an hour of failures has led to.
  EXPECT_EQ(world.attempts(), before);
  co_await sleep(10s);
  EXPECT_EQ(world.attempts(), before + 1);
}

ASYNC_TEST(FailedStart, IsRepeatedAtOnceForWhoeverAsksDuringAPause) {
  World world;
  co_await world.start();
  // While the start is still busy, a request for a connection adds nothing.
  co_await bus::send(daemon_status::Connect{});
  co_await world.settle();
  EXPECT_EQ(world.attempts(), 1);
  // The order shares its context with the run loop, so the fact set here is seen there: the start
  // now counts as pausing, and the next request replaces it.
  world.host->orders.back().attempt_context.set(&connect_attempt::AttemptFacts::is_pausing, true);
  co_await bus::send(daemon_status::Connect{});
  co_await world.settle();
  EXPECT_EQ(world.attempts(), 2);
}

ASYNC_TEST(FailedStart, IsRepeatedWhenAnotherProgramHasLeftThePort) {
  World world;
  world.host->port_is_taken = true;
  world.host->start_failures = {{VaylStartupError::ProxyAddressNotAvailable}};
  co_await world.start();
  co_await sleep(1h);
  // A whole hour passes with neither another attempt nor a check of the network, because only the
  // port is being watched.
  EXPECT_EQ(world.attempts(), 1);
  EXPECT_EQ(world.host->rechecks, 0);
  EXPECT_EQ(world.story.back(), "ProxyAddressBound");
  world.host->port_is_taken = false;
  // The port is looked at every 5 s, so one such interval and one start are enough.
  co_await sleep(5s + start_takes);
  EXPECT_EQ(world.story.back(), "Connected");
}

ASYNC_TEST(FailedStart, IsPutDownToTheNetworkThatHasGoneMeanwhile) {
  World world;
  world.host->start_failures = {edge_is_away};
  world.host->network_works = false;
  co_await world.start();
  // The network goes while the start is running. The failure that follows would otherwise be shown
  // as one of the edge, though the cause is nearer.
  co_await world.move_to({});
  co_await sleep(start_takes);
  EXPECT_EQ(world.take_story(), (Texts{"Connecting", "NoNetwork"}));
}

// Nobody has switched the connection off.
ASYNC_TEST(FailedStart, ForAnInternalReasonIsNotPutDownToTheUser) {
  World world;
  // Has no status of its own to show, so the end is published as a runtime failure of the tunnel,
  // which reads InternalTunnelError and not Manual.
  world.host->start_failures = {{VaylStartupError::FailedToSetDns}};
  co_await world.start();
  co_await sleep(start_takes + 1s);
  EXPECT_EQ(world.take_story(), (Texts{"Connecting", "InternalTunnelError"}));
  co_await sleep(1min);
  EXPECT_EQ(world.story.back(), "Connected");
}

ASYNC_TEST(FailedStart, OverANarrowIpv6PathIsRepeatedAtOnceOverIpv4AndOnlyOnce) {
  World world;
  const VaylStartupError narrow = {VaylStartupError::TunnelInitializationError,
                                   TunnelConnectionError{TunnelConnectionError::Ipv6PathMtuTooLow}};
  world.host->start_failures = {narrow, narrow};
  co_await world.start();
  // Room for three starts in a row. There are only two, as the second failure of this kind has to
  // wait for the usual pause, after which the third start connects.
  co_await sleep(start_takes * 3);
  EXPECT_EQ(world.attempts(), 2);
  co_await sleep(10s);
  EXPECT_EQ(world.story.back(), "Connected");
}

ASYNC_TEST(FailedStart, IsNotFollowedUpOnceARestartHasConnected) {
  World world;
  world.host->start_failures = {failed_check};
  co_await world.start();
  co_await sleep(start_takes);
  // Comes before the 5 s pause is over. The retry that was armed must go with it, or a check and
  // perhaps a third attempt would follow.
  co_await bus::send(daemon_status::Restart{});
  co_await sleep(1min);
  EXPECT_EQ(world.attempts(), 2);
  EXPECT_EQ(world.host->rechecks, 0);
}

ASYNC_TEST(FailedStart, TeachesNothingAboutTheNetworkThatFollowsDuringIt) {
  World world;
  world.host->start_failures = {failed_check, failed_check};
  co_await world.start();
  // The second attempt began 5 s after the first failure and is now under way. Its failure falls
  // on another network, so it must not be added to the first: two on the same network would have
  // swapped the race.
  co_await sleep(start_takes + 5200ms);
  EXPECT_EQ(world.attempts(), 2);
  co_await world.move_to(cafe());
  co_await sleep(1min);
  EXPECT_EQ(world.host->orders[2].attempt_context.facts().protocol_race_preference,
            ProtocolRacePreference::AsConfigured);
}

ASYNC_TEST(FailedStart, IsLoggedInFullUntilThreeHaveFailedAlike) {
  World world;
  world.host->start_failures.assign(5, failed_check);
  co_await world.start();
  co_await sleep(2min);
  // Six starts, five failed and one successful. The first three are logged in full; the rest are
  // muted, the successful one included. A Reconnect asked for by somebody starts the count again.
  EXPECT_EQ(world.host->muted_starts, (std::vector{false, false, false, true, true, true}));
  co_await bus::send(daemon_status::Reconnect{});
  co_await world.settle();
  EXPECT_FALSE(world.host->muted_starts.back());
}

ASYNC_TEST(Connection, ThatFailsAgainAndAgainIsNotLoggedInFullForEver) {
  World world;
  const VaylRuntimeError failure{VaylRuntimeError::GlissadeTimer};
  // Queued beforehand, so that each connection breaks soon after it is up. Twenty failures make 21
  // starts: 5 in full and 16 muted.
  for (int i = 0; i < 20; ++i) world.host->failures.sender.send(failure);
  co_await world.start();
  co_await sleep(2min);
  EXPECT_EQ(std::ranges::count(world.host->muted_starts, false), 5);
  EXPECT_EQ(std::ranges::count(world.host->muted_starts, true), 16);
  // One that has lasted begins it anew.
  world.host->failures.sender.send(failure);
  co_await world.settle();
  EXPECT_FALSE(world.host->muted_starts.back());
}

ASYNC_TEST(FailedStart, TwiceOverHttp3SwapsTheRaceUntilTheUplinkChanges) {
  World world;
  // Orders 1 and 2 fail as configured and order 3 is swapped. Order 4, after the Reconnect, stays
  // so even though order 3 has worked; order 5, on the other network, is as configured again.
  world.host->start_failures = {failed_check, failed_check};
  co_await world.start();
  co_await sleep(1min);
  co_await bus::send(daemon_status::Reconnect{});
  co_await sleep(1min);
  co_await world.move_to(cafe());

  std::vector<bool> swapped;
  for (const auto& order : world.host->orders) {
    swapped.push_back(order.attempt_context.facts().protocol_race_preference ==
                      ProtocolRacePreference::SwapPrimaryAndSecondary);
  }
  EXPECT_EQ(swapped, (std::vector{false, false, true, true, false}));
}

TEST(LearntPreferences, CountOnlyFailedChecksInARowAndPreferIpv4AfterASmallPath) {
  connect_attempt::AttemptFacts over_http3;
  over_http3.last_tunnel_protocol = vayl_stats::TunnelConnectionProtocol::Http3;
  LearntPreferences learnt;
  // Neither pair of failed checks is in a row: NoNetwork comes between the first two, and a
  // success before the third. The count therefore stands at 1 here, one short of a swap.
  learnt.record_vayl_failure(failed_check, over_http3);
  learnt.record_vayl_failure(VaylStartupError{VaylStartupError::NoNetwork}, over_http3);
  learnt.record_vayl_failure(failed_check, over_http3);
  learnt.record_success();
  learnt.record_vayl_failure(failed_check, over_http3);
  EXPECT_EQ(learnt.race, ProtocolRacePreference::AsConfigured);

  // Failures of a running connection do not break the row, so the failed check after these two is
  // the second one and swaps the race.
  learnt.record_vayl_failure(VaylRuntimeError{VaylRuntimeError::GlissadeTimer}, {});
  learnt.record_vayl_failure(
      VaylRuntimeError{VaylRuntimeError::TunnelError,
                       TunnelConnectionError{TunnelConnectionError::Ipv6PathMtuTooLow}},
      {});
  EXPECT_EQ(learnt.address_family, edge::AddressFamilyPreference::PreferIpv4);
  learnt.record_vayl_failure(failed_check, over_http3);
  EXPECT_EQ(learnt.race, ProtocolRacePreference::SwapPrimaryAndSecondary);

  // From here the facts say that the race was swapped already. One more failed check then turns it
  // back, without waiting for a second.
  over_http3.protocol_race_preference = learnt.race;
  learnt.record_vayl_failure(failed_check, over_http3);
  EXPECT_EQ(learnt.race, ProtocolRacePreference::AsConfigured);
}

ASYNC_TEST(BrokenConnection, IsReplacedAtOnceAndLeavesEvidenceEveryTwelveMinutes) {
  World world;
  co_await world.start_connected();
  // The failures come at about 0, 7 and 14 minutes. The second is within twelve minutes of the
  // first and leaves no evidence; the third is beyond them and does.
  for (int evidence : {1, 1, 2}) {
    world.host->failures.sender.send({VaylRuntimeError::DnsServeError, error::Error("gone")});
    co_await sleep(start_takes + 1ms);
    EXPECT_EQ(world.take_story(), (Texts{"InternalDNSError", "Connecting", "Connected"}));
    EXPECT_EQ(world.evidence, evidence);
    co_await sleep(7min);
  }
}

ASYNC_TEST(Firewall, ThatCannotBeLoadedKeepsTheDeviceFromConnecting) {
  World world;
  co_await world.start_connected();
  // Enough to outlast the retries of the next 30 s. The attempt counted below is the first
  // connection, which the Reconnect has already stopped.
  world.firewall.filter().fail_next_loads(1000);
  EXPECT_EQ(co_await bus::ask(Reconnect{}, bus::no_timeout), IpcStatus::ReconnectFailed);
  co_await sleep(30s);
  EXPECT_EQ(world.attempts(), 1);

  world.firewall.filter().fail_next_loads(0);
  // Nobody asks again: the recheck armed after the failed load brings the connection back.
  co_await sleep(30s);
  EXPECT_EQ(world.host->running, 1);
}

ASYNC_TEST(Firewall, LetsTheSystemLookForAPortalOnlyWhileThereIsNoNetwork) {
  World world;
  world.settings.captive_portal = 120;
  world.settings.apple_connectivity_check = {*ip::Network::from_text("203.0.113.0/24")};
  co_await world.start_connected();
  // Kept to compare with at the end, where the openings for the portal must have gone without a
  // trace.
  const std::string connected = world.rules();

  world.host->start_failures.assign(1000, {VaylStartupError::NoNetwork});
  world.host->network_works = false;
  co_await world.move_to({});
  co_await sleep(2s);
  EXPECT_EQ(world.story.back(), "NoNetwork");
  // The range from the settings and plain HTTP are open, as the system needs both to find a
  // portal.
  EXPECT_THAT(world.rules(), AllOf(HasSubstr("203.0.113.0/24"), HasSubstr("port = 80")));

  world.host->start_failures.clear();
  co_await world.move_to(home());
  co_await sleep(start_takes);
  EXPECT_EQ(world.rules(), connected);
}

ASYNC_TEST(Firewall, IsUpBeforeTheAddressesOfTheApiAreFound) {
  World world;
  world.host->api_lookup_takes = 10s;
  co_await world.start();
  // The look-up takes 10 s and has hardly begun, so these are the rules of the first load, with
  // the built-in addresses. The second load, after 10 s, adds the address that was found.
  EXPECT_THAT(world.rules(), HasSubstr("block return out from any to any"));
  co_await sleep(11s);
  EXPECT_THAT(world.rules(), HasSubstr(api_address.to_text()));
}

ASYNC_TEST(Firewall, IsUpBeforeAConnectionWithoutOneGivesWayToATunnel) {
  World world;
  world.settings.operation_mode = settings::OperationMode::DnsOverHttps;
  co_await world.start_connected();
  // This mode wants no base firewall even when connected, so the change of mode starts from an
  // open device.
  EXPECT_EQ(world.rules(), "");
  std::string at_stop;
  // Records the rules at the very moment of the stop. The alignment that follows a stop would be
  // too late, so the rules must have come with the change of settings.
  world.host->on_stop = [&] { at_stop = world.rules(); };
  world.settings.operation_mode = settings::OperationMode::Vayl;
  co_await world.publish_settings();
  EXPECT_THAT(at_stop, HasSubstr("block return out from any to any"));
}

ASYNC_TEST(Firewall, ClosesDnsAlsoWhenTheNetworkComesDuringAStart) {
  World world;
  world.network = {};
  co_await world.start();
  const auto all_dns = HasSubstr("proto udp from any to any port = 53");
  // Without a network there are no known resolvers to limit DNS to, so port 53 is open to all.
  // This must end as soon as the network comes, not when the start is over.
  EXPECT_THAT(world.rules(), all_dns);
  co_await world.move_to(home());
  EXPECT_THAT(world.rules(), Not(all_dns));
}

ASYNC_TEST(Firewall, IsLookedAfterEveryHalfMinuteWhileItShouldBeOn) {
  World world;
  co_await world.start();
  // The checks fall at 30 s and 60 s; the extra second lets the second one finish.
  co_await sleep(61s);
  EXPECT_EQ(world.host->filter_checks, 2);

  world.settings.operation_mode = settings::OperationMode::DnsOverHttps;
  co_await world.publish_settings();
  co_await sleep(1min);
  // Unchanged, since a firewall that should be off needs no looking after.
  EXPECT_EQ(world.host->filter_checks, 2);
  EXPECT_EQ(world.rules(), "");
}

ASYNC_TEST(PacketTunnel, IsRetiredOnceWhenNoAttemptIsToCome) {
  World world;
  world.settings.tunnel_provider = settings::TunnelProvider::NetworkExtension;
  world.host->start_failures = {failed_check};
  co_await world.start();
  co_await sleep(1min);
  // The first start failed, but a retry was to come, so the extension had to be kept through the
  // pause.
  EXPECT_EQ(world.retirements, 0);

  world.settings.always_on = false;
  co_await world.publish_settings();
  // Long enough for a second retirement to show, if one were repeated.
  co_await sleep(5min);
  EXPECT_EQ(world.retirements, 1);
}

bool is_carried_by(settings::TunnelProvider provider, const World& world) {
  // The last order may belong to an attempt that is not up, so it counts only while a connection
  // is running. This also keeps back() from an empty list.
  return world.host->running == 1 &&
         world.host->orders.back().settings->tunnel_provider == provider;
}

// Connects by the extension, which still needs the user's approval.
Task<> start_unapproved(World* world) {
  world->settings.tunnel_provider = settings::TunnelProvider::NetworkExtension;
  // The first start fails for want of approval, and the later tries of the extension fail as well
  // until a test sets extension_is_approved.
  world->host->start_failures = {needs_approval()};
  world->extension_is_approved = false;
  co_await world->start();
}

// The approval may come over the network.
ASYNC_TEST(PacketTunnel, IsCarriedByTheDaemonUntilTheExtensionIsApproved) {
  using enum settings::TunnelProvider;
  World world;
  co_await start_unapproved(&world);
  // The message stays readable for 30 s. Only then does the daemon take over, which the 5 s below
  // leave time for.
  co_await sleep(29s);
  EXPECT_EQ(world.take_story(), (Texts{"Connecting", "PacketTunnelSetupRequired"}));
  co_await sleep(5s);
  EXPECT_EQ(world.take_story().back(), "Connected");
  EXPECT_TRUE(is_carried_by(Daemon, world));

  co_await sleep(10min);
  // The extension is tried about every five minutes beside the daemon's tunnel, and the empty
  // story shows that nobody notices.
  EXPECT_EQ(world.extension_tries, 2);
  EXPECT_EQ(world.take_story(), Texts());
  world.extension_is_approved = true;
  co_await sleep(5min);
  EXPECT_TRUE(is_carried_by(NetworkExtension, world));
  co_await sleep(1h);
  // One by the extension that failed, one by the daemon, and one by the approved extension. After
  // that there is nothing left to try.
  EXPECT_EQ(world.attempts(), 3);
  EXPECT_EQ(world.extension_tries, 3);
}

// Whoever clicks again and again would else stay without a network.
ASYNC_TEST(PacketTunnel, IsCarriedByTheDaemonAtOnceForWhoeverAsksAgain) {
  using enum settings::TunnelProvider;
  World world;
  co_await start_unapproved(&world);
  // Well within the 30 s of the message, so the daemon's start below is due to the request and not
  // to the end of the pause.
  co_await sleep(10s);
  co_await bus::send(daemon_status::Connect{});
  co_await sleep(start_takes + 1s);
  EXPECT_TRUE(is_carried_by(Daemon, world));
  EXPECT_EQ(world.extension_tries, 1);
}

// First the extension itself, and then its VPN configuration.
ASYNC_TEST(PacketTunnel, TellsWhoeverApprovesItWhatItNeedsNext) {
  using Failure = connection_errors::PacketTunnelStartFailure;
  World world;
  // The tries in the background find the same need that the first start has reported, so the
  // request further down has nothing new to tell.
  world.extension_failure = {Failure::SetupRequired, PacketTunnelSetup::VpnConfigurationApproval};
  co_await start_unapproved(&world);
  co_await sleep(1min);
  co_await bus::send(daemon_status::Connect{});
  co_await sleep(10s);
  EXPECT_EQ(world.attempts(), 2) << "nothing new, and the tunnel stays";

  // Now something else is needed. The tries in the background notice it but leave the tunnel
  // alone; only a request gives it up, so that the new need can be shown to whoever asked.
  world.extension_failure.setup = PacketTunnelSetup::BlockedBySystemPolicy;
  co_await sleep(10min);
  EXPECT_EQ(world.attempts(), 2) << "nobody is there";
  world.host->start_failures = {needs_approval()};
  world.take_story();
  co_await bus::send(daemon_status::Connect{});
  co_await sleep(10s);
  EXPECT_EQ(world.story.back(), "PacketTunnelSetupRequired");
}

ASYNC_TEST(PacketTunnel, ReplacesTheDaemonsOnlyWhenItCanStart) {
  using enum settings::TunnelProvider;
  World world;
  world.extension_is_approved = false;
  co_await world.start_connected();
  world.settings.tunnel_provider = NetworkExtension;
  co_await world.publish_settings();
  co_await sleep(1min);
  // The try runs beside the daemon's tunnel. It fails without a new status, so the change of
  // settings costs no connection.
  EXPECT_EQ(world.extension_tries, 1);
  EXPECT_EQ(world.take_story(), Texts());

  // Somebody has just approved it.
  world.extension_is_approved = true;
  co_await bus::send(daemon_status::Connect{});
  co_await sleep(10s);
  EXPECT_TRUE(is_carried_by(NetworkExtension, world));

  // Going back needs no try, as the daemon is always able to carry the tunnel in this test, and
  // the extension is retired.
  world.settings.tunnel_provider = Daemon;
  co_await world.publish_settings();
  co_await sleep(10s);
  EXPECT_TRUE(is_carried_by(Daemon, world));
  EXPECT_EQ(world.retirements, 3) << "at the start, after the first try, and now";
}

// Each time that it takes over breaks what the user has open.
ASYNC_TEST(PacketTunnel, IsGivenEverMoreRarelyToAnExtensionThatSoonCrashes) {
  using enum settings::TunnelProvider;
  World world;
  world.settings.tunnel_provider = NetworkExtension;
  co_await world.start_connected();
  for (async::Instant end = async::after(5h); async::now() < end; co_await sleep(20s)) {
    // Break the tunnel only while the extension has it, and let its next start fail as well, so
    // that the daemon steps in each time.
    if (!is_carried_by(NetworkExtension, world)) continue;
    world.host->start_failures = {extension_cannot_start({PacketTunnelStartFailure::Failed})};
    world.host->failures.sender.send({VaylRuntimeError::NetworkExtensionDisconnected});
  }
  EXPECT_TRUE(is_carried_by(Daemon, world));
  // These pauses add up to 155 minutes. Another one, doubled to 160, would end after 315, beyond
  // the 300 minutes of the loop.
  EXPECT_EQ(world.extension_tries, 5) << "after 5, 10, 20, 40 and 80 minutes";
}

ASYNC_TEST(PacketTunnel, IsNotGivenBackToACrashedExtensionForWhoeverAsks) {
  using enum settings::TunnelProvider;
  World world;
  world.settings.tunnel_provider = NetworkExtension;
  // A crash, unlike a missing approval, is nothing that a user could have put right in the
  // meantime, so asking again is no reason for a try.
  world.host->start_failures = {extension_cannot_start({PacketTunnelStartFailure::Failed})};
  co_await world.start();
  co_await sleep(10s);
  EXPECT_TRUE(is_carried_by(Daemon, world));
  co_await bus::send(daemon_status::Connect{});
  co_await sleep(10s);
  EXPECT_TRUE(is_carried_by(Daemon, world));

  // Turning the switch off and on must not shorten the pause either, so the count of tries stays
  // at 0 below.
  for (bool on : {false, true}) {
    world.settings.always_on = on;
    co_await world.publish_settings();
  }
  co_await sleep(10s);
  EXPECT_TRUE(is_carried_by(Daemon, world));
  EXPECT_EQ(world.extension_tries, 0);
  // Now the five minutes since the crash are over, and the extension gets the tunnel back without
  // being asked.
  co_await sleep(5min);
  EXPECT_TRUE(is_carried_by(NetworkExtension, world));
}

ASYNC_TEST(PacketTunnel, IsRetiredWhenTheSwitchIsTurnedOffDuringItsTry) {
  World world;
  co_await world.start_connected();
  const int before = world.retirements;
  // With no value the try gets no answer, neither yes nor no, so it is still open when the switch
  // goes off.
  world.extension_is_approved.reset();
  world.settings.tunnel_provider = settings::TunnelProvider::NetworkExtension;
  co_await world.publish_settings();
  world.settings.always_on = false;
  co_await world.publish_settings();
  co_await sleep(1h);
  // The end of the try and the switch could each retire the extension; together they must do so
  // once. No further try follows in the hour.
  EXPECT_EQ(world.retirements, before + 1);
  EXPECT_EQ(world.extension_tries, 1);
}

TEST(RetryDelay, LeavesTimeToReadWhatTheExtensionNeeds) {
  using Required = daemon_status::PacketTunnelSetupRequired;
  // What asks something of the user stays on display for 30 s. A mere failure is retried after the
  // usual 5 s.
  EXPECT_EQ(retry_delay(Required{PacketTunnelSetup::VpnConfigurationApproval}), 30s);
  EXPECT_EQ(retry_delay(daemon_status::PacketTunnelAwaitingSystem{}), 30s);
  EXPECT_EQ(retry_delay(daemon_status::PacketTunnelUnavailable{}), 5s);
}

ASYNC_TEST(Requests, AreAnsweredByTheConnectionOnlyWhenItIsUp) {
  World world;
  co_await world.start();
  // The start is still under way, so the run loop answers by itself and does not wait for the
  // connection.
  EXPECT_FALSE((co_await bus::ask(GetVaylStats{})).value());
  EXPECT_EQ(co_await bus::ask(FlushConnectionLog{}), IpcStatus::VaylNotConnected);
  EXPECT_EQ(co_await bus::ask(EnableFrequentConnectionStats{}), IpcStatus::VaylNotConnected);

  co_await sleep(start_takes);
  EXPECT_EQ((co_await bus::ask(GetVaylStats{})).value().value().bytes_sent, 77);
  // Timeout, not VaylNotConnected: the request has reached the connection, which does not answer
  // it in this test.
  EXPECT_EQ(co_await bus::ask(FlushConnectionLog{}), IpcStatus::Timeout);
  EXPECT_EQ(co_await bus::ask(EnableFrequentConnectionStats{}), IpcStatus::Success);
  EXPECT_EQ(co_await bus::ask(daemon_status::GetDaemonStatus{}), world.status);
}

ASYNC_TEST(Shutdown, GoesBeforeWaitingMessagesAndTakesNoMore) {
  World world;
  co_await world.start_connected();
  // With no value the check after the wake-up gives no verdict, which keeps the run loop busy and
  // the Reconnect waiting.
  world.host->tunnel_works.reset();
  co_await world.tell(network_info::PowerStatusChanged{machine::PowerStatus::Wakeup});
  co_await bus::send(daemon_status::Reconnect{});  // waits behind the check

  EXPECT_TRUE(co_await bus::ask(daemon_status::GracefulConnectionShutdown{}, 10s));
  // The first attempt is that of the start and the second that of the wake. The waiting Reconnect
  // would have made a third.
  EXPECT_EQ(world.attempts(), 2) << "only that of the wake";
  EXPECT_THAT(world.rules(), Not(HasSubstr("utun9")));
  // Sent after the shutdown, when may_connect() refuses, so the count stays at 2.
  co_await bus::send(daemon_status::Restart{});
  co_await sleep(1min);
  EXPECT_EQ(world.attempts(), 2);
  EXPECT_EQ((co_await world.bus.stop()).kind, bus::BusRunResult::Kind::Shutdown);
}

ASYNC_TEST(Requests, AreNotHeldUpByALogThatHangs) {
  World world;
  co_await world.start_connected();
  world.host->log_hangs = true;
  // Asked without a time limit and in a task of its own, so that only the run loop can end it.
  auto flushing = async::spawn("flush", bus::ask(FlushConnectionLog{}, bus::no_timeout));
  co_await world.settle();
  EXPECT_TRUE(co_await bus::ask(daemon_status::GetDaemonStatus{}));
  // Stopping the connection drops the waiting flushes. The hanging one therefore ends without a
  // result, as the last expectation shows.
  world.settings.always_on = false;
  co_await world.publish_settings();
  EXPECT_EQ(world.story.back(), "Manual");
  EXPECT_FALSE((co_await flushing.wait()).value());
}

ASYNC_TEST(Shutdown, TakesNoLongerThanTheServiceWaitsAlsoWhenTheExtensionHangs) {
  World world;
  world.settings.tunnel_provider = settings::TunnelProvider::NetworkExtension;
  world.retirement_hangs = true;
  co_await world.start_connected();
  // The stop takes 7 of the 10 s, so the shutdown may spend less than 3 s on an extension that
  // never answers.
  world.host->stop_takes = 7s;
  EXPECT_TRUE(co_await bus::ask(daemon_status::GracefulConnectionShutdown{}, 10s));
}

ASYNC_TEST(Shutdown, OfTheBusStopsTheConnectionInOrder) {
  World world;
  co_await world.start_connected();
  // No shutdown is requested beforehand: the end of the bus has to stop the connection by itself.
  co_await world.bus.stop();
  EXPECT_EQ(world.host->running, 0);
}

}  // namespace
}  // namespace actor_connection::test
