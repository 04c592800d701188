/*
 * Checks validate_split_tunnel_config from two sides: the finding it returns about the local
 * network, and the lines it logs about the network's resolvers. Both tests build a NetworkInfo by
 * hand and then vary the split rules around it. The resolver test compares the complete list of
 * captured lines, so an additional line fails it as well as a missing one.
 */
#include "daemon_tunnel/split_validation.h"

#include <gmock/gmock.h>

#include "events/capture.h"

namespace daemon_tunnel {
namespace {

using settings::SplitConfig;
using testing::ElementsAre;
using testing::HasSubstr;

ip::Network net(std::string_view text) { return ip::Network::from_text(text).value(); }

SplitConfig rules(SplitConfig::Mode mode, std::vector<std::string> networks) {
  SplitConfig split{.mode = mode};
  for (const auto& each : networks) split.ips.push_back({net(each), "about " + each});
  return split;
}

TEST(SplitValidation, FindsALocalNetworkThatGoesIntoTheTunnelAsAWhole) {
  network_info::NetworkInfo home;
  auto finding = [&](SplitConfig split) { return validate_split_tunnel_config(home, split, true); };
  EXPECT_FALSE(finding(rules(SplitConfig::Exclude, {})));

  const auto lan = net("192.168.1.0/24");
  home.v4_ifaces.push_back({.network = lan});
  using Finding = daemon_status::InvalidSplitConfigIpRule;
  // The /25 covers .128 to .255, so the lower half of the /24 would still enter the tunnel. An
  // exclusion has to contain the network as a whole, as the /16 below does.
  EXPECT_EQ(finding(rules(SplitConfig::Exclude, {"192.168.1.128/25"})),
            Finding(daemon_status::FailedToExcludeLan{lan}));
  EXPECT_FALSE(finding(rules(SplitConfig::Exclude, {"192.168.0.0/16"})));
  EXPECT_FALSE(finding(rules(SplitConfig::Include, {"192.168.1.128/25"})));
  EXPECT_EQ(
      finding(rules(SplitConfig::Include, {"10.0.0.0/8", "192.168.0.0/16"})),
      Finding(daemon_status::IncludedLan{lan, {net("192.168.0.0/16"), "about 192.168.0.0/16"}}));
}

TEST(SplitValidation, LogsTheResolversThatAreCutOff) {
  network_info::NetworkInfo home;
  home.setup_dns = {
      {75, 75, 75, 75}, {75, 75, 76, 76}, {192, 168, 1, 1}, {0xfd00, 0, 0, 0, 0, 0, 0, 1}};
  auto lines = [&](SplitConfig split, bool proxies_dns) {
    events::Capture log("daemon_tunnel");
    validate_split_tunnel_config(home, split, proxies_dns);
    return log.lines();
  };
  EXPECT_THAT(lines(rules(SplitConfig::Exclude, {}), true),
              ElementsAre(HasSubstr("75.75.75.75,75.75.76.76 are present but not excluded")));
  EXPECT_THAT(lines(rules(SplitConfig::Exclude, {"75.0.0.0/8"}), false),
              ElementsAre(HasSubstr("Failed to exclude private DNS server IPs")));
  // fd00::1 matches neither exclusion, and still no line is expected for it.
  EXPECT_THAT(lines(rules(SplitConfig::Exclude, {"75.0.0.0/8", "192.168.0.0/16"}), false),
              ElementsAre());
  EXPECT_THAT(lines(rules(SplitConfig::Include, {"75.75.76.0/24", "192.168.0.0/16"}), false),
              ElementsAre(HasSubstr("IPs 75.75.76.76 are present but split tunnel rule includes"),
                          HasSubstr("Inclusion rule 'about 192.168.0.0/16' is including private")));
}

}  // namespace
}  // namespace daemon_tunnel
