// Some traffic goes through the tunnel and some past it. In every story site.example is to stay
// outside, and other.example, to which the careless program sends, inside.

#include "scenarios/protected.h"

namespace scenarios {
namespace {

using testing::Each;

// The IPv4 address comes first and the IPv6 one second. ways_to() reads exactly these two, and the
// tests pick one family by its index.
const bed::Words site = {"203.0.113.10", "[2001:db8:110::1]"};
const bed::Words other = {"203.0.113.20", "[2001:db8:120::1]"};

// The tests look up site.example, so the match has to disregard both the capitals and the final
// dot.
const std::string excluded_host = R"({"exclude": [
    {"address": "192.168.1.0/24"}, {"host": "Site.Example."}]})";
const std::string included_host = R"({"include": [{"host": "other.example"}]})";

class SplitTunnel : public Protected {
 protected:
  void connect_with(const std::string& policy) {
    bed.set_policy(policy);
    enrol_for_carrier();
    switch_on();
  }

  // By address, so that the DNS proxy learns nothing from it.
  bed::Words ways_to(const bed::Words& addresses) {
    return {way_to(addresses[0]), way_to(addresses[1])};
  }
  bed::Words ways_by_name(const std::string& name) {
    return {way_to(name, {"--ipv4"}), way_to(name, {"--ipv6"})};
  }

  // The network's state is noted before enrolment, and switching off has to bring back the very
  // same text.
  void expect_to_hold_also_while_the_edge_is_away(const std::string& policy) {
    const std::string before = mac.network_state();
    connect_with(policy);
    // Names go first: a policy by host needs the addresses from an answer, and the checks by
    // address below build on what was learnt here.
    EXPECT_THAT(ways_by_name("site.example"), Each("direct"));
    EXPECT_THAT(ways_by_name("other.example"), Each("tunnel"));
    watch();
    for (const std::string& address : other) EXPECT_FALSE(can_bypass(address)) << address;

    from_now_on(Terms::searching);
    bed({"edge", "stop"});
    wait_for_status("Connecting");
    EXPECT_THAT(ways_to(site), Each("direct"));
    bed({"edge", "start"});
    wait_for_status("Connected");
    // The test has looked up no name since the edge went away, so what the earlier answers taught
    // has to outlast the reconnection.
    EXPECT_THAT(ways_to(site), Each("direct"));
    EXPECT_THAT(ways_to(other), Each("tunnel"));
    stop_watching();

    switch_off();
    EXPECT_EQ(mac.network_state(), before);
  }
};
TELL_WITH(SplitTunnel, any_protocol());

TEST_P(SplitTunnel, ByExcludedNetworks) {
  expect_to_hold_also_while_the_edge_is_away(R"({"exclude": [
      {"address": "192.168.1.0/24"}, {"address": "203.0.113.0/28"},
      {"address": "2001:db8:110::/48"}]})");
}

TEST_P(SplitTunnel, ByIncludedNetworks) {
  expect_to_hold_also_while_the_edge_is_away(R"({"include": [
      {"address": "203.0.113.16/28"}, {"address": "2001:db8:120::/48"}]})");
}

TEST_P(SplitTunnel, ByAnExcludedHost) { expect_to_hold_also_while_the_edge_is_away(excluded_host); }

TEST_P(SplitTunnel, ByAnIncludedHost) { expect_to_hold_also_while_the_edge_is_away(included_host); }

// A hostile Wi-Fi names as its router whichever address it wants to read.
TEST_P(SplitTunnel, ProtectsTheAddressThatAStrangeRouterClaims) {
  enrol_for_carrier();
  const std::string router = "--net=" + bed({"namespace", "router"});
  mac.run({"nsenter", router, "ip", "address", "add", other[0] + "/32", "dev", "lan"});
  // Without onlink, the kernel would refuse a gateway that lies in none of the networks en0 is
  // attached to.
  mac.run({"ip", "route", "replace", "default", "via", other[0], "dev", "en0", "onlink", "metric",
           "100"});
  connect();
  watch();
  EXPECT_THAT(ways_to(other), Each("tunnel"));
}

// Here the router has an ordinary address in its network, which is one of the organisation's.
TEST_P(SplitTunnel, ProtectsTheServerWhoseAddressTheRouterHas) {
  bed({"uplink", "cafe"});
  connect_with(R"({"include": [{"address": "10.0.0.0/8"}, {"address": "203.0.113.16/28"}]})");
  EXPECT_EQ(mac.fetch("http://10.20.0.1", {"--max-time", "3"}), std::nullopt);
  // The second network shows that the tunnel works, so the fetch above did not fail merely for
  // want of a connection.
  EXPECT_EQ(way_to(other[0]), "tunnel");
}

TEST_P(SplitTunnel, AnIncludedHostIsProtectedFromTheAnswerForItsNameOn) {
  connect_with(included_host);
  watch();
  // Until its name is answered, the included host is unprotected. Seeing packets leave first
  // proves that the watch would notice them later.
  bed::wait_until("packets to addresses that nobody has asked for",
                  [&] { return !take_leaks().empty(); });

  for (const char* type : {"A", "AAAA"}) mac.run({"dig", "+timeout=60", "other.example", type});
  // Drops what left before the answers came, as only later packets count against the client.
  take_leaks();
  EXPECT_THAT(ways_to(other), Each("tunnel"));
}

TEST_P(SplitTunnel, AnExcludedHostIsProtectedAgainWhenThePolicyDropsIt) {
  connect_with(excluded_host);
  // By address first: before anybody has asked for the name, even an excluded host goes through
  // the tunnel. Asking by name earlier would spoil this check.
  EXPECT_THAT(ways_to(site), Each("tunnel"));
  EXPECT_THAT(ways_by_name("site.example"), Each("direct"));

  bed.set_policy(R"({"exclude": [{"address": "192.168.1.0/24"}]})");
  mac.cli({"vnet"});  // fetches the registration first
  bed::wait_until("the new policy", [&] { return way_to(site[0], {"-m2"}) == "tunnel"; });
  wait_for_status("Connected");
  EXPECT_THAT(ways_by_name("site.example"), Each("tunnel"));
  for (const std::string& address : site) EXPECT_FALSE(can_bypass(address)) << address;
}

TEST_P(SplitTunnel, AnAddressThatTwoPoliciesProtectStaysProtectedBetweenThem) {
  connect_with(R"({"exclude": [{"address": "192.168.1.0/24"}, {"address": "203.0.113.0/28"}]})");
  watch();
  from_now_on(Terms::between_tunnels);
  // Bound to en0, the ping does not follow the routes into the tunnel. At 200 packets a second,
  // even a short gap between the two policies lets some out.
  auto insistent = mac.start({"ping", "-q", "-i", "0.005", "-I", "en0", "203.0.113.20"});

  bed.set_policy(R"({"exclude": null, "include": [{"address": "203.0.113.16/28"},
                                                 {"address": "2001:db8:120::/48"}]})");
  ask(request::RefreshRegistration{});
  // The old policy excludes no IPv6 network, so site[1] takes the tunnel under it. The new one
  // includes only 2001:db8:120::/48, and a direct way therefore shows that it is in force.
  bed::wait_until("the new policy", [&] { return way_to(site[1], {"-m2"}) == "direct"; });
  bed::wait_until("its tunnel", [&] { return way_to(other[0], {"-m2"}) == "tunnel"; });
  // A ping that had ended early would have tested nothing.
  EXPECT_TRUE(insistent.running());
}

}  // namespace
}  // namespace scenarios
