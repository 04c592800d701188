/*
 * Runs whole connections against a test network and checks which resolvers the machine and the
 * fallback list end up with. Connection collects a snapshot, builds the manager from it, and sends
 * newer snapshots when a test asks for them. A test calls start(), changes files or links through
 * `mac`, and then either calls notice_change() or lets time pass until the periodic check. The
 * sleeps are chosen against the enforcer's timers, so a changed period or delay there has to be
 * followed here.
 */
#include "system_dns/dns_settings_manager.h"

#include <gmock/gmock.h>

#include "async/testing.h"
#include "network_info/collect.h"
#include "settings/global_configuration.h"
#include "system_dns/lock_file.h"
#include "test_network/test_network.h"

namespace system_dns {
namespace {

using namespace std::chrono_literals;
using async::Task;
using network_info::collect;
using network_info::NetworkInfo;
using test_network::address;
using test_network::dhcp_resolvers;
using testing::ElementsAre;
using testing::HasSubstr;

constexpr const char* setup_of_en0 = "/var/db/platform/config_store/Setup.Network.Service.en0.DNS";
// corp.example comes from the configuration and must stand before the network's home.example. The
// 300-letter suffix in configuration() must have been skipped, or this text would not match.
const auto enforced = HasSubstr("search corp.example home.example\nnameserver 127.0.2.2\n");

ip::SocketAddress server(std::string_view text) { return {address(text), 53}; }

// A connection, and the connectivity actor that tells it of the network.
struct Connection {
  explicit Connection(std::optional<bool> non_primary_dns = {})
      : manager(configuration(non_primary_dns), setup_dns_servers(snapshots.value()), fallbacks) {}

  static settings::GlobalConfiguration configuration(std::optional<bool> non_primary_dns) {
    settings::GlobalConfiguration settings;
    settings.non_primary_dns = non_primary_dns;
    settings.dns_search_suffixes = {{.suffix = std::string(300, 'a')}, {.suffix = "corp.example"}};
    return settings;
  }

  Task<> publish_soon() {
    // The enforcer has written at 0 ms and again at 100 ms, and then waits 275 ms. A snapshot at
    // 150 ms falls into that second wait, so start() succeeds through its retries and not at the
    // first look.
    co_await async::sleep(150ms);
    snapshots.send(*collect());
  }
  Task<error::Result<>> start() {
    auto publishing = async::spawn("snapshot", publish_soon());
    co_return co_await manager.start(snapshots.subscribe());
  }
  // Compares with the last snapshot sent, so send() has to come after classify_changes().
  // reapply() only queues the work; the second of sleep lets the enforcer finish it.
  Task<> notice_change() {
    auto changes = classify_changes(snapshots.value(), *collect());
    snapshots.send(changes.to);
    manager.reapply(changes);
    co_await async::sleep(1s);
  }

  // Declared before `manager`, as is `fallbacks`: members are built in this order, and the
  // manager's constructor arguments read both.
  async::WatchSender<NetworkInfo> snapshots{*collect()};
  std::shared_ptr<async::WatchSender<FallbackServers>> fallbacks =
      std::make_shared<async::WatchSender<FallbackServers>>(FallbackServers());
  DnsSettingsManager manager;
};

NETWORK_TEST(DnsSettingsManager, PutsRightWhatOthersOverwrite) {
  Connection connection;
  CO_ASSERT(co_await connection.start());
  EXPECT_THAT(mac->read("/etc/resolv.conf"), enforced);

  mac->write(setup_of_en0, "ServerAddresses[] 192.0.2.9\n");
  co_await connection.notice_change();
  EXPECT_THAT(mac->read(setup_of_en0), HasSubstr("127.0.2.2"));

  mac->write(setup_of_en0, "ServerAddresses[] 192.0.2.10\n");  // and nobody says so
  // One second has passed in notice_change(), so this ends about 29 s after the enforcer began,
  // just before its first check at 30 s. The two seconds after it go past that check.
  co_await async::sleep(28s);
  EXPECT_EQ(mac->read(setup_of_en0), "ServerAddresses[] 192.0.2.10\n");
  co_await async::sleep(2s);
  EXPECT_THAT(mac->read(setup_of_en0), HasSubstr("127.0.2.2"));

  co_await connection.manager.teardown();
  EXPECT_THAT(mac->read("/etc/resolv.conf"), testing::EndsWith("\nnameserver 192.0.2.10\n"));
  EXPECT_FALSE(dns_lock_file_exists());
}

NETWORK_TEST(DnsSettingsManager, FollowsTheUplinkAndKeepsTheUsersServersAsFallbacks) {
  mac->write(setup_of_en0, "ServerAddresses[] 192.0.2.9\n");
  Connection connection;
  CO_ASSERT(co_await connection.start());

  mac->run("ip link set en0 down");
  co_await connection.notice_change();
  mac->add_uplink("en1", 8);
  mac->write("/var/db/platform/network/en1.dns", "search home.example\nnameserver 192.168.8.1\n");
  co_await connection.notice_change();
  EXPECT_THAT(mac->read("/etc/resolv.conf"), enforced);
  EXPECT_EQ(mac->read(setup_of_en0), "ServerAddresses[] 192.0.2.9\n");
  EXPECT_THAT(connection.fallbacks->value(),
              ElementsAre(server("192.0.2.9"), server("192.168.8.1")));
}

NETWORK_TEST(DnsSettingsManager, LeavesNoUplinkToTheNetworksOwnResolvers) {
  Connection connection;
  CO_ASSERT(co_await connection.start());
  mac->add_uplink("en1", 5);  // beside en0, and preferred
  mac->write("/var/db/platform/network/en1.dns", "search home.example\nnameserver 192.168.5.1\n");
  co_await connection.notice_change();
  const std::string setup_of_en1 = "/var/db/platform/config_store/Setup.Network.Service.en1.DNS";
  EXPECT_THAT(mac->read(setup_of_en1), HasSubstr("127.0.2.2"));

  mac->write(setup_of_en1, "");  // which the list of all servers does not show
  co_await async::sleep(30s);
  EXPECT_THAT(mac->read(setup_of_en1), HasSubstr("127.0.2.2"));

  co_await connection.manager.teardown();
  EXPECT_THAT(mac->read("/etc/resolv.conf"), testing::EndsWith("\nnameserver 192.168.5.1\n"));
}

NETWORK_TEST(DnsSettingsManager, BacksTheUsersServersUpAsSoonAsTheDiskHasRoom) {
  const std::string folder = "'" + mac->path("/Library/Application Support/Quorvane") + "'";
  // A plain file in the folder's place makes writing the lock file fail. The path holds a space
  // and is quoted; the shell joins `.aside` to the quoted part.
  mac->run("mkdir -p " + folder + "; mv " + folder + " " + folder + ".aside; touch " + folder);
  mac->write(setup_of_en0, "ServerAddresses[] 192.0.2.9\n");
  Connection connection;
  CO_ASSERT(co_await connection.start());
  mac->write(setup_of_en0, "ServerAddresses[] 192.0.2.10\n");
  co_await connection.notice_change();
  EXPECT_THAT(mac->read("/etc/resolv.conf"), enforced);

  mac->run("rm " + folder + "; mv " + folder + ".aside " + folder);
  // The periodic check writes the backup before it looks at the settings, so the backup is made
  // although nothing needs reapplying.
  co_await async::sleep(30s);
  CO_ASSERT(read_backup());
  EXPECT_THAT(read_backup()->name_servers.at("en0"), ElementsAre("192.0.2.10"));
  co_await connection.manager.teardown();
  EXPECT_FALSE(dns_lock_file_exists());
}

NETWORK_TEST(DnsSettingsManager, GivesUpWhenTheSystemNeverShowsTheSettings) {
  Connection connection;
  auto began = async::now();
  auto started = co_await connection.manager.start(connection.snapshots.subscribe());
  CO_ASSERT(!started);
  EXPECT_TRUE(started.error().as<DnsRecoveryError>());
  // No snapshot ever shows the settings, so all five waits run out: 100 + 275 + 625 + 1325 + 2725
  // = 5050 ms.
  EXPECT_EQ(async::now() - began, 5050ms);
  EXPECT_EQ(mac->read("/etc/resolv.conf"), dhcp_resolvers);
}

NETWORK_TEST(DnsSettingsManager, TheNextConnectionWaitsForTheRestoreOfADroppedOne) {
  mac->write(setup_of_en0, "ServerAddresses[] 192.0.2.9\n");
  std::optional<Connection> first(std::in_place);
  CO_ASSERT(co_await first->start());
  Connection second;
  first.reset();
  CO_ASSERT(co_await second.start());
  co_await async::sleep(1s);
  EXPECT_THAT(mac->read("/etc/resolv.conf"), enforced);
  co_await second.manager.teardown();
  EXPECT_EQ(mac->read(setup_of_en0), "ServerAddresses[] 192.0.2.9\n");
}

struct RefusingWriter : SystemDnsWriter {
  explicit RefusingWriter(std::vector<std::string>* log) : calls(log) {}
  Task<error::Result<>> install(std::vector<ip::Address> servers,
                                std::vector<std::string> domains) override {
    calls->push_back(servers.at(0).to_text() + " " + domains.at(0));
    co_return std::unexpected("unconfirmed");
  }
  Task<> withdraw() override { co_return calls->push_back("withdraw"); }
  std::vector<std::string>* calls;
};

NETWORK_TEST(DnsSettingsManager, LeavesTheSystemToTheExtensionOrToTheUser) {
  for (bool non_primary : {false, true}) {
    std::vector<std::string> calls;
    Connection connection(non_primary);
    auto started = co_await connection.manager.start(connection.snapshots.subscribe(),
                                                     std::make_unique<RefusingWriter>(&calls));
    EXPECT_EQ(started.has_value(), non_primary);
    EXPECT_EQ(mac->read("/etc/resolv.conf"), dhcp_resolvers);
    co_await connection.manager.teardown();
    if (non_primary) {
      EXPECT_TRUE(calls.empty());
      EXPECT_THAT(connection.fallbacks->value(), ElementsAre(server("192.168.7.1")));
    } else {
      // The manager keeps the writer before it calls install(), so teardown() withdraws even what
      // was never confirmed.
      EXPECT_THAT(calls, ElementsAre("127.0.2.2 corp.example", "withdraw"));
    }
  }
}

TEST(FallbackServers, AreNeverTheProxyItselfNorNone) {
  auto [sender, receiver] = async::watch(FallbackServers());
  std::vector<ip::SocketAddress> own{{address("127.0.2.2"), 5353}}, given{server("192.0.2.1")};
  update_fallback_servers(sender, given, own);
  EXPECT_THAT(receiver.latest(), ElementsAre(given[0]));
  // The doubled server merges into one and equals the current value, and a list of only our own
  // address is filtered down to nothing; neither is sent.
  update_fallback_servers(sender, given, given);
  update_fallback_servers(sender, own, {});
  EXPECT_FALSE(receiver.has_changed());
}

}  // namespace
}  // namespace system_dns
