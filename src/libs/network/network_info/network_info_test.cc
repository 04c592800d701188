/*
 * Checks the snapshot's JSON and text forms, its local network, its Wi-Fi names and its DNS check,
 * and then how two snapshots are compared. Most tests start from office(), a complete snapshot
 * with one Wi-Fi interface, and change just the fields that matter to them. The comparison tests
 * use tables: one decides whether two snapshots show the same network, the other names the changes
 * between them.
 */
#include "network_info/network_info.h"

#include <gmock/gmock.h>

#include "network_info/changes.h"
#include "network_info/same_network.h"
#include "record/outcome.h"
#include "test_network/test_network.h"

namespace network_info {
namespace {

using test_network::address;
using test_network::network;
using testing::HasSubstr;
using testing::StartsWith;

// The non-primary interfaces are given out of order on purpose of the set's sorting: JSON and text
// both list awdl0 before en1.
NetworkInfo office() {
  return {.v4_ifaces = {{.name = "en0",
                         .id = "A",
                         .addr = address("192.168.1.20"),
                         .kind = machine::WiFi{"Office"},
                         .gateway = address("192.168.1.1"),
                         .network = network("192.168.1.0/24")}},
          .dns_servers = {{address("192.168.1.1"), 53}},
          .setup_dns = {address("192.0.2.9")},
          .non_primary_interfaces = {"en1", "awdl0"}};
}

// The DNS server stands without its port, the subnet does not appear, and the unset IPv6 tunnel
// address has no key, while the absent IPv6 interface is an explicit null.
constexpr std::string_view office_json =
    R"({"v4_iface":{"name":"en0","id":"A","addr":"192.168.1.20","kind":{"WiFi":{"ssid":"Office"}},)"
    R"("gateway":"192.168.1.1"},"v6_iface":null,"dns_servers":[{"address":"192.168.1.1"}],)"
    R"("captive_network":false,"setup_dns":["192.0.2.9"],"non_primary_interfaces":["awdl0","en1"],)"
    R"("tunnel_interface_v4":"100.96.0.2"})";

TEST(NetworkInfo, ClientsGetThePrimaryInterfacesAndPrintThem) {
  NetworkInfo info = office();
  // A second interface must leave no trace in the JSON, which has room for the first one only.
  info.v4_ifaces.push_back({.name = "en5"});
  EXPECT_EQ(record::to_json(NetworkInfoReply{info, address("100.96.0.2"), {}}), office_json);

  // Reads the reply as a plain NetworkInfo, so the extra tunnel key must do no harm. The printed
  // port 53 is not in the JSON; reading adds it.
  EXPECT_EQ(record::from_json<NetworkInfo>(office_json)->to_text(),
            "IPv4: [en0; 192.168.1.20; WiFi: Office; Gateway: Some(192.168.1.1)]\n"
            "DNS servers:\n 192.168.1.1:53\nSetup DNS:\n  192.0.2.9\nCaptive Network?: false\n"
            "Non-Primary Interfaces: awdl0, en1\n");
  // Three spaces follow the comma: one from the separator that replaces the line break and two
  // from the indentation of the servers.
  EXPECT_EQ(NetworkInfo{.setup_dns = {address("::1")}}.to_line(),
            "Setup DNS:,   ::1, Captive Network?: false");
}

TEST(NetworkInfo, ReadsListsOfInterfacesAndMissesNoKey) {
  std::string rest = R"("dns_servers":[],"captive_network":true,"setup_dns":[],)"
                     R"("non_primary_interfaces":[]})";
  // Has no gateway key, so this also shows that an interface without a gateway can be read.
  std::string one = R"({"name":"en0","id":"A","addr":"::2","kind":"Ethernet"})";
  // The empty list gives no interface, and the two equal entries both stay: reading removes no
  // duplicates.
  auto info = record::from_json<NetworkInfo>(R"({"v4_iface":[],"v6_iface":[)" + one + "," + one +
                                             "]," + rest);
  ASSERT_TRUE(info) << info.error().to_text();
  EXPECT_EQ(info->v4_ifaces.size(), 0);
  EXPECT_EQ(info->v6_ifaces.size(), 2);
  // IPv4 is null and passes, so the error must be about the IPv6 key, which is left out
  // altogether.
  EXPECT_THAT(record::shown<NetworkInfo>(R"({"v4_iface":null,)" + rest),
              StartsWith("missing field `v6_iface`"));
}

TEST(NetworkInfo, TheLocalNetworkStaysWithinItsPrivateRange) {
  // Puts the subnet and the interface's own address into the office snapshot and returns the
  // outcome as text. Each case also checks that the unrestricted variant gives the subnet back as
  // it is.
  auto lan_of = [](std::string_view subnet, std::string_view own) {
    NetworkInfo info = office();
    info.v4_ifaces[0].network = network(subnet);
    info.v4_ifaces[0].addr = address(own);
    EXPECT_EQ(info.local_area_network_unrestricted()->subnet, network(subnet));
    auto lan = info.local_area_network();
    return lan ? lan->subnet.to_text() + (lan->narrowed ? " narrowed" : "") : lan.error().to_text();
  };
  EXPECT_EQ(lan_of("192.168.1.0/24", "192.168.1.2"), "192.168.1.0/24");
  EXPECT_EQ(lan_of("10.0.0.0/7", "10.1.37.5"), "10.0.0.0/8 narrowed");
  EXPECT_EQ(lan_of("10.0.0.0/7", "11.1.37.5"), "LanAddressNotPrivate(11.1.37.5)");
  EXPECT_EQ(lan_of("172.32.0.0/16", "172.32.0.2"), "LanAddressNotPrivate(172.32.0.0)");

  NetworkInfo info = office();
  info.v4_ifaces[0].gateway.reset();
  EXPECT_EQ(info.local_area_network().error().to_text(), "NoGateway");
  EXPECT_EQ(NetworkInfo().local_area_network().error().to_text(), "NoIpv4Interface");
}

TEST(NetworkInfo, EitherPrimaryInterfaceCanBeTrusted) {
  NetworkInfo info = office();
  // Home is the primary IPv6 network and Cafe only the second, so Cafe must not count.
  info.v6_ifaces = {{.kind = machine::WiFi{"Home"}}, {.kind = machine::WiFi{"Cafe"}}};
  EXPECT_EQ(info.ssid(), "Office");
  EXPECT_TRUE(info.is_trusted({"Home"}));
  // "office" fails by its case, and "Cafe" because it is not on a primary interface.
  EXPECT_FALSE(info.is_trusted({"office", "Cafe"}));
}

TEST(NetworkInfo, IsOfTheSameNetworkWhileItsPrimaryInterfacesLeadThere) {
  const ip::Address v6_router = address("fe80::1");
  const Interface wifi = office().v4_ifaces[0];
  const Interface wifi_v6{
      .name = "en0", .addr = address("2001:db8::2"), .kind = wifi.kind, .gateway = v6_router};
  // Shares the Wi-Fi's IPv4 router but not its name or kind, so the cases can tell a change of
  // interface from a change of router.
  const Interface cable{.name = "en5", .kind = machine::Ethernet(), .gateway = wifi.gateway};
  const Interface cable_v6{.name = "en5", .kind = machine::Ethernet(), .gateway = v6_router};
  const Interface tunnel{.name = "utun4", .gateway = address("100.96.0.2")};
  Interface other_router = cable;
  other_router.gateway = address("10.0.0.1");

  struct Ways {
    std::vector<Interface> v4, v6;
    NetworkInfo info() const { return {.v4_ifaces = v4, .v6_ifaces = v6}; }
  };
  struct Case {
    Ways one, other;
    bool is_same;
  };
  // A family that comes or goes on the same interface keeps the network the same, even when IPv4
  // gives way to IPv6. A cable that moves ahead of the Wi-Fi, or another router, makes it a
  // different one, whereas a tunnel in front is passed over. Snapshots without interfaces match
  // nothing, not even each other.
  for (const auto& [one, other, is_same] : std::vector<Case>{
           {{{wifi}, {}}, {{wifi}, {wifi_v6}}, true},
           {{{wifi}, {}}, {{}, {wifi_v6}}, true},
           {{{wifi}, {}}, {{cable, wifi}, {}}, false},
           {{{wifi}, {wifi_v6}}, {{cable, wifi}, {wifi_v6}}, false},
           {{{cable}, {cable_v6}}, {{cable}, {}}, true},
           {{{wifi}, {}}, {{tunnel, wifi}, {tunnel}}, true},
           {{{cable}, {cable_v6}}, {{other_router}, {cable_v6}}, false},
           {{{wifi}, {}}, {{}, {}}, false},
           {{{}, {}}, {{}, {}}, false},
       }) {
    EXPECT_EQ(is_same_network(one.info(), other.info()), is_same)
        << one.info().to_line() << " and " << other.info().to_line();
    // The answer must not depend on which snapshot comes first.
    EXPECT_EQ(is_same_network(other.info(), one.info()), is_same);
  }
}

TEST(NetworkInfo, OnlyForeignOrNoServersNeedReapplying) {
  auto needs = [](std::vector<ip::Address> setup) {
    return NetworkInfo{.setup_dns = setup}.should_reapply(advertised_dns_targets);
  };
  // One of the two targets is given in its mapped IPv6 form, and the list lacks the others;
  // neither is a reason to reapply.
  EXPECT_FALSE(needs({address("127.0.2.2"), address("::ffff:127.0.2.3")}));
  EXPECT_TRUE(needs({address("127.0.2.2"), address("192.168.1.1")}));
  EXPECT_TRUE(needs({}));
}

TEST(NetworkChanges, AreNamedInTheirOrder) {
  using Edit = void (*)(NetworkInfo&);
  // Each edit changes one field of the office snapshot, and the names must come in exactly this
  // order. A new MAC address alone counts as a change of the primary interface, although clients
  // never see it.
  const std::pair<Edit, std::string_view> cases[] = {
      {[](NetworkInfo& info) { info.v4_ifaces[0].kind = machine::WiFi{"Home"}; },
       "PrimaryInterfacesChanged, Ipv4PrimaryInterfaceChanged, SsidChanged"},
      {[](NetworkInfo& info) { info.v4_ifaces[0].mac_address = "02:00:00:00:00:01"; },
       "PrimaryInterfacesChanged, Ipv4PrimaryInterfaceChanged"},
      {[](NetworkInfo& info) { info.v6_ifaces.emplace_back(); },
       "PrimaryInterfacesChanged, Ipv6PrimaryInterfaceChanged"},
      {[](NetworkInfo& info) { info.non_primary_interfaces.clear(); },
       "NonPrimaryInterfacesChanged"},
      {[](NetworkInfo& info) { info.captive_network = true; }, "CaptiveNetworkDetected"},
      {[](NetworkInfo& info) { info.setup_dns = {advertised_dns_targets[0]}; },
       "AddedVaylDnsServers, DnsServersChanged"},
  };
  for (auto [edit, names] : cases) {
    // Both start out equal, so the edit accounts for every reported change.
    NetworkInfo held = office(), fresh = office();
    edit(fresh);
    EXPECT_EQ(replace_if_changed(held, fresh)->changeset_names(), names);
    EXPECT_EQ(held, fresh);
    // The first call has already moved the new state into `held`, so a second one finds nothing to
    // report.
    EXPECT_FALSE(replace_if_changed(held, fresh));
  }
  NetworkInfo own{.captive_network = true, .setup_dns = {advertised_dns_targets[0]}};
  EXPECT_EQ(classify_changes(own, {}).changeset_names(),
            "CaptiveNetworkNoLongerDetected, RemovedVaylDnsServers");
  EXPECT_THAT(classify_changes({}, office()).to_debug(),
              HasSubstr(R"(SsidChanged { from: None, to: Some("Office") })"));
}

}  // namespace
}  // namespace network_info
