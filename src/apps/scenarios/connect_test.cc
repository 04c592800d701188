/*
 * Tells one story from enrolment to disconnect, once for each protocol. It records the network
 * before anything is set up, checks names, pages, downloads and statistics while connected, and
 * compares the network with the record at the end. Between watch() and stop_watching() the traffic
 * is under observation, so only steps that belong inside the tunnel stand there.
 */
#include "scenarios/protected.h"

namespace scenarios {
namespace {

using testing::HasSubstr;

using Connect = Protected;
TELL_WITH(Connect, each_protocol());

TEST_P(Connect, ProtectsAllTrafficAndLeavesTheMacAsItWas) {
  const std::string before = mac.network_state();
  enrol_for_carrier();
  EXPECT_EQ(way(), "direct");
  // Without a tunnel there are no statistics, and the command has to fail.
  EXPECT_NE(mac.run_cli({"tunnel", "stats"}).status, 0);

  mac.cli({"connect"});
  wait_for_protection();
  watch();
  ASSERT_EQ(bed.tunnels().size(), 1);
  EXPECT_EQ(bed.tunnels()[0].protocol, GetParam().protocol);
  EXPECT_EQ(mac.cli({"status"}), "Status update: Connected\nNetwork: healthy");
  EXPECT_EQ(way({"--ipv4"}), "tunnel");
  EXPECT_EQ(way({"--ipv6"}), "tunnel");
  EXPECT_TRUE(mac.downloads(3'000'000));
  EXPECT_FALSE(can_bypass());

  EXPECT_THAT(mac.run({"getent", "ahostsv4", "v4.example"}).output, HasSubstr("203.0.113.30"));
  // The lookup above has to come first, as it causes the query that is examined here.
  for (const bed::Query& query : bed.queries()) {
    if (query.name == "v4.example.") EXPECT_EQ(query.transport, "https");
  }

  const std::map<std::string, std::string> shown_as = {
      {"h3", "MASQUE (HTTPS via UDP)"}, {"h2", "MASQUE (HTTPS via TCP)"}, {"wireguard", "Wire"}};
  EXPECT_THAT(mac.cli({"tunnel", "stats"}),
              AllOf(HasSubstr("Tunnel Protocol: " + shown_as.at(GetParam().protocol)),
                    testing::ContainsRegex("Received: [0-9.]+MB")));
  EXPECT_THAT(mac.cli({"stats"}),
              AllOf(HasSubstr("data_plane_connect"), HasSubstr("conn_attempts_current"),
                    HasSubstr("apply_dns_duration_ms"), HasSubstr("doh_avg_ms")));
  // Ends before the disconnect, after which direct traffic is rightful.
  stop_watching();

  mac.cli({"disconnect"});
  wait_for_status("Manual Disconnection");
  EXPECT_EQ(mac.network_state(), before);
  EXPECT_EQ(way(), "direct");
}

}  // namespace
}  // namespace scenarios
