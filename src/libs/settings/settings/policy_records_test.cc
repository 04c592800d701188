/*
 * Pins how small policy records are read and written, and the exact words of their errors. Most
 * tests pass a text through rewritten(), which gives the record as JSON again or the error with
 * its line and column. A text that comes back changed shows what reading normalises, such as
 * arrays that become objects or defaults that are filled in. The others read a record and then ask
 * its methods.
 */
#include <gtest/gtest.h>

#include "record/describe.h"
#include "record/outcome.h"
#include "settings/global_acceleration.h"
#include "settings/managed_network.h"
#include "settings/network_health.h"
#include "settings/organization.h"
#include "settings/speed_test_settings.h"
#include "settings/timeout_override.h"
#include "settings/version_config.h"
#include "settings/virtual_networks.h"
#include "toml/toml.h"

using namespace settings;
using record::rewritten;

namespace {

// An input and what rewritten() must give for it, either JSON or an error.
struct Case {
  std::string_view text, result;
};

TEST(SpeedTestSettings, NeedBothSetsOfServers) {
  constexpr std::string_view written =
      R"({"include_servers":{"throughput_base_url":"u","turn_server_host_with_port":"h:1",)"
      R"("turn_cred_request_url":null},"include_ips":[{"ip":"::1"}],)"
      R"("exclude_servers":{"throughput_base_url":"","turn_server_host_with_port":"",)"
      R"("turn_cred_request_url":"c"},"exclude_ips":[]})";
  EXPECT_EQ(rewritten<SpeedTestSettings>(written), written);
  // Records can be read from arrays too, with the fields in their order: `[["::1"]]` is a list of
  // one record whose only field is `ip`. They are written back as objects.
  EXPECT_EQ(rewritten<SpeedTestSettings>(R"([["u","h:1",null],[["::1"]],["","","c"]])"), written);
  // The array has one element, yet the error says 2. The missing `include_ips` is tolerated, and
  // reading fails only at index 2, where `exclude_servers` must stand.
  EXPECT_EQ(rewritten<SpeedTestSettings>(R"([["u","h:1",null]])"),
            "invalid length 2, expected struct SpeedTestSettings with 4 elements at line 1 column "
            "18");
  // The third field may be null, as above, but an array must not leave it out.
  EXPECT_EQ(rewritten<SpeedTestServersSettings>(R"(["u","h:1"])"),
            "invalid length 2, expected struct SpeedTestServersSettings with 3 elements at line 1 "
            "column 11");
}

TEST(GlobalAcceleration, HasADefaultForEveryField) {
  constexpr std::string_view empty =
      R"({"masque_endpoints":[],"wireguard_endpoints":[],"api_endpoints":[],"autoswitch":false,)"
      R"("decision_in_region":false,"decision_reason":"","allow_manual_override":false})";
  // An empty object and an empty array both give all defaults, but a null is not taken for a
  // missing field. `::1:443` fails because an IPv6 address needs brackets before a port, and
  // `a.example:443` because a host name is no address.
  for (auto [text, result] : {
           Case{"{}", empty},
           Case{"[]", empty},
           Case{R"({"masque_endpoints":["a.example:443"]})",
                "invalid socket address syntax at line 1 column 36"},
           Case{R"({"masque_endpoints":["::1:443"]})",
                "invalid socket address syntax at line 1 column 30"},
           Case{R"({"api_endpoints":[5]})",
                "invalid type: integer `5`, expected socket address at line 1 column 19"},
           Case{R"({"autoswitch":null})",
                "invalid type: null, expected a boolean at line 1 column 18"},
       }) {
    EXPECT_EQ(rewritten<GlobalAcceleration>(text), result) << text;
  }
}

TEST(GlobalAcceleration, TellsUsersTheReasonButNotTheLog) {
  GlobalAcceleration acceleration{
      .masque_endpoints = {*ip::SocketAddress::from_text("192.0.2.1:443"),
                           *ip::SocketAddress::from_text("[::1]:443")},
      .decision_reason = "near",
  };
  EXPECT_EQ(acceleration.to_text(),
            "Global Acceleration:\n"
            "  MASQUE endpoints: [192.0.2.1:443, [::1]:443]\n"
            "  WireGuard endpoints: []\n"
            "  API endpoints: []\n"
            "  Auto-switch endpoints: false\n"
            "  In region: false\n"
            "  Decision reason: near\n"
            "  Allow manual override: false\n");
  // The debug text must hide the reason that to_text() has just shown as `near`.
  EXPECT_TRUE(record::to_debug(acceleration).contains("decision_reason: REDACTED"));
}

TEST(NetworkHealthThresholds, NeedBothNumbers) {
  // A whole number is accepted as the rate and written back as 1.0. A third element is reported as
  // trailing characters, not as a wrong length. 4294967296 is one more than the largest u32.
  for (auto [text, result] : {
           Case{R"({"loss_rate":0.05,"latency_ms":250})", R"({"loss_rate":0.05,"latency_ms":250})"},
           Case{"[1,250]", R"({"loss_rate":1.0,"latency_ms":250})"},
           Case{"{}", "missing field `loss_rate` at line 1 column 2"},
           Case{"[0.05]",
                "invalid length 1, expected struct NetworkHealthThresholds with 2 elements at line "
                "1 column 6"},
           Case{"[0.05,250,1]", "trailing characters at line 1 column 10"},
           Case{"[0.05,4294967296]",
                "invalid value: integer `4294967296`, expected u32 at line 1 column 16"},
       }) {
    EXPECT_EQ(rewritten<NetworkHealthThresholds>(text), result) << text;
  }
}

TEST(TimeoutOverrides, AreOrderedByName) {
  // `dns_lookup` stands here twice and the later entry wins: the earlier default of 1 is gone, and
  // the null is read as unset and not written. The unknown key `x` is dropped, and an empty array
  // makes an override without values.
  EXPECT_EQ(rewritten<TimeoutOverrides>(
                R"({"masque_idle_min":{"default":1,"x":0},"dns_lookup":{"default":1},)"
                R"("dns_lookup":{"default":null,"high":2},"none":[]})"),
            R"({"dns_lookup":{"high":2},"masque_idle_min":{"default":1},"none":{}})");
  EXPECT_EQ(rewritten<TimeoutOverrides>("5"),
            "invalid type: integer `5`, expected a map at line 1 column 1");
  // Inside one override a repeated field is an error, unlike a repeated name in the map around it.
  EXPECT_EQ(rewritten<TimeoutOverride>(R"({"default":1000,"default":2000})"),
            "duplicate field `default` at line 1 column 25");
  EXPECT_EQ(rewritten<TimeoutOverride>("true"),
            "invalid type: boolean `true`, expected struct TimeoutOverride at line 1 column 4");

  // Takes the error without checking for one, so it may only be called with a text that can't be
  // read.
  auto in_toml = [](std::string_view text) {
    return record::from_document<TimeoutOverrides>(toml::parse(text)).error().message;
  };
  // Errors from TOML name the path of the key.
  EXPECT_TRUE(in_toml("dns_lookup = { high = -1 }").ends_with("for key `dns_lookup.high`"));
  EXPECT_TRUE(in_toml("dns_lookup = 5").contains("expected struct TimeoutOverride"));
}

TEST(PolicyVirtualNetworks, LeaveOutWhatIsNotSet) {
  constexpr std::string_view id = "8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77";
  std::string least = R"({"allowed":[],"default":")" + std::string(id) + "\"}";
  EXPECT_EQ(rewritten<PolicyVirtualNetworks>(least), least);
  // The null in third place is read as unset and so is missing from the output.
  EXPECT_EQ(rewritten<PolicyVirtualNetworks>("[[],\"" + std::string(id) + "\",null]"), least);
  EXPECT_EQ(rewritten<PolicyVirtualNetworks>(R"({"allowed":[],"default":5})"),
            "invalid type: integer `5`, expected a formatted UUID string at line 1 column 25");
  EXPECT_FALSE(record::from_json<PolicyVirtualNetworks>(R"({"allowed":[],"default":"x"})"));

  auto networks = record::from_json<PolicyVirtualNetworks>(
      R"({"allowed":[],"networks":[{"id":")" + std::string(id) + R"(","name":"n"}],"default":")" +
      std::string(id) + "\"}");
  ASSERT_TRUE(networks) << networks.error().to_text();
  // Points into `networks`, so it must not be used after that record is gone.
  const PolicyVirtualNetwork* named = networks->named(networks->default_network);
  ASSERT_NE(named, nullptr);
  EXPECT_EQ(named->name, "n");
  EXPECT_EQ(networks->named({}), nullptr);
  // The network has a name, but `allowed` is empty, so having a name is not enough for contains().
  EXPECT_FALSE(networks->contains(networks->default_network));
}

TEST(VersionConfig, MayBeEmpty) {
  // A missing version becomes an empty text, while an explicit null is an error. The unset key is
  // written as null here, not left out.
  EXPECT_EQ(rewritten<VersionConfig>("{}"), R"({"target_client_version":"","public_key":null})");
  EXPECT_EQ(rewritten<VersionConfig>(R"({"target_client_version":null})"),
            "invalid type: null, expected a string at line 1 column 29");
}

TEST(Organization, IsComparedWithTextsIgnoringCase) {
  auto organization = record::from_json<Organization>(R"("ACME Ü")");
  ASSERT_TRUE(organization);
  // Only ASCII letters are folded, so the `Ü` keeps its case.
  EXPECT_EQ(organization->name, "acme Ü");
  // Case is ignored against a plain text but counts between two Organizations. One that is built
  // directly with a capital therefore differs from the one that was read.
  EXPECT_EQ(*organization, std::string_view("Acme Ü"));
  EXPECT_NE(*organization, Organization{"Acme Ü"});
}

TEST(ManagedNetworkProbeCount, IsACountOrContinuous) {
  // Both ends of the range: -1 for continuous and the largest u32 as a count. The two checks below
  // go one step beyond each end.
  EXPECT_EQ(rewritten<std::vector<ManagedNetworkProbeCount>>("[-1,0,4294967295]"),
            "[-1,0,4294967295]");
  EXPECT_EQ(rewritten<ManagedNetworkProbeCount>("-2"),
            "-2 is not -1 (continuous) or a count at line 1 column 2");
  EXPECT_EQ(rewritten<ManagedNetworkProbeCount>("4294967296"),
            "4294967296 is not -1 (continuous) or a count at line 1 column 10");
  EXPECT_EQ(ManagedNetworkProbeCount().to_text(), "continuous");
}

}  // namespace
