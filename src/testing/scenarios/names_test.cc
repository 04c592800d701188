// What becomes of names while the DNS proxy answers them.

#include "scenarios/protected.h"
#include "vayl_ipc/answers.h"

namespace scenarios {
namespace {

using testing::Contains;
using testing::HasSubstr;
using testing::Optional;

class Names : public Protected {
 protected:
  // The policy has to be there before the enrolment, so that the tunnel starts with it and no test
  // sees the change from another one.
  void connect_with(const std::string& policy) {
    bed.set_policy(policy);
    enrol_for_carrier();
    switch_on();
  }

  std::string dig(const std::string& name) { return mac.run({"dig", "+timeout=30", name}).output; }

  // A set, so it tells who was asked and not how often: a single element "router" means that the
  // service never saw the name. The bed notes names with their final dot.
  std::set<std::string> resolvers_asked_for(const std::string& name) {
    std::set<std::string> resolvers;
    for (const bed::Query& query : bed.queries()) {
      if (query.name == name + ".") resolvers.insert(query.resolver);
    }
    return resolvers;
  }
};
TELL_WITH(Names, any_protocol());

TEST_P(Names, OfFallbackDomainsGoToTheNetworksResolverOrToTheirOwn) {
  // The suffix "no..name" has an empty label and can match nothing. It must not spoil the entries
  // around it.
  connect_with(R"({"fallback_domains": [
      {"suffix": "corp.example"}, {"suffix": "no..name"},
      {"suffix": "other.example", "dns_server": ["192.168.1.1"]}]})");

  // The lookups come first, because the checks below read the queries that they have left at the
  // resolvers.
  EXPECT_THAT(dig("intranet.corp.example"), HasSubstr("203.0.113.50"));
  EXPECT_THAT(dig("other.example"), HasSubstr("203.0.113.20"));
  EXPECT_THAT(dig("site.example"), HasSubstr("203.0.113.10"));
  EXPECT_THAT(resolvers_asked_for("intranet.corp.example"), testing::ElementsAre("router"));
  EXPECT_THAT(resolvers_asked_for("other.example"), testing::ElementsAre("router"));
  EXPECT_THAT(resolvers_asked_for("site.example"), testing::ElementsAre("service"));

  EXPECT_THAT(ask(request::GetDefaultDnsFallbacks{}).to_text(), HasSubstr("192.168.1.1"));
  EXPECT_THAT(bed.requests("doh").back().headers, Contains(testing::Key("qz-authorization")));
}

// The organisation has put the local network into the tunnel.
TEST_P(Names, OfFallbackDomainsAreAskedForOnTheMacsOwnLink) {
  // The list of exclusions names one unrelated address, so the local network is not among them.
  connect_with(R"({"exclude": [{"address": "203.0.113.77/32"}],
                   "fallback_domains": [{"suffix": "corp.example"}]})");
  EXPECT_EQ(mac.fetch("http://192.168.1.1"), std::nullopt) << "the router, but for its resolver";
  for (const char* uplink : {"home", "public", "v6only"}) {
    bed({"uplink", uplink});
    wait_for_protection();
    // After a change of the uplink the resolver is another one, or is reached by another address
    // family, so the name may fail for a while.
    bed::wait_until(std::string("the name on ") + uplink,
                    [&] { return dig("intranet.corp.example").contains("203.0.113.50"); });
  }
  // These are the queries of all three uplinks. An answer alone would not show that one of them
  // had gone through the tunnel.
  for (const bed::Query& query : bed.queries())
    if (query.name == "intranet.corp.example.") EXPECT_EQ(query.via, "direct");
}

// An office's resolver is mostly its domain controller too, which the policy has reached through
// the tunnel.
TEST_P(Names, OfAnOfficeComeFromItsServerBesideTheTunnelAndAllElseThroughIt) {
  // Puts the resolver's address on the internet's side as well, so that a request through the
  // tunnel finds a server there.
  mac.run({"nsenter", "--net=" + bed({"namespace", "internet"}), "ip", "address", "add",
           "10.9.9.9/32", "dev", "lo"});
  bed({"resolvers", "10.9.9.9"});
  // The capture starts before the connection, so it also holds what leaves while the tunnel is
  // being set up.
  bed::Capture router = bed.watch_router();
  connect_with(R"({"exclude": [{"address": "203.0.113.77/32"}],
                   "fallback_domains": [{"suffix": "corp.example"}, {"suffix": "large.example"}]})");
  auto expect_both = [&] {
    EXPECT_EQ(way_to("site.example", {"--connect-to", "::10.9.9.9:"}), "tunnel");
    EXPECT_THAT(dig("intranet.corp.example"), HasSubstr("203.0.113.50"));
    mac.fetch("http://10.9.9.9", {"--interface", "en0", "--max-time", "1"});
  };
  expect_both();
  EXPECT_THAT(mac.run({"dig", "+timeout=30", "large.example", "TXT"}).output,
              HasSubstr("ANSWER: 12"));
  // Looks at the latest query, so it has to follow the lookup of the twelve records directly. That
  // one needs TCP, which must be let past the tunnel like UDP.
  EXPECT_EQ(bed.queries().back().transport, "tcp");

  bed.set_policy(R"({"exclude": null, "include": [{"address": "10.0.0.0/8"}]})");
  ask(request::RefreshRegistration{});
  bed::wait_until("the new policy", [&] { return way_to("203.0.113.10", {"-m2"}) == "direct"; });
  // Until then the status can still be that of the tunnel before.
  bed::wait_until("its tunnel", [&] { return way_to("10.9.9.9", {"-m2"}) == "tunnel"; });
  wait_for_status("Connected");
  expect_both();

  // Both loops cover the time under either policy.
  for (const bed::Query& query : bed.queries())
    if (query.resolver == "router") EXPECT_EQ(query.via, "direct") << query.name;
  // Port 53 is all that may reach the server beside the tunnel, over UDP or TCP.
  for (const bed::Flow& flow : router.flows())
    if (flow.destination == ip::Address(10, 9, 9, 9))
      EXPECT_EQ(flow.destination_port, 53) << flow.protocol;
}

TEST_P(Names, OfFallbackDomainsGoNowhereWithoutTheAutomaticFallback) {
  connect_with(
      R"({"disable_auto_fallback": true, "fallback_domains": [{"suffix": "corp.example"}]})");

  // The client gets a reply without records instead of waiting for its timeout, and neither the
  // router nor the service has heard of the name.
  EXPECT_THAT(dig("intranet.corp.example"), HasSubstr("ANSWER: 0"));
  EXPECT_THAT(resolvers_asked_for("intranet.corp.example"), testing::IsEmpty());
}

// A page can make the Mac ask a strange network's resolver for names below "lan".
TEST_P(Names, AreNotHeldUpByTheFloodOfAStrangeResolver) {
  connect_with("{}");
  bed({"dns", "router", "flood"});
  std::vector<bed::Process> floods;
  for (int i = 0; i < 5; ++i)
    floods.push_back(mac.start({"dig", "+tries=1", "printer" + std::to_string(i) + ".lan"}));
  // The last of the five has reached the router, so the flood is on when the clock starts.
  bed::wait_until("the flood", [&] { return resolvers_asked_for("printer4.lan").size() == 1; });
  const auto began = std::chrono::steady_clock::now();
  EXPECT_THAT(dig("site.example"), HasSubstr("203.0.113.10"));
  // `dig` itself would wait for 30 seconds, so without this limit a name that was held up would
  // still pass.
  EXPECT_LT(std::chrono::steady_clock::now() - began, std::chrono::seconds(10));
  // The flood was real, and those who asked for it get its records too.
  for (bed::Process& flood : floods) EXPECT_THAT(flood.wait().output, HasSubstr("n1799."));
}

TEST_P(Names, OfExcludedHostsLeadPastTheTunnelFromTheFirstPacket) {
  connect_with(R"({"exclude": [{"address": "192.168.1.0/24"}, {"host": "alias.example"}]})");

  EXPECT_THAT(mac.fetch("https://other.example"), Optional(HasSubstr("tunnel")));
  // One fetch for each address family and no second try: the way past the tunnel must be there by
  // the time the client has the address.
  EXPECT_THAT(mac.fetch("http://alias.example", {"-4"}), Optional(HasSubstr("direct")));
  EXPECT_THAT(mac.fetch("http://alias.example", {"-6"}), Optional(HasSubstr("direct")));
}

TEST_P(Names, OfIncludedHostsAloneLeadIntoTheTunnel) {
  // With a list of inclusions the default turns round, and what is not listed goes direct.
  connect_with(R"({"include": [{"host": "*.site.example"}]})");

  EXPECT_THAT(mac.fetch("https://other.example"), Optional(HasSubstr("direct")));
  EXPECT_THAT(mac.fetch("https://www.site.example"), Optional(HasSubstr("tunnel")));
}

TEST_P(Names, CannotBeServedWhileAnotherProgramHasThePort) {
  enrol_for_carrier();
  const std::string before = mac.network_state();
  // Perl prints "bound" only once it has the port, and `$| = 1` sends the word out at once.
  // Without that it would stay in the buffer and the wait below would not end.
  bed::Process other = mac.start({"perl", "-MIO::Socket::INET", "-e", R"(
      my $socket = IO::Socket::INET->new(LocalPort => 53, Proto => "udp") or die;
      $| = 1; print "bound"; sleep)"});
  bed::wait_until("the port to be taken", [&] { return other.output() == "bound"; });

  mac.cli({"connect"});
  // The status has to name the program that is in the way.
  wait_for_status("perl");
  switch_off();
  EXPECT_EQ(mac.network_state(), before);

  other.stop();
  // The failed attempt must leave nothing that hinders the next one once the port is free.
  switch_on();
}

TEST_P(Names, AreNotTakenFromAResolverWithAFalseCertificate) {
  enrol_for_carrier();
  // Only theirs: of several checks that fail, the daemon reports whichever is first.
  bed({"certificates", "untrusted-resolvers"});
  // Not `switch_on`, since this connection is meant to fail at its checks.
  mac.cli({"connect"});
  mac.wait_for_log("TLS Interception blocking DNS lookup");
  // The router may have been asked for this name, but no query for it may have reached the
  // service.
  EXPECT_THAT(resolvers_asked_for("connectivity.quorvane.example"),
              testing::Not(Contains("service")));
}

}  // namespace
}  // namespace scenarios
