/*
 * Checks that the daemon keeps up with the Mac's network and sleep, that its start undoes resolver
 * settings left by a crash, and that pfctl prints the rules that the filter holds. The first test
 * changes the uplink and the power through the bed and asks the daemon until its answers fit. The
 * other two enter the Mac and call the DNS and filter code in the test's own process, then judge
 * the effect by programs that run on the Mac.
 */
#include <gmock/gmock.h>

#include "async/runtime.h"
#include "dns_testing/servers.h"
#include "firewall/ruleset.h"
#include "machine/power.h"
#include "network_info/collect.h"
#include "packet_filter/control.h"
#include "paths/paths.h"
#include "platform/paths.h"
#include "scenarios/product.h"
#include "system_dns/dns_settings.h"

namespace scenarios {
namespace {

using network_info::NetworkInfo;
using testing::HasSubstr;

class Network : public Product {
 protected:
  static NetworkInfo network_of_daemon() {
    return record::from_json<NetworkInfo>(ask(request::GetNetworkInfo{})).value();
  }
};

TEST_F(Network, TheDaemonFollowsTheMacToACafeAndIntoSleep) {
  mac.start_daemon();
  mac.wait_for_log("Service started");
  NetworkInfo home = network_of_daemon();
  EXPECT_THAT(home.to_text(), AllOf(HasSubstr("IPv4: [en0; 192.168.1.2; "),
                                    HasSubstr("DNS servers:\n 192.168.1.1:53\n")));

  bed({"uplink", "cafe"});
  // All three have to hold in one answer. Between two networks there may be no SSID, or the new
  // one with the old DNS servers.
  bed::wait_until("the daemon to see the cafe", [&] {
    NetworkInfo now = network_of_daemon();
    return now.ssid() && now.ssid() != home.ssid() && now.dns_servers != home.dns_servers;
  });

  // Sleep has to come first: the Mac begins awake, so a wait for Awake would prove nothing.
  for (auto [command, state] : {std::pair("sleep", machine::WakeState::Asleep),
                                std::pair("wake", machine::WakeState::Awake)}) {
    bed({command});
    bed::wait_until(command, [&] { return ask(request::GetPowerState{}) == state; });
  }
}

TEST_F(Network, ProgramsFollowTheEnforcedResolverUntilTheNextStartRestoresTheUsers) {
  ASSERT_TRUE(paths::create_data_dir());
  const std::string before = mac.network_state();
  auto resolves = [&](std::string name) { return mac.run({"getent", "hosts", name}).status == 0; };
  {
    // The resolver ends with this block but the settings that point to it stay. Names can then
    // only resolve again if the daemon restores the user's own resolvers.
    auto visit = mac.enter();
    tls::TestAuthority authority;
    async::Runtime runtime;
    // In the proxy's place: the only resolver that knows host.example, and no other name.
    auto resolver = runtime.block_on(
        dns_testing::Unbound::start(&authority, network_info::advertised_dns_targets[0]));
    // The user's resolver does not know this name, so its success below shows that the settings
    // have taken effect.
    EXPECT_FALSE(resolves("host.example"));

    // As in a crash, these never come to their end.
    static auto* left_behind =
        new auto(system_dns::DnsSettings::create(*network_info::collect(), {}));
    ASSERT_TRUE(*left_behind);
    EXPECT_TRUE(resolves("host.example"));
    EXPECT_FALSE(resolves("site.example"));
  }
  mac.start_daemon();
  mac.wait_for_log("Service started");
  EXPECT_THAT(mac.daemon_log(), HasSubstr("Restored default DNS resolvers from DNS lock file"));
  EXPECT_TRUE(resolves("site.example"));
  EXPECT_EQ(mac.network_state(), before);
}

TEST_F(Network, PfctlPrintsTheLoadedRules) {
  mac.program("QuorvaneVayl");  // installs
  auto rules = [&] {
    return mac.run({platform::resolve("/sbin/pfctl"), "-a", firewall::anchor_name, "-s", "rules"});
  };
  // Nothing is loaded yet, so the rule found at the end comes from this test.
  EXPECT_EQ(rules().output, "");

  auto visit = mac.enter();
  auto filter = packet_filter::open().value();
  ASSERT_TRUE(filter->add_anchor(firewall::anchor_name));
  ASSERT_TRUE(filter->replace_rules(firewall::anchor_name,
                                    firewall::build_rules({.api_ips = {{192, 0, 2, 77}}})));
  EXPECT_THAT(rules().output, HasSubstr("ip daddr 192.0.2.77 tcp dport 443"));
}

}  // namespace
}  // namespace scenarios
