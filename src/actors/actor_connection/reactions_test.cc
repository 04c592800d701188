// Following the settings, the registration, the network and the virtual network.

#include "actor_connection/test_world.h"
#include "async/test_sleep.h"
#include "vayl_ipc/broadcast.h"

namespace actor_connection::test {
namespace {

using async::sleep;
using identifiers::VirtualNetworkId;
using registration::RegistrationChanged;
using registration::VnetChanged;
using testing::HasSubstr;
using tunnel_protocol::TunnelConnectionError;

ASYNC_TEST(Settings, ReconnectOnlyWhereTheyShapeTheConnection) {
  World world;
  co_await world.start_connected();
  world.settings.support_url = "https://help.example";
  co_await world.publish_settings();
  // An empty story means that neither a new status nor a reconnect came of it: requires_restart()
  // has to be false for a support address.
  EXPECT_EQ(world.take_story(), Texts());

  world.settings.operation_mode = settings::OperationMode::TunnelOnly;
  co_await world.publish_settings();
  EXPECT_EQ(world.take_story(), (Texts{"SettingsChanged", "Connecting"}));
  // The order must carry the new settings, or the reconnect would only repeat the old tunnel.
  EXPECT_EQ(world.host->orders.back().settings->operation_mode, world.settings.operation_mode);
}

// The configuration actor takes such access back when the status has another reason.
ASYNC_TEST(Settings, AreTheOnlyReasonOfTheReconnectThatGrantsAccessToTheLocalNetwork) {
  World world;
  co_await world.start_connected();
  // The daemon's resolver is still listed by the system when the settings change below, and goes
  // only with the last move.
  co_await world.move_to(with_own_resolver(home()));
  world.settings.lan_access_time = settings::EndTime::indefinitely();
  co_await world.publish_settings();
  // From here on, settings and networks change before the next connection is up. None of them may
  // publish a reason of its own between "SettingsChanged" and "Connecting".
  world.settings.support_url = "https://help.example";
  co_await world.publish_settings();
  NetworkInfo with_v6 = with_own_resolver(home());
  with_v6.v6_ifaces = with_v6.v4_ifaces;
  with_v6.v6_ifaces[0].addr = *ip::Address::from_text("2001:db8::2");
  co_await world.move_to(with_v6);
  with_v6.setup_dns.clear();
  co_await world.move_to(with_v6);
  co_await sleep(start_takes);
  EXPECT_EQ(world.take_story(), (Texts{"SettingsChanged", "Connecting", "Connected"}));
}

// For a connection that is about to be replaced, reapply_firewall_and_reconnect() skips
// align_firewall(). The rules read inside the stop must therefore equal those from before the
// change, and the block for the included range appears only with the successor.
ASYNC_TEST(Settings, LeaveTheFirewallAsItIsUntilTheOldConnectionHasStopped) {
  World world;
  co_await world.start_connected();
  const std::string before = world.rules();
  std::string at_stop;
  // Read within the stop, since after publish_settings() the rules are already those of the next
  // connection.
  world.host->on_stop = [&] { at_stop = world.rules(); };

  world.settings.split_config = {.mode = settings::SplitConfig::Include,
                                 .ips = {{*ip::Network::from_text("203.0.113.0/24"), {}}}};
  co_await world.publish_settings();
  EXPECT_EQ(at_stop, before);
  EXPECT_THAT(world.rules(), HasSubstr("block drop out quick from any to 203.0.113.0/24"));
}

// The connection is still starting when the log is wanted, so QlogSwitch only notes it and the
// host hears nothing. The note is applied once the start has ended, which gives the `true`. The
// second change finds a running connection and is applied at once, which gives the `false`.
ASYNC_TEST(Settings, SwitchTheLogOfAConnectionWhenItIsUp) {
  World world;
  co_await world.start();
  world.settings.qlog_log_until = {async::wall_now() + 1h};
  co_await world.publish_settings();
  EXPECT_TRUE(world.host->qlog.empty());
  co_await sleep(start_takes);
  world.settings.qlog_log_until = {};
  co_await world.publish_settings();
  EXPECT_EQ(world.host->qlog, (std::vector{true, false}));
}

// The setting is there before the start and travels in the order, so nothing is switched until the
// hour is over. Then the log goes off exactly once: the day that follows would show a repeated
// switch if the end time were not cleared.
ASYNC_TEST(Settings, EndTheLogOfAConnectionWhenItsTimeIsUp) {
  World world;
  world.settings.qlog_log_until = {async::wall_now() + 1h};
  co_await world.start_connected();
  co_await sleep(59min);
  EXPECT_TRUE(world.host->qlog.empty());
  co_await sleep(1min);
  EXPECT_EQ(world.host->qlog, std::vector{false});
  co_await sleep(24h);
  EXPECT_EQ(world.host->qlog, std::vector{false});
}

// The gate holds against an explicit request too: it is answered with a failure, and no attempt is
// made.
ASYNC_TEST(Emergency, KeepsTheDeviceDisconnectedButForAnOverride) {
  World world;
  world.settings.emergency_disconnect.emplace().disconnect = true;
  co_await world.start();
  EXPECT_EQ(co_await bus::ask(connection_requests::Reconnect{}),
            vayl_ipc::IpcStatus::ReconnectFailed);
  EXPECT_EQ(world.attempts(), 0);

  // An override only opens the gate. on_admin_override_changed() publishes a status and does not
  // connect, so the test has to send a Restart.
  co_await world.tell(settings_manager::AdminOverrideChanged{async::continuous_after(1h)});
  co_await bus::send(daemon_status::Restart{});
  co_await sleep(1min);
  EXPECT_EQ(world.host->running, 1);
  // An update without a time ends the override, and the gate closes on a running connection, which
  // must stop.
  co_await world.tell(settings_manager::AdminOverrideChanged{});
  EXPECT_EQ(world.host->running, 0);
}

ASYNC_TEST(Registration, ReconnectsWhenItDiffersAndOpensTheFirewallWhenItGoes) {
  World world;
  auto told = world.bus.listen<vayl_ipc::BroadcastTransientUpdate>();
  co_await world.start_connected();
  // A refresh that still carries the same registration is broadcast but does not touch the
  // connection, so the attempts stay at 1.
  co_await world.tell(
      RegistrationChanged{registration::RefreshInProgress{world.registration.get_registration()}});
  EXPECT_TRUE(std::holds_alternative<vayl_ipc::update::RegistrationInProgress>(
      (co_await told.receive())->update));
  EXPECT_EQ(world.attempts(), 1);

  // Only the key differs here. Registrations are compared as a whole, so this is enough for a
  // reconnect, and the new order must hold the new key.
  auto rotated = team_registration();
  rotated.config.public_key = "another";
  co_await world.tell(RegistrationChanged{registered(rotated)});
  EXPECT_EQ(world.host->orders.back().registration->config.public_key, "another");

  // With the registration gone and none being loaded, the base firewall is no longer wanted, and
  // the rules must be empty.
  co_await world.tell(RegistrationChanged{registration::Missing{}});
  EXPECT_EQ(world.story.back(), "RegistrationMissing");
  EXPECT_EQ(world.rules(), "");
}

// Walks through the states without a registration. While it loads, the firewall is closed and no
// attempt is made; once loading is given up, it opens; loading again closes it. An overdue load
// opens it although `is_loading` is still set, so that flag alone does not decide.
ASYNC_TEST(Registration, KeepsTheFirewallClosedWhileItIsStillBeingLoaded) {
  World world;
  world.registration = registration::Missing{.is_loading = true};
  co_await world.start();
  EXPECT_EQ(co_await world.seconds_open(10s), 0);
  EXPECT_EQ(world.attempts(), 0);
  co_await world.tell(RegistrationChanged{registration::Missing{}});
  EXPECT_EQ(world.rules(), "");
  EXPECT_EQ(world.status, daemon_status::DaemonStatus(daemon_status::Unable{
                              daemon_status::RegistrationMissing{registration::DaemonStartup{}}}));
  co_await world.tell(RegistrationChanged{registration::Missing{.is_loading = true}});
  EXPECT_NE(world.rules(), "");
  co_await world.tell(
      RegistrationChanged{registration::Missing{.is_loading = true, .is_overdue = true}});
  EXPECT_EQ(world.rules(), "");
}

// The registration's config may be lost, and is fetched again only after the login.
ASYNC_TEST(Registration, LetsAUserLogInToAPortalWhileItIsStillBeingLoaded) {
  World world;
  auto told = world.bus.listen<vayl_ipc::BroadcastTransientUpdate>();
  world.registration = registration::Missing{.is_loading = true};
  // Gives a login 60 seconds. The portal search does the work here, as there is no registration to
  // connect with.
  world.settings.captive_portal = 60;
  world.host->has_portal = true;
  co_await world.start();
  co_await sleep(1s);
  EXPECT_TRUE(std::holds_alternative<vayl_ipc::update::CaptivePortalDetected>(
      (co_await told.receive())->update));
  EXPECT_EQ(world.rules(), "");
  world.host->has_portal = false;
  // Six seconds are longer than the pause of 5s between two checks of a portal, so one more check
  // has found it gone and closed the firewall.
  co_await sleep(6s);
  EXPECT_EQ(co_await world.seconds_open(10min), 0);

  world.host->has_portal = true;  // and nobody logs in
  co_await world.move_to(cafe());
  // Another network forgets the first sighting, so the 60 seconds start over. The end is noticed
  // only by the next check, up to 5s late or more, hence a range and not an exact number.
  const int open = co_await world.seconds_open(10min);
  EXPECT_GE(open, 50);
  EXPECT_LE(open, 70);
}

ASYNC_TEST(SplitTunnelCache, OutlastsAReconnectButNotTheNetworkOrTheRegistration) {
  World world;
  co_await world.start_connected();
  // Returns a copy of the cache, so learn() works only because copies share what they hold.
  auto cache = [&] { return world.host->orders.back().split_tunnel_cache; };
  auto learn = [&] { cache().retain_addresses(std::array{ip::Address(192, 0, 2, 1)}); };

  learn();
  std::ignore = co_await bus::ask(connection_requests::Reconnect{});
  EXPECT_EQ(cache().snapshot().size(), 1);
  // Unlike the plain reconnect above, one that asks for fresh metal starts with an empty cache.
  std::ignore = co_await bus::ask(connection_requests::ReconnectFreshMetal{});
  EXPECT_TRUE(cache().snapshot().empty());

  learn();
  co_await world.tell(RegistrationChanged{registered(team_registration(2))});
  EXPECT_TRUE(cache().snapshot().empty());

  learn();
  // Lets the start end. During one, a move to the café would not bring a new order at once, and
  // the check would look at the old one.
  co_await sleep(start_takes);
  co_await world.move_to(cafe());
  EXPECT_TRUE(cache().snapshot().empty());
}

const ip::Network private_range({192, 168, 0, 0}, 16);

ASYNC_TEST(Network, ReconnectsOnlyWhenTheTunnelHasLostItsAddress) {
  World world;
  co_await world.start_connected();
  // IPv6 joins while the tunnel's IPv4 address stays, so the resolvers are applied again and the
  // connection is kept.
  NetworkInfo with_v6 = home();
  with_v6.v6_ifaces = with_v6.v4_ifaces;
  with_v6.v6_ifaces[0].addr = *ip::Address::from_text("2001:db8::2");
  co_await world.move_to(with_v6);
  EXPECT_EQ(world.host->dns_reapplied, 1);

  // The tunnel itself now shows as the primary interface. respond_to() leaves such a change alone,
  // though the address differs from the one at home.
  NetworkInfo through_tunnel = cafe();
  through_tunnel.v4_ifaces[0].name = "utun9";
  co_await world.move_to(through_tunnel);
  EXPECT_EQ(world.attempts(), 1);

  co_await world.move_to(cafe());
  EXPECT_EQ(world.attempts(), 2);
}

// The Wi-Fi keeps its address beside the better way.
NetworkInfo docked_at_home() {
  NetworkInfo network = home();
  // Comes first in the list, ahead of the Wi-Fi, to be the primary interface.
  network.v4_ifaces.insert(network.v4_ifaces.begin(), wifi("", 7).v4_ifaces[0]);
  network.v4_ifaces[0].name = network.v4_ifaces[0].id = "en5";
  network.v4_ifaces[0].kind = machine::Ethernet();
  return network;
}

ASYNC_TEST(Network, ThatIsPluggedInHasTheNextTunnelLeaveTheWifi) {
  World world;
  co_await world.start_connected();
  const edge_dialer::ConnectionIdCache::Key key;
  // Records a connection ID as an attempt would after reaching the edge, bound to the Wi-Fi
  // address 192.168.1.2.
  auto reach_edge = [&](std::uint16_t server) {
    edge_dialer::EdgeConnectionTuple addresses{{{192, 168, 1, 2}, 50000}, {{192, 0, 2, 40}, 443}};
    world.host->orders.back().connection_id_cache.record(
        key, {edge_dialer::DcidMetadata{{1, server}, addresses.local}, addresses});
  };
  reach_edge(1);
  // Losing the network and coming back to the same one is no other uplink, so the ID must still be
  // there for the next connection.
  co_await world.move_to({});
  co_await world.move_to(home());
  EXPECT_TRUE(world.host->orders.back().connection_id_cache.get(key));

  co_await sleep(1min);
  const std::size_t attempts = world.attempts();
  reach_edge(2);
  // The Wi-Fi address is still valid, so the old ID could draw the next tunnel back to it. The
  // cable counts as another uplink: it forces one reconnect and takes the ID away.
  co_await world.move_to(docked_at_home());
  EXPECT_EQ(world.attempts(), attempts + 1);
  EXPECT_FALSE(world.host->orders.back().connection_id_cache.get(key));
}

// The order holds a live view of the network, not a copy from its beginning, so the running start
// sees the daemon's resolver appear. Neither during the start nor after it may this cause a second
// attempt.
ASYNC_TEST(Network, IsShownToAStartAndDoesNotDisturbIt) {
  World world;
  co_await world.start();
  co_await world.move_to(with_own_resolver(home()));
  EXPECT_EQ(world.host->orders[0].network.value(), world.network);
  co_await sleep(1min);
  EXPECT_EQ(world.attempts(), 1);
}

// The scope allows interfaces beside the primary one, here en5. When en5 leaves that list during a
// start, its rule must go at once; the check comes right after the move, without a sleep for the
// start to end.
ASYNC_TEST(Network, IsClosedAlsoWhenItTakesAnAllowedInterfaceDuringAStart) {
  World world;
  world.settings.firewall_scope = settings::FirewallScope::DefaultRouteInterfaces;
  world.network.non_primary_interfaces = {"en5"};
  co_await world.start();
  EXPECT_THAT(world.rules(), HasSubstr("on en5"));
  co_await world.move_to(home());
  EXPECT_THAT(world.rules(), Not(HasSubstr("on en5")));
}

ASYNC_TEST(Network, ThatComesWhileTheLastIsGivenUpIsTheOneToStartOn) {
  World world;
  co_await world.start_connected();
  // Sent directly and not through move_to(), so that the café can arrive while the old connection
  // is still being stopped.
  co_await bus::send_update(
      network_info::NetworkInfoChanged{*network_info::replace_if_changed(world.network, {})});
  co_await world.move_to(cafe());
  co_await sleep(start_takes);
  EXPECT_EQ(world.status,
            daemon_status::DaemonStatus(daemon_status::Connected{{}, ip::Address(192, 168, 2, 2)}));
}

// The one entry in the story shows that no start follows the disconnect. Leaving the trusted
// network is enough to connect again; no command is needed.
ASYNC_TEST(Network, ThatIsTrustedHasNeitherTunnelNorFirewall) {
  World world;
  world.settings.disable_for_networks = {"Office"};
  co_await world.start_connected();
  co_await world.move_to(wifi("Office", 1));
  EXPECT_EQ(world.take_story(), Texts{"DisabledForNetwork"});
  EXPECT_EQ(world.rules(), "");

  co_await world.move_to(cafe());
  co_await sleep(start_takes);
  EXPECT_EQ(world.story.back(), "Connected");
}

// A network change normally waits for the end of a start. A trusted one is the exception, as
// respond_while_connecting() gives the start up. The minute afterwards proves that no retry or
// delayed connect is left over.
ASYNC_TEST(Network, ThatIsTrustedEndsAStartFromAnotherAtOnce) {
  World world;
  world.settings.disable_for_networks = {"Office"};
  co_await world.start();
  co_await world.move_to(wifi("Office", 1));
  EXPECT_EQ(world.take_story(), (Texts{"Connecting", "DisabledForNetwork"}));
  EXPECT_EQ(world.rules(), "");
  co_await sleep(1min);
  EXPECT_EQ(world.take_story(), Texts());
  EXPECT_EQ(world.host->running, 0);
}

ASYNC_TEST(Network, ThatChangesDuringAStartIsFollowedAfterIt) {
  World world;
  world.settings.split_config.ips = {{private_range, {}}};
  co_await world.start();
  NetworkInfo other_resolver = home();
  other_resolver.dns_servers = {{{192, 168, 1, 53}, 53}};
  co_await world.move_to(other_resolver);
  // Nothing is applied during the start; catch_up_with_network() does it once the connection is
  // up.
  EXPECT_EQ(world.host->dns_reapplied, 0);
  co_await sleep(start_takes);
  EXPECT_EQ(world.host->dns_reapplied, 1);
  EXPECT_EQ(world.attempts(), 1);

  // The second start is made for home() and finishes there. Only then does the move count, as the
  // tunnel has no address left at the café: attempt 2 ends, and attempt 3 connects.
  co_await bus::send(daemon_status::Reconnect{});
  co_await world.settle();
  co_await world.move_to(cafe());
  EXPECT_EQ(world.attempts(), 2);
  co_await sleep(1min);
  EXPECT_EQ(world.attempts(), 3);
  EXPECT_EQ(world.status,
            daemon_status::DaemonStatus(daemon_status::Connected{{}, ip::Address(192, 168, 2, 2)}));
}

ASYNC_TEST(Network, IsNotSearchedForPortalsWhileThereIsNone) {
  World world;
  world.network = {};
  // Only the first attempt fails, so the one at home can succeed.
  world.host->start_failures = {{VaylStartupError::NoNetwork}};
  co_await world.start();
  co_await sleep(1h);
  // In an hour without a network there is neither a recheck nor another attempt; the network's
  // return is what starts the next one.
  EXPECT_EQ(world.host->rechecks, 0);
  EXPECT_EQ(world.attempts(), 1);
  co_await world.move_to(home());
  co_await sleep(start_takes);
  EXPECT_EQ(world.story.back(), "Connected");
}

ASYNC_TEST(Portal, HasTheFirewallOpenForAsLongAsTheOrganisationAllows) {
  World world;
  world.settings.captive_portal = 60;
  world.host->has_portal = true;
  co_await world.start();
  EXPECT_NEAR(co_await world.seconds_open(10min), 60, 1);
  EXPECT_EQ(world.story.back(), "CaptivePortalTimedOut");
  // Passing through no network to the same one is not a move. The time that is used up stays used
  // up, and the firewall stays shut.
  co_await world.move_to({});
  co_await world.move_to(home());
  EXPECT_EQ(co_await world.seconds_open(10min), 0);

  // An explicit request starts the 60 seconds again, and so does the move to another network
  // below.
  EXPECT_TRUE(co_await bus::ask(connection_requests::Reconnect{}));
  EXPECT_NEAR(co_await world.seconds_open(10min), 60, 1);
  co_await world.move_to(cafe());
  EXPECT_NEAR(co_await world.seconds_open(10min), 60, 1);
  // Attempts go on after the time is over, so the connection comes up without anybody asking once
  // the portal is gone.
  world.host->has_portal = false;
  co_await sleep(1min);
  EXPECT_EQ(world.story.back(), "Connected");
}

// 20 of the 60 seconds pass before the sleep, so 40 are left after it, not none. The wake makes
// the connection anew, and that reconnect must not start the time over either.
ASYNC_TEST(Portal, StillHasTheRestOfItsTimeAfterASleep) {
  World world;
  world.settings.captive_portal = 60;
  world.host->has_portal = true;
  co_await world.start();
  EXPECT_NEAR(co_await world.seconds_open(20s), 20, 1);
  async::let_system_sleep(8h);
  co_await world.tell(network_info::PowerStatusChanged{machine::PowerStatus::Wakeup});
  EXPECT_NEAR(co_await world.seconds_open(10min), 40, 1);
}

// The checks take a network for a portal that intercepts TCP.
ASYNC_TEST(Portal, WhoseTimeIsOverDoesNotKeepTheDeviceFromConnecting) {
  World world;
  world.settings.captive_portal = 30;
  world.host->spoils_https = true;
  // A thousand failures are more than the attempts of this test use up, so the edge stays out of
  // reach until the list is cleared.
  world.host->start_failures.assign(1000, {VaylStartupError::HappyEyeballsFailure,
                                           TunnelConnectionError{TunnelConnectionError::TimedOut}});
  co_await world.start();
  co_await sleep(10min);
  EXPECT_EQ(world.status, daemon_status::DaemonStatus(
                              daemon_status::Unable{daemon_status::CaptivePortalTimedOut{}}));
  world.host->start_failures.clear();
  // The time was over long ago, so the firewall must not open for a single second, and a later
  // attempt still has to get through.
  EXPECT_EQ(co_await world.seconds_open(1min + start_takes), 0);
  EXPECT_EQ(world.story.back(), "Connected");
}

ASYNC_TEST(Portal, IsToldWhereTheOrganisationGivesNoTimeForTheLogin) {
  using testing::Contains, testing::Not;
  World world;
  // No `captive_portal` is set, so is_over() holds from the first sighting and the firewall does
  // not open at all.
  world.host->spoils_https = true;
  world.host->start_failures.assign(1000, {VaylStartupError::HappyEyeballsFailure,
                                           TunnelConnectionError{TunnelConnectionError::TimedOut}});
  co_await world.start();
  co_await sleep(1min);
  // Drops what was told in the first minute, so that only the lasting state is judged. The same is
  // done below, after the portal has gone.
  world.take_story();
  EXPECT_EQ(co_await world.seconds_open(5min), 0);
  const Texts behind_portal = world.take_story();
  EXPECT_THAT(behind_portal, Contains("CaptivePortalTimedOut"));
  EXPECT_THAT(behind_portal, Not(Contains("HappyEyeballsFailed")));

  world.host->spoils_https = false;  // somebody has logged in, and the edge stays out of reach
  co_await sleep(1min);
  world.take_story();
  co_await sleep(5min);
  const Texts after_login = world.take_story();
  EXPECT_THAT(after_login, Contains("HappyEyeballsFailed"));
  EXPECT_THAT(after_login, Not(Contains("CaptivePortalTimedOut")));
}

ASYNC_TEST(Portal, WantsALoginAgainAndGetsTheTimeForItUnlessItDoesSoAtOnce) {
  World world;
  world.settings.captive_portal = 60;
  world.host->has_portal = true;
  co_await world.start();
  // After a minute of use the login is younger than the ten minutes of PortalLimit, and the 60
  // seconds from the first sighting have long passed: none are left. After a day the time begins
  // anew. The second day shows that a renewed time can be renewed again.
  const std::pair<async::Duration, int> cases[] = {{1min, 0}, {24h, 60}, {24h, 60}};
  for (auto [works_for, seconds] : cases) {
    world.host->has_portal = false;  // somebody logs in
    co_await sleep(70s);
    EXPECT_EQ(world.story.back(), "Connected");
    co_await sleep(works_for);
    world.host->has_portal = true;
    // Ends the running connection, so that the next attempt meets the portal again.
    world.host->failures.sender.send({VaylRuntimeError::GlissadeTimer});
    EXPECT_NEAR(co_await world.seconds_open(5min), seconds, 1);
    EXPECT_EQ(world.story.back(), "CaptivePortalTimedOut");
  }
}

ASYNC_TEST(Portal, KeepsItsOpenFirewallForItsOwnNetworkAndThroughOtherSettings) {
  for (const NetworkInfo& next : {cafe(), docked_at_home()}) {
    World world;
    // Ten minutes, far more than the test takes, so the firewall can close only because of the
    // move and not because the time ran out.
    world.settings.captive_portal = 600;
    world.host->has_portal = true;
    co_await world.start();
    world.settings.support_url = "https://help.example";
    co_await world.publish_settings();
    // Settings that need no restart are applied to the firewall with the connection's rules kept,
    // so the opening for the login survives.
    EXPECT_EQ(world.rules(), "");

    world.host->has_portal = false;
    co_await world.move_to(next);
    // Checked before the start has had time to end: the opening belongs to the old network and
    // must close with the move, also where only a cable was added at home.
    EXPECT_THAT(world.rules(), HasSubstr("block return out from any to any"));
    co_await sleep(start_takes);
    EXPECT_EQ(world.story.back(), "Connected");
  }
}

// In this mode only DNS is proxied, so respond_to() does not count the connection as one that
// would notice a portal. The system's report must therefore cause the second attempt.
ASYNC_TEST(Portal, ThatTheSystemReportsIsFollowedWhereNoTunnelWouldNotice) {
  World world;
  world.settings.operation_mode = settings::OperationMode::DnsOverHttps;
  co_await world.start_connected();
  NetworkInfo captive = home();
  captive.captive_network = true;
  co_await world.move_to(captive);
  EXPECT_EQ(world.attempts(), 2);
}

// The router of a local network, and the resolvers that the system itself asks, are reached past
// the tunnel.
ASYNC_TEST(Network, ThatTheRoutesWereNotMadeForIsMadeUpForWhereTheyLeadThere) {
  for (auto [takes_private_range, system_asks] :
       {std::pair(true, true), {true, false}, {false, true}}) {
    World world;
    world.settings.non_primary_dns = system_asks;
    if (!takes_private_range) world.settings.split_config.ips = {{private_range, {}}};
    NetworkInfo complete = home();
    complete.v6_ifaces = complete.v4_ifaces;
    complete.v6_ifaces[0].addr = {0x2001, 0xdb8, 0, 0, 0, 0, 0, 2};
    complete.v6_ifaces[0].network = {{0x2001, 0xdb8, 0, 0, 0, 0, 0, 0}, 64};
    world.network = complete;
    // The start sees IPv6 only, and IPv4 with its resolvers comes while it runs. Routes made in
    // the beginning know nothing of them.
    world.network.v4_ifaces.clear();
    world.network.dns_servers.clear();
    co_await world.start();
    co_await world.move_to(complete);
    EXPECT_EQ(world.attempts(), 1);
    co_await sleep(1min);
    // With the range in the tunnel, the late IPv4 network needs one more connection. With the
    // range excluded it is reached directly already.
    EXPECT_EQ(world.attempts(), takes_private_range ? 2 : 1);
    EXPECT_EQ(world.story.back(), "Connected");

    NetworkInfo further_resolver = complete;
    further_resolver.dns_servers.push_back({{192, 168, 1, 53}, 53});
    co_await world.move_to(further_resolver);
    co_await sleep(1min);
    // A new local resolver costs another attempt only if the tunnel takes its range and the system
    // itself asks it: 3 for (true, true), 2 for (true, false), 1 for (false, true).
    const std::size_t attempts = !takes_private_range ? 1 : system_asks ? 3 : 2;
    EXPECT_EQ(world.attempts(), attempts);

    co_await world.move_to(complete);
    co_await sleep(1min);
    EXPECT_EQ(world.attempts(), attempts) << "without one that has gone";
  }
}

ASYNC_TEST(Wake, ReconnectsUnlessTheChecksPassWithinThreeSeconds) {
  World world;
  co_await world.start_connected();
  // The total of attempts grows by one for each check that does not pass. The empty value stands
  // for a check that gives no answer, which is given up after three seconds.
  const std::pair<std::optional<bool>, std::size_t> cases[] = {{true, 1}, {false, 2}, {{}, 3}};
  for (auto [works, attempts] : cases) {
    world.host->tunnel_works = works;
    co_await world.tell(network_info::PowerStatusChanged{machine::PowerStatus::Wakeup});
    co_await sleep(3s);
    EXPECT_EQ(world.attempts(), attempts);
  }
}

// The check of the old connection takes seconds, in which a stranger could reach the Mac.
ASYNC_TEST(Wake, EndsAccessToTheLocalNetworkFirst) {
  World world;
  world.settings.lan_access_time = settings::EndTime::after(30min);
  co_await world.start_connected();
  // The check would now get no answer and hold up the run loop for three seconds.
  world.host->tunnel_works.reset();
  async::let_system_sleep(15h);
  co_await bus::send_update(network_info::PowerStatusChanged{machine::PowerStatus::Wakeup});
  // Takes the place of the actor that ends the access. The wake handler finds the access expired
  // and leaves the reconnect to this change, so the story names the settings as the reason.
  world.settings.lan_access_time = {};
  co_await world.publish_settings();
  EXPECT_EQ(world.take_story(), (Texts{"SettingsChanged", "Connecting"}));
}

// The next connection may be over a good cable, and is measured only after minutes.
ASYNC_TEST(Health, ShowsInTheStatusUntilTheConnectionEnds) {
  using daemon_status::Connected, daemon_status::DaemonStatus;
  World world;
  co_await world.start_connected();
  const daemon_status::NetworkHealthState lossy = daemon_status::NetworkDegraded{9, 300};
  co_await world.tell(daemon_status::NetworkHealthChanged{lossy});
  EXPECT_EQ(world.status, DaemonStatus(Connected{lossy, ip::Address(192, 168, 1, 2)}));
  // A degraded network also has evidence of its path captured, here once.
  EXPECT_EQ(world.evidence, 1);

  co_await world.move_to(cafe());
  co_await sleep(1min);
  // The health starts empty again with the new connection instead of carrying the old loss over.
  EXPECT_EQ(world.status, DaemonStatus(Connected{{}, ip::Address(192, 168, 2, 2)}));
}

const auto chosen = numbered<VirtualNetworkId>(1);
const auto standard = numbered<VirtualNetworkId>(2);

// Belongs to the registration that the tests start with, and always names `standard` as the
// default to fall back on.
registration::VirtualNetworkAnnouncement announcing(VirtualNetworkId network) {
  return {team_registration().config.registration_id, network, standard};
}

ASYNC_TEST(VirtualNetwork, IsAskedForAndFollowed) {
  World world;
  auto needed = world.bus.listen<registration::VirtualNetworkNeeded>();
  co_await world.start_connected();
  EXPECT_EQ((co_await needed.receive())->registration_id, announcing(chosen).registration_id);
  // Nothing has been announced yet, so the first connection names no virtual network and does not
  // wait for one.
  EXPECT_EQ(world.host->orders.back().virtual_network, std::nullopt);

  co_await world.tell(VnetChanged{announcing(chosen), {}});
  EXPECT_EQ(world.host->orders.back().virtual_network, chosen);
  // The user picks the network that is already in use, and the next announcement is for another
  // registration. Neither may reconnect, so the attempts stay at 2.
  co_await world.tell(VnetChanged{announcing(chosen), chosen});
  auto anothers = announcing(standard);
  anothers.registration_id = team_registration(2).config.registration_id;
  co_await world.tell(VnetChanged{anothers, standard});
  EXPECT_EQ(world.attempts(), 2);
}

ASYNC_TEST(VirtualNetwork, ThatIsRefusedGivesWayToTheDefaultAndThenToABackOff) {
  World world;
  world.announcement = announcing(chosen);
  auto refused = world.bus.listen<registration::VirtualNetworkRefused>();
  // Five refusals, one for each of the attempts below; the sixth attempt succeeds.
  world.host->start_failures.assign(5,
                                    {VaylStartupError::HappyEyeballsFailure,
                                     TunnelConnectionError{TunnelConnectionError::VnetRejected}});
  co_await world.start();

  std::vector<async::Instant> at;
  for (VirtualNetworkId expected : {chosen, standard, chosen, standard, chosen}) {
    EXPECT_EQ((co_await refused.receive())->refused, expected);
    at.push_back(async::now());
  }
  // The default is tried at once after the first refusal. When it is refused too, a pause comes
  // before the next round, at least 5s at first and 10s in the round after.
  EXPECT_LT(at[1] - at[0], 2s);
  EXPECT_GE(at[2] - at[1], 5s + start_takes);
  EXPECT_GE(at[4] - at[3], 10s + start_takes);

  co_await sleep(1min);
  // The five refusals ended on `chosen`, and the sixth attempt is up. Hearing the same
  // announcement again must not disturb it, or the refusals would start over, whereas a selection
  // by the user makes `chosen` worth another try.
  co_await world.tell(VnetChanged{announcing(chosen), {}});
  EXPECT_EQ(world.attempts(), 6) << "the same announcement again";
  co_await world.tell(VnetChanged{announcing(chosen), chosen});
  EXPECT_EQ(world.host->orders.back().virtual_network, chosen);
}

}  // namespace
}  // namespace actor_connection::test
