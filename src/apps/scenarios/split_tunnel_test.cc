// Some traffic goes through the tunnel and some past it. In every story site.example is to stay
// outside, and other.example, to which the careless program sends, inside.

#include "scenarios/command_line.h"

namespace scenarios {
namespace {

using testing::Each;
using testing::IsEmpty;

// The IPv4 address comes first, then the IPv6 one, on which ways_to() relies. The brackets are
// needed because way_to() puts the text into a URL.
const bed::Words site = {"203.0.113.10", "[2001:db8:110::1]"};
const bed::Words other = {"203.0.113.20", "[2001:db8:120::1]"};

struct Split {
  std::string name;
  std::string policy;

  // PrintToStringParamName() names the tests by this, so a name may have only letters, digits and
  // underscores.
  friend void PrintTo(const Split& split, std::ostream* out) { *out << split.name; }
};

const Split excluded_networks = {"excluded_networks", R"({"exclude": [
    {"address": "192.168.1.0/24"}, {"address": "203.0.113.0/28"},
    {"address": "2001:db8:110::/48"}]})"};
const Split included_networks = {"included_networks", R"({"include": [
    {"address": "203.0.113.16/28"}, {"address": "2001:db8:120::/48"}]})"};
// Capitals and a final dot, to show that the host still matches site.example.
const Split excluded_host = {"excluded_host", R"({"exclude": [
    {"address": "192.168.1.0/24"}, {"host": "Site.Example."}]})"};
const Split included_host = {"included_host", R"({"include": [{"host": "other.example"}]})"};

class SplitTunnel : public CommandLine {
 protected:
  // The policy is set before the enrolment, so the first connection already has it.
  void connect_with(const Split& split) {
    bed.set_policy(split.policy);
    start_and_enrol();
    connect();
  }

  // By address, so that the DNS proxy learns nothing from it.
  bed::Words ways_to(const bed::Words& addresses) {
    return {way_to(addresses[0]), way_to(addresses[1])};
  }
  bed::Words ways_by_name(const std::string& name) {
    return {way_to(name, {"--ipv4"}), way_to(name, {"--ipv6"})};
  }
};

class EachSplit : public SplitTunnel, public testing::WithParamInterface<Split> {};
INSTANTIATE_TEST_SUITE_P(, EachSplit,
                         testing::Values(excluded_networks, included_networks, excluded_host,
                                         included_host),
                         testing::PrintToStringParamName());

TEST_P(EachSplit, HoldsAlsoWhileTheEdgeIsAway) {
  const std::string before = mac.network_state();
  connect_with(GetParam());
  // The names come before the addresses. A split by host learns its addresses from these lookups,
  // and the checks by address below build on that.
  EXPECT_THAT(ways_by_name("site.example"), Each("direct"));
  EXPECT_THAT(ways_by_name("other.example"), Each("tunnel"));
  {
    // The block ends the capture and the careless program before the disconnect, when direct
    // traffic becomes normal.
    auto router = bed.watch_router();
    auto chatter = start_chatter();
    for (const std::string& address : other) EXPECT_FALSE(can_bypass_to(address)) << address;
    EXPECT_THAT(router.leaks(), IsEmpty());

    bed({"edge", "stop"});
    mac.wait_for_status("Connecting");
    for (const std::string& address : site) {
      EXPECT_EQ(way_to(address), "direct") << address;
    }
    bed({"edge", "start"});
    wait_until_connected();
    EXPECT_THAT(ways_to(site), Each("direct"));
    EXPECT_THAT(ways_to(other), Each("tunnel"));
    // After an outage the milder check applies, which leaves out what may pass without a tunnel.
    EXPECT_THAT(leaks_of_an_outage(router), IsEmpty());
    EXPECT_TRUE(chatter.running());
  }
  disconnect();
  EXPECT_EQ(mac.network_state(), before);
}

TEST_F(SplitTunnel, AnIncludedHostIsProtectedFromTheAnswerForItsNameOn) {
  connect_with(included_host);
  auto router = bed.watch_router();
  auto chatter = start_chatter();
  // Until its name is looked up, nothing ties other.example's address to the policy, so packets
  // there go direct. Seeing them first proves that the later silence means something.
  bed::wait_until("packets to addresses that nobody has asked for",
                  [&] { return !router.leaks().empty(); });

  for (const char* type : {"A", "AAAA"}) mac.run({"dig", "+timeout=60", "other.example", type});
  // Forgets the packets from before the answers. From here on none may leak.
  router.clear();
  EXPECT_THAT(ways_to(other), Each("tunnel"));
  EXPECT_THAT(router.leaks(), IsEmpty());
}

TEST_F(SplitTunnel, AnExcludedHostIsProtectedAgainWhenThePolicyDropsIt) {
  connect_with(excluded_host);
  // Asked by address before any lookup, the excluded host still goes through the tunnel. The
  // lookup by name in the next line is what lets it out.
  EXPECT_THAT(ways_to(site), Each("tunnel"));
  EXPECT_THAT(ways_by_name("site.example"), Each("direct"));

  bed.set_policy(R"({"exclude": [{"address": "192.168.1.0/24"}]})");
  mac.cli({"vnet"});  // fetches the registration first
  // The new policy takes effect at some later moment, so this asks repeatedly, with two seconds
  // for each try.
  bed::wait_until("the new policy", [&] { return way_to(site[0], {"-m2"}) == "tunnel"; });
  wait_until_connected();
  EXPECT_THAT(ways_by_name("site.example"), Each("tunnel"));
  for (const std::string& address : site) EXPECT_FALSE(can_bypass_to(address)) << address;
}

}  // namespace
}  // namespace scenarios
