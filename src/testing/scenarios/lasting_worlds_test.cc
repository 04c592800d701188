// Whatever works in a network without the client works there with it, but for what the policy
// forbids.
//
// A seed draws a network with its lasting faults, and a mode and a policy. What works there is
// noted before the client starts. Then it must work with the client, and again after a storm.

#include <fmt/format.h>

#include <map>

#include "scenarios/storm.h"

namespace scenarios {
namespace {

using namespace std::chrono_literals;

// One thing that lasts: what the test bed or vayl-cli is told for it.
struct Choice {
  std::string name;
  std::vector<bed::Words> commands = {};
};
using Choices = std::vector<Choice>;

const Choices uplinks = {
    {"home"},
    {"cafe", {{"uplink", "cafe"}}},
    {"campus", {{"uplink", "campus"}}},
    {"public", {{"uplink", "public"}}},
    {"hostile", {{"uplink", "hostile"}}},
    {"v4only", {{"uplink", "v4only"}}},
    {"v6only", {{"uplink", "v6only"}}},
};

const Choices families = {
    {"whole"},
    {"whole"},
    {"silent IPv6", {{"block", "ipv6"}}},
    {"refused IPv6", {{"block", "ipv6", "reject"}}},
    {"silent IPv4", {{"block", "ipv4"}}},
};

// Only the router's knows the names of the local network.
const std::string stranger = "198.51.100.53";
const Choices resolvers = {
    {"its own"},
    {"one behind the router", {{"resolvers", "10.9.9.9"}}},
    {"a link-local one", {{"resolvers", "fe80::1%en0"}}},
    {"one that is slower than a stranger",
     {{"resolvers", "10.9.9.9", stranger}, {"dns", "router", "40ms"}}},
    {"a dead one and a stranger", {{"resolvers", "10.9.9.8", stranger}}},
    {"a stranger", {{"resolvers", stranger}}},
    {"a dead one", {{"dns", "router", "dead"}}},
    {"one that fails", {{"dns", "router", "fail"}}},
};

const Choices inspections = {{"untouched"}, {"untouched"}, {"inspected", {{"portal", "tls"}}}};

const Choices probe_hosts = {{"open"},
                             {"blocked",
                              {{"block", "192.0.2.31"},
                               {"block", "192.0.2.32"},
                               {"block", "192.0.2.33"},
                               {"block", "2001:db8:31::1"},
                               {"block", "2001:db8:32::1"}}}};

const Choices paths = {{"wide"},
                       {"wide"},
                       {"narrow", {{"mtu", "1300"}}},
                       {"silently narrow", {{"mtu", "1400", "silent"}}}};

const Choices modes = {
    {"vayl"},
    {"vayl"},
    {"vayl+doh", {{"mode", "vayl+doh"}}},
    {"vayl+dot", {{"mode", "vayl+dot"}}},
    {"tunnel_only", {{"mode", "tunnel_only"}}},
    {"doh", {{"mode", "doh"}}},
    {"dot", {{"mode", "dot"}}},
};

// Routers can have an address among the included ones. The second leaves the local network inside.
const Choices policies = {
    {"usual"},
    {"few exceptions", {{"policy", R"({"exclude": [{"address": "203.0.113.77/32"}]})"}}},
    {"included sites", {{"policy", R"({"exclude": null, "include": [{"address": "203.0.113.0/26"},
                     {"address": "10.0.0.0/8"}, {"address": "2001:db8:100::/40"}]})"}}},
};

struct World {
  Choice uplink, family, resolver, inspection, probe_host, path, mode, policy;

  bool has_tunnel() const { return mode.name != "doh" && mode.name != "dot"; }
  bool is_inspected() const { return inspection.name == "inspected"; }
  std::string to_text() const {
    return fmt::format(
        "{}; addresses: {}; resolver: {}; TLS: {}; probe hosts: {}; path: {}; mode: {}; policy: {}",
        uplink.name, family.name, resolver.name, inspection.name, probe_host.name, path.name,
        mode.name, policy.name);
  }

  // Whether the client can be of use there at all.
  bool is_possible_for(const Carrier& carrier) const {
    // An organisation's own resolver is asked over HTTPS in both modes without a tunnel.
    const bool needs_https = carrier.protocol == "h2" || mode.name == "doh" ||
                             (mode.name == "dot" && carrier.organization != "consumer");
    if (is_inspected() && needs_https) return false;
    const bool has_one_family = uplink.name == "v4only" || uplink.name == "v6only";
    if (has_one_family && family.name != "whole") return false;
    // The other resolvers have IPv4 addresses, or lie where the family leads nowhere.
    const bool lacks_ipv4 = uplink.name == "v6only" || family.name == "silent IPv4";
    if (lacks_ipv4 && resolver.name.contains("stranger")) return false;
    if (uplink.name == "v6only" && resolver.name.contains("behind")) return false;
    // The system itself asks the resolvers then. The C library waits five seconds for the first one
    // if that is dead, and so it does without the client: the router tells only now and then that
    // nobody is there, and the careless program's queries use that up.
    const bool lacks_names = resolver.name.contains("dead") || resolver.name == "one that fails";
    return mode.name != "tunnel_only" || !lacks_names;
  }
};

struct Use {
  std::string name;
  bed::Words command;    // for a program on the Mac
  std::string expected;  // in its output, when all is well
};

Use page(const std::string& url, const std::string& family) {
  return {url + " " + family, {"curl", "--silent", "--max-time", "5", family, url}, "Hello from"};
}

const std::vector<Use> uses = {
    page("http://site.example", "-4"),
    page("http://site.example", "-6"),
    page("https://site.example", "-4"),
    page("https://site.example", "-6"),
    page("http://other.example", "-4"),
    {"many bytes",
     {"curl", "--silent", "--max-time", "5", "http://site.example/bytes/60000", "--write-out",
      "%{size_download}", "--output", "/dev/null"},
     "60000"},
    {"a large request",
     {"sh", "-c",
      "head -c 60000 /dev/zero | curl --silent --max-time 5 --data-binary @- "
      "http://site.example/sha256"},
     "0946e2eb0fb9ea7ddd935efd1922bc7d1f27101c69ce6d2f5145c7ee28f1b6ba"},
    {"the router's name", {"timeout", "5", "getent", "ahosts", "router.home.arpa"}, "192.168.1.1"},
    {"a colleague's name",
     {"timeout", "5", "getent", "ahosts", "intranet.corp.example"},
     "203.0.113.50"},
};

class LastingWorlds : public Storm, public testing::WithParamInterface<Seed> {
 protected:
  LastingWorlds() : Storm(GetParam()) {}

  void draw() {
    do {
      for (auto [part, choices] :
           {std::pair(&world_.uplink, &uplinks), std::pair(&world_.family, &families),
            std::pair(&world_.resolver, &resolvers), std::pair(&world_.inspection, &inspections),
            std::pair(&world_.probe_host, &probe_hosts), std::pair(&world_.path, &paths),
            std::pair(&world_.mode, &modes), std::pair(&world_.policy, &policies)})
        *part = choices->at(random(choices->size()));
      if (is_consumer_) world_.policy = policies[0];
    } while (!world_.is_possible_for(carrier_of(seed_)));
    tell(world_.to_text());
    // These would replace the world's policy.
    std::erase_if(steps_, [](const Step& step) { return step.action[0] == "policy"; });
    if (!world_.has_tunnel())
      std::erase_if(steps_, [](const Step& step) { return step.action[0] == "emergency"; });
    // The device API is then reached through the tunnel alone. Without one, nobody hears that an
    // emergency is over, and keys for another protocol end the tunnel before the answer that tells
    // their edge.
    if (world_.is_inspected())
      std::erase_if(steps_, [](const Step& step) {
        return step.action[0] == "emergency" || step.to_text().starts_with("tunnel protocol");
      });
    // Names are asked for in the clear then.
    if (world_.mode.name == "tunnel_only") terms_at_rest_ = Terms::searching;
  }

  // The enrolment and the mode are from an earlier day and another network.
  void enrol_elsewhere() {
    bed.set_policy(
        R"({"fallback_domains": [{"suffix": "corp.example"}, {"suffix": "home.arpa"}]})");
    for (const bed::Words& command : world_.policy.commands) bed(command);
    // A user's choice over an organisation's mode would end with the daemon.
    const std::map<std::string, std::string> names = {
        {"vayl", "Vayl"},        {"vayl+doh", "VaylWithDnsOverHttps"},
        {"doh", "DnsOverHttps"}, {"vayl+dot", "VaylWithDnsOverTls"},
        {"dot", "DnsOverTls"},   {"tunnel_only", "TunnelOnly"}};
    bed.set_policy(fmt::format(R"({{"operation_mode": "{}"}})", names.at(world_.mode.name)));
    enrol_for_carrier();
    if (is_consumer_) mac.cli({"dns", "fallback", "add", "corp.example"});
    make_last(Actor::user, world_.mode);
    // Shows that the service has answered about the keys of this protocol.
    switch_on();
    switch_off();
    mac.stop_daemon();
  }

  void begin() {
    for (const Choice& choice : {world_.uplink, world_.resolver, world_.family, world_.inspection,
                                 world_.probe_host, world_.path})
      make_last(Actor::bed, choice);
    for (const Use& use : uses)
      if (works(use)) known_.push_back(&use);
    tell(fmt::format("{} of {} uses are possible without the client", known_.size(), uses.size()));
  }

  std::string find_flaw() override {
    std::string flaw = world_.has_tunnel() ? Storm::find_flaw() : find_flaw_of_status();
    if (!flaw.empty()) return flaw;
    for (const Use* use : known_)
      if (!works(*use)) return "what worked without the client does not: " + use->name;
    return find_flaw_of_status();
  }

  World world_;

 private:
  void make_last(Actor actor, const Choice& choice) {
    for (const bed::Words& command : choice.commands) {
      lasting_.push_back({actor, command});
      if (actor == Actor::bed) bed(command);
      if (actor == Actor::user) mac.cli(command);
    }
  }

  bool works(const Use& use) { return mac.run(use.command).output.contains(use.expected); }

  std::vector<const Use*> known_;
};

INSTANTIATE_TEST_SUITE_P(, LastingWorlds, testing::Range(first_seed(), end_of_seeds()),
                         [](const auto& info) {
                           return fmt::format("{}_{}", info.param,
                                              testing::PrintToString(carrier_of(info.param)));
                         });

TEST_P(LastingWorlds, AreNoWorseWithTheClient) {
  draw();
  enrol_elsewhere();
  begin();
  start();
  ask(request::SetAlwaysOn{true});
  if (world_.has_tunnel()) {
    wait_for_status("Connected");
    from_now_on(terms_at_rest_);
    watch();
  }
  expect_to_be_soon_protected(30s);
  blow();
  lift_all();
  expect_to_be_soon_protected(30s);
}

}  // namespace
}  // namespace scenarios
