#include "scenarios/protected.h"

namespace scenarios {
namespace {

using testing::HasSubstr;

using Connect = Protected;
std::vector<Carrier> every_carrier() {
  std::vector<Carrier> carriers = each_protocol();
  for (const char* protocol : {"h2", "wireguard"})
    carriers.push_back({protocol, "network_extension"});
  carriers = for_consumers_too(carriers);
  carriers.push_back({"h3", "daemon", "acme", "campus"});
  carriers.push_back({"wireguard", "daemon", "consumer", "public"});
  carriers.push_back({"h2", "network_extension", "acme", "v6only"});
  return carriers;
}
TELL_WITH(Connect, every_carrier());

TEST_P(Connect, ProtectsAllTrafficAndLeavesTheMacAsItWas) {
  const std::string before = mac.network_state();
  enrol_for_carrier();
  EXPECT_EQ(way(), "direct");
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
  if (GetParam().organization == "consumer")  // who alone may list the account's devices
    EXPECT_EQ(mac.run_cli({"registration", "devices"}).status, 0);

  EXPECT_THAT(mac.run({"getent", "ahostsv4", "v4.example"}).output, HasSubstr("203.0.113.30"));
  const std::string way_of_names =
      GetParam().organization == "acme" ? "https tunnel" : "udp tunnel";
  for (const bed::Query& query : bed.queries()) {
    if (query.name == "v4.example.") EXPECT_EQ(query.transport + " " + query.via, way_of_names);
  }

  const std::map<std::string, std::string> shown_as = {
      {"h3", "MASQUE (HTTPS via UDP)"}, {"h2", "MASQUE (HTTPS via TCP)"}, {"wireguard", "Wire"}};
  const std::string of_tunnel = mac.cli({"tunnel", "stats"}), of_daemon = mac.cli({"stats"});
  EXPECT_THAT(of_tunnel, HasSubstr("Tunnel Protocol: " + shown_as.at(GetParam().protocol)));
  EXPECT_THAT(of_daemon, AllOf(HasSubstr("data_plane_connect"), HasSubstr("conn_attempts_all"),
                               HasSubstr("doh_avg_ms")));
  // The extension reports its numbers every two minutes.
  if (GetParam().provider == "daemon")
    EXPECT_THAT(of_tunnel, testing::ContainsRegex("Received: [0-9.]+MB"));
  stop_watching();

  switch_off();
  EXPECT_EQ(mac.network_state(), before);
  EXPECT_EQ(way(), "direct");
}

}  // namespace
}  // namespace scenarios
