/*
 * Runs the actor on a bus against a test machine, `mac`, and checks both what it publishes and
 * what it answers. Each test changes the machine's links, files or DNS setup, then reads the
 * updates through Daemon's receivers or asks over the bus. What a test does before Daemon::start()
 * is the state that the actor finds at its start; what it does later has to be noticed. The short
 * wait in noticed() tells a notified change from one found by the four-second fallback.
 */
#include "actor_connectivity/connectivity_actor.h"

#include <gmock/gmock.h>

#include "async/testing.h"
#include "bus/testing.h"
#include "network_info/dns_setup.h"
#include "test_network/test_network.h"

namespace actor_connectivity {
namespace {

using namespace std::chrono_literals;
using namespace network_info;
using async::Task;
using machine::PowerStatus;
using machine::WakeState;
using testing::HasSubstr;

// The receivers are initialised from `bus`, so it has to be declared before them. They listen
// before the actor starts, so an early update is kept for the test.
struct Daemon {
  Task<> start() {
    first = (co_await ConnectivityActor::start(&bus.bus())).value();
    bus.start();
    // Gives run() time to get its notifiers and reach its select before the test changes anything.
    co_await async::sleep(1s);
  }

  // Returns the changes that are published at once, well before the actor would look by itself.
  Task<std::string> noticed() {
    // After 100 ms a change can hardly have come from the fallback.
    co_await async::sleep(100ms);
    std::string names;
    while (auto update = changes.try_receive()) names += update->changes.changeset_names() + ";";
    co_return names;
  }

  bus::TestBus bus;
  async::Receiver<NetworkInfoChanged> changes = bus.listen<NetworkInfoChanged>();
  async::Receiver<PowerStatusChanged> power = bus.listen<PowerStatusChanged>();
  NetworkInfo first;
};

NETWORK_TEST(ConnectivityActor, NoticesEachKindOfChangeAtOnce) {
  Daemon daemon;
  co_await daemon.start();
  EXPECT_EQ((co_await bus::ask(GetLocalAreaNetwork{}))->value().subnet.to_text(), "192.168.7.0/24");

  mac->run("ip link set en0 down");
  EXPECT_THAT(co_await daemon.noticed(), HasSubstr("Ipv4PrimaryInterfaceChanged"));
  EXPECT_TRUE((co_await bus::ask(GetNetworkInfo{}))->v4_ifaces.empty());
  // The default route went with the link and does not return by itself, so it is added again.
  mac->run("ip link set en0 up; ip route add default via 192.168.7.1");
  EXPECT_THAT(co_await daemon.noticed(), HasSubstr("Ipv4PrimaryInterfaceChanged"));
  EXPECT_EQ((co_await bus::ask(GetNetworkInfo{}))->v4_ifaces, daemon.first.v4_ifaces);

  mac->write("/var/db/platform/network/en0.ssid", "Cafe\n");
  EXPECT_THAT(co_await daemon.noticed(), HasSubstr("SsidChanged"));
  mac->write("/var/db/platform/network/en0.captive", "websheet\n");
  EXPECT_EQ(co_await daemon.noticed(), "CaptiveNetworkDetected;");
  mac->write("/var/db/platform/network/en0.dns", "nameserver 192.168.7.9\n");
  EXPECT_EQ(co_await daemon.noticed(), "DnsServersChanged;");
  EXPECT_EQ(mac->read("/etc/resolv.conf"), "nameserver 192.168.7.9\n");

  mac->run("ip route add 10.0.0.0/8 dev en0");
  // The minute spans about fifteen fallbacks and two summaries; a route that leaves the snapshot
  // as it was must publish nothing in any of them.
  co_await async::sleep(1min);
  EXPECT_EQ(co_await daemon.noticed(), "");
}

NETWORK_TEST(ConnectivityActor, FindsAChangeThatNobodyAnnounced) {
  mac->write("/var/db/platform/network/en0.ssid", "<redacted>\n");
  Daemon daemon;
  co_await daemon.start();
  mac->write("/var/db/dhcpclient/leases/en0.plist", "{SSID = Cafe; IPAddress = \"192.168.7.2\";}");
  // Together with the 100 ms in noticed() this exceeds the fallback period, so at least one
  // unprompted look falls into it.
  co_await async::sleep(4s);
  EXPECT_THAT(co_await daemon.noticed(), HasSubstr("SsidChanged"));
}

NETWORK_TEST(ConnectivityActor, ClearsLeftOverResolversAndUndoesAnOverwrittenFile) {
  // Stands for resolver addresses that an earlier run has left; the same call after the start is
  // an ordinary change and is published.
  CO_ASSERT(set_dns({"en0"}, advertised_dns_targets, {}));
  Daemon daemon;
  co_await daemon.start();
  EXPECT_FALSE(daemon.first.vayl_dns_servers_configured());
  EXPECT_EQ(mac->read("/etc/resolv.conf"), test_network::dhcp_resolvers);

  CO_ASSERT(set_dns({"en0"}, advertised_dns_targets, {}));
  EXPECT_EQ(co_await daemon.noticed(), "AddedVaylDnsServers;");
  std::string enforced = mac->read("/etc/resolv.conf");
  mac->write("/etc/resolv.conf", "nameserver 192.0.2.66\n");
  // The file is put back before the snapshot is compared, so there is no difference to publish.
  EXPECT_EQ(co_await daemon.noticed(), "");
  EXPECT_EQ(mac->read("/etc/resolv.conf"), enforced);
}

NETWORK_TEST(ConnectivityActor, KeepsTheUsersResolversWhereTheNetworkNamesTheDaemons) {
  CO_ASSERT(set_dns({"en0"}, std::array{test_network::address("192.0.2.9")}, {}));
  mac->write("/var/db/platform/network/en0.dns", "nameserver 127.0.2.2\n");
  Daemon daemon;
  co_await daemon.start();
  // The daemon's address comes from the network here and not from the setup, so start() must leave
  // the user's server alone.
  EXPECT_EQ(daemon.first.setup_dns, std::vector{test_network::address("192.0.2.9")});
}

NETWORK_TEST(ConnectivityActor, TellsOfSleepAndWake) {
  mac->write("/var/db/platform/power/events", "sleep\n");  // before the daemon's time
  auto announce = [&](std::string word) {
    mac->run("echo " + word + " >>" + mac->path("/var/db/platform/power/events"));
  };
  Daemon daemon;
  co_await daemon.start();
  // The old "sleep" line must not be taken for a new event.
  EXPECT_EQ(co_await bus::ask(GetPowerState{}), WakeState::Awake);

  announce("sleep");
  EXPECT_EQ((co_await daemon.power.receive())->status, PowerStatus::Suspend);
  EXPECT_EQ(co_await bus::ask(GetPowerState{}), WakeState::Asleep);
  announce("wake");
  // A single "wake" line is announced in two steps, and both are published in order.
  EXPECT_EQ((co_await daemon.power.receive())->status, PowerStatus::WillWakeup);
  EXPECT_EQ((co_await daemon.power.receive())->status, PowerStatus::Wakeup);
  co_await async::sleep(1s);
  EXPECT_EQ(co_await bus::ask(GetPowerState{}), WakeState::Awake);

  // An update sent by somebody else reaches the actor's inbox handler, which stores the status
  // without sending it on.
  co_await bus::send_update(PowerStatusChanged{PowerStatus::Suspend});
  co_await async::sleep(1s);
  EXPECT_EQ(co_await bus::ask(GetPowerState{}), WakeState::Asleep);
  EXPECT_EQ(daemon.power.size(), 1);  // not published again
}

}  // namespace
}  // namespace actor_connectivity
