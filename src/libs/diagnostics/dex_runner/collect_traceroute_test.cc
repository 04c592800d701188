#include "dex_runner/collect_traceroute.h"

#include <gmock/gmock.h>

#include <fstream>

#include "async/spawn.h"
#include "async/testing.h"
#include "async/time.h"
#include "dns_testing/servers.h"
#include "network_info/own_service.h"
#include "test_network/test_network.h"

namespace dex_runner {
namespace {

using namespace std::chrono_literals;
using speedtracer::TracerouteStatus;
using test_network::address;

// A site behind the router. The name of its address is never told.
void add_site(test_network::Mac& mac) {
  std::string site = mac.add_host();
  mac.run_on_router("ip link add far type veth peer name port netns " + site +
                    "; ip link set far up; ip addr add 10.2.0.1/24 dev far");
  // Without the default route the site could not send its replies back past the router.
  mac.run_on(site,
             "ip link set port up; ip addr add 10.2.0.2/24 dev port;"
             "ip route add default via 10.2.0.1");
}
std::optional<dns::Message> answer(const dns::Message& query) {
  const dns::Question& question = query.questions.front();
  if (question.name == dns_testing::name("site.example.") && question.type == dns::RecordType::A) {
    return dns_testing::reply_with(query, address("10.2.0.2"));
  }
  if (question.name == dns::Name::reverse_of(address("10.2.0.2"))) return std::nullopt;
  dns::Message reply = dns_testing::negative_reply(query, dns::ResponseCode::NoError);
  if (question.name == dns::Name::reverse_of(address("192.168.7.1"))) {
    reply.answers = {dns::Record::of_target(question.name, dns::RecordType::PTR, 60,
                                            dns_testing::name("router.example."))};
  }
  return reply;
}

// Stands for names that only the system's resolver knows. The fake server answers negatively for
// this one, so a result for it proves that the system was asked.
async::Task<error::Result<std::vector<ip::SocketAddress>>> known_to_the_system(std::string host) {
  if (host != "intranet.corp.example") co_return std::unexpected("unknown");
  co_return std::vector{ip::SocketAddress{address("10.2.0.2"), 0}};
}

NETWORK_TEST_ON_THREADS(CollectTrace, TellsEachHopWithItsName) {
  add_site(*mac);
  dns_testing::FakeServer server(answer);
  const host_lookup::Resolvers resolvers{
      .first = dns_resolver::Resolver({.servers = {{.address = server.address()}}}),
      .system = [](std::string host, auto) { return known_to_the_system(std::move(host)); }};

  // The 300 ms end the wait for the site's name; the router's name has arrived by then.
  auto collected = co_await collect_trace_with(
      "site.example", {.lookup_time_limit = 300ms, .probes_per_hop = 2}, resolvers);
  CO_ASSERT(collected);
  EXPECT_FALSE(collected->tunneled);
  const api_dex::Traceroute& trace = collected->traceroute;
  EXPECT_EQ(trace.dst_name, "site.example");
  EXPECT_EQ(trace.dst_ip, address("10.2.0.2"));
  EXPECT_EQ(trace.src_ip, address("192.168.7.1"));
  EXPECT_EQ(trace.status, TracerouteStatus::DestinationReached);
  EXPECT_EQ(trace.max_ttl, 2);
  CO_ASSERT(trace.hops.size() == 2);
  EXPECT_EQ(trace.hops[0].name, "router.example.");
  // The lookup ran out of time, so the text of the address stays.
  EXPECT_EQ(trace.hops[1].name, "10.2.0.2");
  for (const api_dex::TraceHop& hop : trace.hops) {
    EXPECT_EQ(hop.sent, 2u);
    EXPECT_EQ(hop.rcvd, 2u);
  }

  auto internal =
      co_await collect_trace_with("intranet.corp.example", {.probes_per_hop = 1}, resolvers);
  EXPECT_EQ(internal.value().traceroute.dst_ip, address("10.2.0.2"));

  // Neither resolver knows this name, and the trace ends before it sends a probe.
  auto unknown = co_await collect_trace_with("nowhere.example", {}, resolvers);
  EXPECT_THAT(unknown.error().to_text(),
              testing::StartsWith("Failed to resolve the destination IP: "));
}

NETWORK_TEST_ON_THREADS(RunTracerouteTest, AddsThePathToTheEdgeWhenTheTunnelCarriesIt) {
  // Nobody knows names here.
  mac->run(
      "ip route add unreachable 192.0.2.53; ip route add unreachable 198.51.100.53;"
      "ip route add unreachable 2001:db8:53::/64");
  // The tunnel's interface exists from here on, but no route leads the destination to it yet, so
  // the first run counts as outside.
  mac->add_uplink("utun0", 8);
  CO_ASSERT(network_info::create_service("utun0", address("192.168.8.2"), address("fd08::2"), {}));
  auto edge = [] { return std::optional(address("192.168.7.1")); };
  auto outside = co_await run_traceroute_test("203.0.113.1", edge);
  CO_ASSERT(outside);
  EXPECT_FALSE(outside->tunneled);
  EXPECT_FALSE(outside->traceroute.prelude_context);

  // Only the route changes between the two runs, and with it the outcome.
  mac->run("ip route add 203.0.113.1 via 192.168.8.1");
  auto inside = co_await run_traceroute_test("203.0.113.1", edge);
  CO_ASSERT(inside);
  EXPECT_TRUE(inside->tunneled);
  CO_ASSERT(inside->traceroute.prelude_context);
  EXPECT_EQ(inside->traceroute.prelude_context->dst_ip, address("192.168.7.1"));

  // A missing peer costs the prelude, not the result.
  auto alone = co_await run_traceroute_test("203.0.113.1", [] { return std::nullopt; });
  CO_ASSERT(alone);
  EXPECT_TRUE(alone->tunneled);
  EXPECT_FALSE(alone->traceroute.prelude_context);
}

NETWORK_TEST_ON_THREADS(CollectTrace, SendsNothingMoreOnceItIsDropped) {
  // The router drops these packets without a word, so each probe past it waits its full second and
  // the trace is still busy when it is dropped.
  mac->run_on_router("ip route add blackhole 10.8.0.0/24");
  // Counts whatever leaves en0, not just probes. The texts are compared as they are, since only a
  // change matters.
  auto packets_sent = [] {
    std::ifstream file("/sys/class/net/en0/statistics/tx_packets");
    return std::string(std::istreambuf_iterator(file), {});
  };
  auto trace = std::optional(async::spawn("trace", collect_trace_with("10.8.0.1", {})));
  co_await async::sleep(300ms);
  trace.reset();
  co_await async::sleep(1100ms);  // the probe that was under way
  auto before = packets_sent();
  // Long enough for about two more silent probes, had the thread gone on.
  co_await async::sleep(2200ms);
  EXPECT_EQ(packets_sent(), before);
}

}  // namespace
}  // namespace dex_runner
