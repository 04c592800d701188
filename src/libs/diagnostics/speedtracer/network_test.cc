// Probes over real sockets: this computer, a router, and a destination behind it.

#include <fmt/format.h>
#include <gmock/gmock.h>

#include <thread>

#include "platform/temporary_network.h"
#include "speedtracer/echo.h"
#include "speedtracer/nix_ping.h"

namespace speedtracer {
namespace {

using namespace std::chrono_literals;

// Dereferences without a check, so the text must be a valid address.
ip::Address address(std::string_view text) { return *ip::Address::from_text(text); }

class NetworkTest : public testing::Test {
 protected:
  void SetUp() override {
    if (!network_) GTEST_SKIP() << "this process may not make networks";
    std::string router = network_.add_host(), target = network_.add_host();
    auto run = [&](std::string_view command) {
      network_.run(fmt::format(fmt::runtime(command), fmt::arg("router", router),
                               fmt::arg("target", target)));
    };
    // The MTU falls from 1450 on this link to 1400 on the next, so a packet of 1401 to 1450 bytes
    // leaves this host but does not fit beyond the router.
    run("ip link add uplink mtu 1450 type veth peer name near mtu 1450 netns {router}");
    run("ip -n {router} link add far mtu 1400 type veth peer name port mtu 1400 netns {target}");
    run("ip link set uplink up; ip -n {router} link set near up");
    run("ip -n {router} link set far up; ip -n {target} link set port up");
    run("ip addr add 10.1.0.1/24 dev uplink; ip -n {router} addr add 10.1.0.2/24 dev near");
    run("ip -n {router} addr add 10.2.0.1/24 dev far; ip -n {target} addr add 10.2.0.2/24 dev "
        "port");
    run("ip route add default via 10.1.0.2; ip -n {target} route add default via 10.2.0.1");
    // With this kind of route the router answers with an ICMP error, where a dropped packet would
    // only bring silence.
    run("ip -n {router} route add unreachable 10.9.0.0/24");
    // Without duplicate address detection (nodad) the router can use the address at once.
    run("ip addr add fd01::1/64 dev uplink; ip -n {router} addr add fd01::2/64 dev near "
        "nodad");
    run("ip -n {router} addr add fd02::1/64 dev far");
    run("ip -n {target} addr add fd02::2/64 dev port");
    run("ip -6 route add default via fd01::2; ip -n {target} -6 route add default via fd02::1");
    run("ip -n {router} -6 route add unreachable fd09::/64");
  }

  platform::TemporaryNetwork network_;
};

// Returns who answered the probes of each hop.
std::vector<std::string> path_to(std::string_view destination, TracerouteStatus end) {
  // At most 5 hops of 2 probes each, so an address that answers for one hop stands in the path
  // twice.
  auto probe = TraceProbe::open(address(destination), 5, 1s, 2, 72);
  std::vector<std::string> path;
  while (const TraceResult* result = probe->probe_next()) {
    if (auto* reply = std::get_if<Reply>(result)) {
      path.push_back(reply->from.to_text());
      EXPECT_GT(reply->rtt, 0ns);
    } else if (auto* error = std::get_if<IcmpError>(result)) {
      path.push_back(error->kind);
      EXPECT_TRUE(error->from);
      // The payload quotes the probe: at least 20 bytes of IPv4 header and 8 of ICMP header.
      EXPECT_GE(error->payload.size(), 28u);
    } else {
      path.emplace_back(std::holds_alternative<NoReply>(*result) ? "no reply" : "failed");
    }
  }
  EXPECT_EQ(probe->status(), end);
  return path;
}

TEST_F(NetworkTest, TracesTheWay) {
  using testing::ElementsAre;
  using enum TracerouteStatus;
  EXPECT_THAT(path_to("10.2.0.2", DestinationReached),
              ElementsAre("10.1.0.2", "10.1.0.2", "10.2.0.2", "10.2.0.2"));
  EXPECT_THAT(path_to("fd02::2", DestinationReached),
              ElementsAre("fd01::2", "fd01::2", "fd02::2", "fd02::2"));
  // The router refuses even the first probes, whose time to live is 1, so the trace ends after one
  // hop.
  EXPECT_THAT(path_to("10.9.0.1", LastHopFailed),
              ElementsAre("DESTINATION_UNREACHABLE", "DESTINATION_UNREACHABLE"));
  EXPECT_THAT(path_to("fd09::1", LastHopFailed),
              ElementsAre("DESTINATION_UNREACHABLE", "DESTINATION_UNREACHABLE"));
  EXPECT_THAT(path_to("127.0.0.1", DestinationReached), ElementsAre("127.0.0.1", "127.0.0.1"));
  EXPECT_THAT(path_to("::1", DestinationReached), ElementsAre("::1", "::1"));
}

TEST_F(NetworkTest, AnswersToOthersDoNotCount) {
  // Two traces of one process at the same time use the same identifier and sequence numbers.
  auto near = NixPing::open(address("10.1.0.2"), 300ms);
  // This address is in the uplink's subnet, but no host has it.
  auto nowhere = NixPing::open(address("10.1.0.99"), 300ms);
  ASSERT_TRUE(near && nowhere);
  TraceResult result;
  // Both first requests bear identifier 1 and sequence 0, so only the address tells the router's
  // answer from one to this probe. The loop below sleeps 200 ms in all, within the 300 ms that
  // this ping waits.
  std::thread other([&] { result = *nowhere->ping(9, 72, 1); });
  for (int i = 0; i < 20; ++i) {
    EXPECT_TRUE(std::holds_alternative<Reply>(*near->ping(9, 72, 1)));
    std::this_thread::sleep_for(10ms);
  }
  // The thread writes the result, so it may be read only after the join.
  other.join();
  EXPECT_TRUE(std::holds_alternative<NoReply>(result));
}

TEST_F(NetworkTest, MeasuresWhatFitsThroughThePath) {
  auto echo = IcmpEcho::to(address("10.2.0.2"));
  ASSERT_TRUE(echo);
  for (int i = 0; i < 2; ++i) {  // what the router reports about the first changes nothing
    // Sizes count the IP header: 1400 just fits the far link, 1401 is lost at the router, and 1451
    // exceeds the uplink's own MTU.
    EXPECT_EQ(echo->probe(1400, 10s)->kind, EchoOutcome::Reply);
    EXPECT_EQ(echo->probe(1401, 200ms)->kind, EchoOutcome::NoReply);
    EXPECT_EQ(echo->probe(1451, 10s)->kind, EchoOutcome::TooBig);
  }
  EXPECT_EQ(echo->probe(36, 10s)->kind, EchoOutcome::Reply);
  EXPECT_EQ(echo->probe(35, 10s).error().to_text(),
            "IPv4 ICMP echo wire length must be between 36 and 65535 bytes");
  EXPECT_EQ(echo->probe(65536, 10s).error().kind(), error::IoKind::invalid_input);

  auto loopback = IcmpEcho::to(address("127.0.0.1"));
  ASSERT_TRUE(loopback);
  EXPECT_EQ(loopback->probe(65535, 10s)->kind, EchoOutcome::Reply);
}

}  // namespace
}  // namespace speedtracer
