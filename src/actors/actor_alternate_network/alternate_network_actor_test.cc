/*
 * Drives the actor through a test bus with a detector that the test plays. World compares the
 * listed names with `nearby`, which a test may change between rounds. The tests send registration,
 * network and settings messages, let hours of test time pass and compare the published names as
 * one string, with "-" for none, so the number and order of the updates are checked along with the
 * names.
 */
#include "actor_alternate_network/alternate_network_actor.h"

#include <gtest/gtest.h>

#include "async/testing.h"
#include "bus/testing.h"
#include "managed_networks/messages.h"
#include "registration/registration.h"
#include "settings/global_configuration.h"

namespace actor_alternate_network {
namespace {

using namespace std::chrono_literals;
using async::Task;
using network_info::NetworkInfo;
using Count = settings::ManagedNetworkProbeCount;

// An absent `count` leaves the choice to the policy's default, whereas Count() means rechecks
// without a limit.
settings::SharedConfiguration probing(std::optional<std::uint64_t> seconds,
                                      std::optional<Count> count) {
  auto settings = std::make_shared<settings::GlobalConfiguration>();
  settings->managed_network_probe_interval_secs = seconds;
  settings->managed_network_probe_count = count;
  return settings;
}

NetworkInfo with_uplink(std::string name) { return {.v4_ifaces = {{.name = std::move(name)}}}; }

// Each round takes a second and finds `nearby`, if that is in its list.
struct World {
  explicit World(settings::SharedConfiguration settings = probing({}, {})) {
    bus.add<AlternateNetworkActor>(async::watch(settings).receiver,
                                   Detector([this](Networks listed) { return detect(listed); }));
    bus.start();
  }

  Task<NetworkName> detect(Networks listed) {
    // `nearby` is compared after the pause, so a test can still change it while a round is under
    // way.
    co_await async::sleep(1s);
    for (const auto& network : listed) {
      if (network.name == nearby) co_return nearby;
    }
    co_return std::nullopt;
  }

  Task<bool> enrol(std::string organization, std::string network) {
    auto enrolled = std::make_shared<registration::Registration>();
    enrolled->config.account = registration::VaylAccount::Team{.organization = organization};
    enrolled->config.alternate_networks = Networks{{.name = network}};
    return bus::send_update(registration::RegistrationChanged{registration::Registered{enrolled}});
  }
  Task<bool> change(NetworkInfo from, NetworkInfo to) {
    return bus::send_update(network_info::NetworkInfoChanged{classify_changes(from, to)});
  }

  // Waits that long, and returns the names that were published meanwhile: "office - ".
  Task<std::string> published_in(async::Duration time) {
    // Updates that no earlier call has read are returned too, so a test that does not care about
    // the first ones calls this once to discard them.
    co_await async::sleep(time);
    std::string names;
    while (auto update = updates.try_receive()) names += update->name.value_or("-") + " ";
    co_return names;
  }

  // Declared before the bus and therefore destroyed after it: the actor's detector reads this
  // member.
  std::string nearby;
  bus::TestBus bus;
  // Listens before the constructor body starts the actor, so no update is missed.
  async::Receiver<managed_networks::AlternateNetworkChanged> updates =
      bus.listen<managed_networks::AlternateNetworkChanged>();
};

TEST(RecheckPolicy, StaysWithinItsLimits) {
  EXPECT_EQ(RecheckPolicy::of(*probing({}, {})), (RecheckPolicy{30s, Count(1)}));
  EXPECT_EQ(RecheckPolicy::of(*probing(0, Count(50))), (RecheckPolicy{30s, Count(10)}));
  EXPECT_EQ(RecheckPolicy::of(*probing(1000, Count())), (RecheckPolicy{300s, Count()}));
}

ASYNC_TEST(AlternateNetworkActor, FollowsTheRegistration) {
  World world;
  world.nearby = "office";
  co_await world.enrol("acme", "office");
  // The organisation changes from none to "acme", which publishes "-" at once; the round adds its
  // find a second later.
  EXPECT_EQ(co_await world.published_in(1h), "- office ");
  EXPECT_EQ(co_await bus::ask(managed_networks::GetAlternateNetwork{}), "office");

  co_await world.enrol("other", "office");
  // The list is the same, so no round starts and the name stands, although the organisation is
  // another.
  EXPECT_EQ(co_await world.published_in(1h), "");
  world.nearby = "lab";
  co_await world.enrol("other", "lab");
  // No "-" comes first, because "other" was already stored as the organisation by the update
  // before.
  EXPECT_EQ(co_await world.published_in(1h), "lab ");

  co_await world.change({}, with_uplink("en0"));
  // Half of the round's one second, so the registration goes while the round is still under way.
  co_await async::sleep(500ms);
  co_await bus::send_update(registration::RegistrationChanged{registration::NewInProgress()});
  EXPECT_EQ(co_await world.published_in(1h), "- ");  // and the round is aborted
}

ASYNC_TEST(AlternateNetworkActor, ChecksAnewOnlyWhenTheDeviceMayHaveMoved) {
  World world;
  world.nearby = "office";
  co_await world.enrol("acme", "office");
  co_await world.published_in(1h);

  co_await world.change({}, {.captive_network = true, .non_primary_interfaces = {"en9"}});
  // The primary interfaces change here, but none is left to check over.
  co_await world.change(with_uplink("en0"), {});
  EXPECT_EQ(co_await world.published_in(1h), "");
  co_await world.change({}, with_uplink("en1"));
  co_await world.change({}, {.setup_dns = {{192, 0, 2, 9}}});
  // The later round aborts the one before it, so two changes yield one name.
  EXPECT_EQ(co_await world.published_in(1h), "office ");
}

ASYNC_TEST(AlternateNetworkActor, RepeatsAnEmptyRoundAsOftenAsItMay) {
  World world(probing(60, Count(2)));
  co_await world.enrol("acme", "office");
  // The round ends at 1 second, which puts the recheck at 61. The change at 50 seconds moves it to
  // 110, just where the next wait ends.
  EXPECT_EQ(co_await world.published_in(50s), "- - ");
  co_await world.change({}, {.captive_network = true});  // defers the recheck
  EXPECT_EQ(co_await world.published_in(60s), "");
  // The rechecks end at 111 and 172 seconds; after two the count is used up.
  EXPECT_EQ(co_await world.published_in(1h), "- - ");

  co_await world.change({}, with_uplink("en0"));
  EXPECT_EQ(co_await world.published_in(2s), "- ");
  co_await bus::send_update(settings_manager::SettingsChanged{probing(60, Count(0))});
  // The recheck was scheduled under a count of 2. When it falls due the count is 0, so it is
  // dropped.
  EXPECT_EQ(co_await world.published_in(1h), "");

  co_await bus::send_update(settings_manager::SettingsChanged{probing(299, Count())});
  co_await world.change({}, with_uplink("en0"));
  // One second of checking and 299 of delay make a cycle of 300 seconds. Two hours hold 24 of
  // them, each adding the two characters "- ".
  EXPECT_EQ((co_await world.published_in(2h)).size(), 24 * 2);
  world.nearby = "office";
  // A find ends the series even when the count has no limit, so the name comes once.
  EXPECT_EQ(co_await world.published_in(1h), "office ");
}

}  // namespace
}  // namespace actor_alternate_network
