#include "vayl_edge/connector.h"

#include <gmock/gmock.h>

#include "async/testing.h"
#include "vayl_edge/fake_dialer.h"

namespace vayl_edge {
namespace {

using namespace std::chrono_literals;
using connect_attempt::AttemptFacts;
using settings::PostQuantumSupport;
using testing::ElementsAre;
using testing::IsEmpty;
using Stage = connect_attempt::ConnectAttemptStage;
using Refusal = FakeDialer::Refusal;
using enum vayl_stats::TunnelConnectionProtocol;

// The address that has won, or the error.
async::Task<std::string> connect(Protocols protocols, ConnectorInputs inputs, Stage stage = {}) {
  EdgeConnector connector(protocols, std::move(inputs));
  if (auto ran = co_await connector.run(stage); !ran)
    co_return ran.error().text + (ran.error().is_timeout ? ", a timeout" : "") +
        (ran.error().is_unrecoverable ? ", for good" : "");
  co_return connector.take_outcome().value()->peer_address().to_text();
}

constexpr std::string_view timed_out = "HappyEyeballs(AllChecksTimedOut), a timeout";

// ---- Happy eyeballs ----

ASYNC_TEST(HappyEyeballs, TriesEndpointsInTurnAndTheirFamiliesTogether) {
  FakeDialer edge;
  edge.answers = {{"v4:2", {10ms, Refusal::Connect}}, {"v6:2", {30ms}}};
  EXPECT_EQ(co_await connect({&edge}, FakeDialer::inputs(3)), "127.0.0.6:2");
  EXPECT_THAT(edge.handshakes,
              ElementsAre("v4:1 at 0", "v6:1 at 0", "v4:2 at 2000", "v6:2 at 2000"));
}

ASYNC_TEST(HappyEyeballs, StaggersEndpointsWhateverBecomesOfTheOnesBefore) {
  FakeDialer edge;
  edge.stagger = 500ms;
  edge.answers = {
      {"v4:1", {1ms, Refusal::Connect}}, {"v6:1", {1ms, Refusal::Connect}}, {"v4:2", {600ms}}};
  EXPECT_EQ(co_await connect({&edge}, FakeDialer::inputs(4)), "127.0.0.4:2");
  co_await async::sleep(10s);
  EXPECT_THAT(edge.handshakes, ElementsAre("v4:1 at 0", "v6:1 at 0", "v4:2 at 500", "v6:2 at 500",
                                           "v4:3 at 1000", "v6:3 at 1000"));
}

ASYNC_TEST(HappyEyeballs, GivesIpv4AHeadStartWhenThatIsPreferred) {
  FakeDialer edge;
  edge.answers = {{"v4:2", {10ms, Refusal::Connect}}, {"v4:3", {249ms}}};
  auto inputs = FakeDialer::inputs(3);
  inputs.context.set(&AttemptFacts::address_family_preference,
                     edge::AddressFamilyPreference::PreferIpv4);
  EXPECT_EQ(co_await connect({&edge}, inputs), "127.0.0.4:3");
  EXPECT_THAT(edge.handshakes, ElementsAre("v4:1 at 0", "v6:1 at 250", "v4:2 at 2250",
                                           "v6:2 at 2260", "v4:3 at 4260"));
}

ASYNC_TEST(HappyEyeballs, HasTimedOutOnlyIfEachEndpointsLastFailureWasThat) {
  FakeDialer edge;
  EXPECT_EQ(co_await connect({&edge}, FakeDialer::inputs(0)), timed_out);
  auto inputs = FakeDialer::inputs(2);
  inputs.endpoints[0].v4.address = {};
  EXPECT_EQ(co_await connect({&edge}, inputs), timed_out);
  EXPECT_EQ(edge.handshakes.size(), 3u);
  edge.answers = {{"v6:1", {1ms, Refusal::Connect}}};
  EXPECT_EQ(co_await connect({&edge}, inputs), "HappyEyeballs(AllChecksFailed)");
}

ASYNC_TEST(HappyEyeballs, RunsAgainAsOftenAsTheStageAllows) {
  for (auto [stage, runs, time] : {std::tuple{Stage::FirstRun, 1, 2000ms},
                                   {Stage::DetectedCaptivePortal, 2, 4500ms},
                                   {Stage::CaptivePortalNoLongerDetected, 3, 6200ms},
                                   {Stage::NoCaptivePortalDetected, 2, 5000ms}}) {
    FakeDialer edge;
    int reported = 0;
    auto inputs = FakeDialer::inputs(1);
    inputs.on_failed_run = [&](const auto&) { ++reported; };
    auto start = async::now();
    EXPECT_EQ(co_await connect({&edge}, inputs, {stage}), timed_out);
    EXPECT_EQ(reported, runs);
    EXPECT_EQ(async::now() - start, time);
  }
}

ASYNC_TEST(HappyEyeballs, LetsTheAddressesOfTheLastConnectionGoFirst) {
  FakeDialer edge;
  auto inputs = FakeDialer::inputs(1);
  // An address of its own, so that nobody else takes the port meanwhile.
  ip::SocketAddress local{{127, 0, 18, 1}, 0}, peer = inputs.endpoints[0].v6;
  local = edge_dialer::connect_udp_socket({peer, local, nullptr})->local;
  inputs.parameters.settings.connection_id_cache.record(
      {}, {edge_dialer::RoutingTag{7}, {local, peer}});
  co_await connect({&edge}, inputs);
  EXPECT_THAT(edge.handshakes, ElementsAre("v6:1 at 0", "v4:1 at 50"));
}

// ---- Keys ----

ASYNC_TEST(EdgeConnector, TriesTheSpareKeysWhenTheEdgeKnowsTheDeviceByNoOther) {
  FakeDialer edge;
  edge.answers = {{"v4:1", {10ms}}, {"v6:1", {10ms}}};
  for (std::string known : {"AAAA", "BBBB", "CCCC", "DDDD"}) {
    edge.known_key = known;
    edge_dialer::EdgeTunnelRegistration registration;
    auto key = [](std::string_view text) {
      return registration::TunnelClientPublicKey::from_text(text).value();
    };
    registration.client_public_key = key("AAAA");
    registration.spare_keys = {{key("BBBB"), {}}, {key("CCCC"), {}}};
    auto inputs = FakeDialer::inputs(1);
    inputs.parameters.registration =
        std::make_shared<const edge_dialer::EdgeTunnelRegistration>(registration);
    const std::string outcome = co_await connect({&edge}, std::move(inputs));
    EXPECT_EQ(outcome.starts_with("127."), known != "DDDD") << known << ": " << outcome;
  }
}

// ---- Post-quantum ----

ASYNC_TEST(PostQuantum, IsGivenUpOnlyWhereThatIsAllowed) {
  struct Case {
    PostQuantumSupport support;
    std::string_view outcome;
    std::size_t handshakes;
  };
  for (bool races : {false, true}) {
    for (auto [support, outcome, handshakes] :
         {Case{PostQuantumSupport::Enabled, timed_out, 2},
          {PostQuantumSupport::EnabledWithDowngrades, "127.0.0.4:1", 4},
          {PostQuantumSupport::Disabled, "127.0.0.4:1", 2}}) {
      FakeDialer edge, other;
      edge.answers = {{"v4:1", {1ms}}};
      auto inputs = FakeDialer::inputs(1);
      inputs.parameters.settings.post_quantum.config = support;
      EXPECT_EQ(co_await connect({&edge, races ? &other : nullptr}, inputs), outcome);
      EXPECT_EQ(edge.handshakes.size(), handshakes);
    }
  }
}

ASYNC_TEST(PostQuantum, IsNotBlamedForARefusedVirtualNetwork) {
  FakeDialer edge;
  edge.answers = {{"v4:1 pq", {1ms}}};
  edge.refuses_upgrade = Refusal::VnetRejected;
  auto inputs = FakeDialer::inputs(1);
  inputs.parameters.settings.post_quantum.config = PostQuantumSupport::EnabledWithDowngrades;
  EXPECT_EQ(co_await connect({&edge}, inputs, {Stage::NoCaptivePortalDetected}),
            "HappyEyeballs(VnetRejected), for good");
  EXPECT_THAT(edge.handshakes, ElementsAre("v4:1 pq at 0", "v6:1 pq at 0"));
}

// ---- Two protocols. The fake's registration is an organisation's: its delay is 2.5 seconds. ----

ASYNC_TEST(ProtocolRace, StartsTheSecondaryLateAlsoWhenThePrimaryHasFailed) {
  FakeDialer h3(Http3), h2(Http2);
  h3.answers = {{"v4:1", {1ms, Refusal::Connect}}, {"v6:1", {1ms, Refusal::Connect}}};
  h2.answers = {{"v6:1", {1ms}}};
  auto inputs = FakeDialer::inputs(1);
  EXPECT_EQ(co_await connect({&h3, &h2}, inputs, {Stage::DetectedCaptivePortal}), "127.0.0.6:1");
  EXPECT_THAT(h2.handshakes, ElementsAre("v4:1 at 3000", "v6:1 at 3000"));
  EXPECT_EQ(inputs.context.facts().last_tunnel_protocol, Http2);

  h2.answers.clear();
  EXPECT_EQ(co_await connect({&h3, &h2}, inputs), timed_out) << "the later failure counts";
}

ASYNC_TEST(ProtocolRace, IsThePrimarysInATieAndEndsWithItsWinner) {
  FakeDialer h3(Http3), h2(Http2);
  h3.answers = {{"v4:1", {2600ms}}};
  h2.answers = {{"v6:1", {100ms}}};
  EXPECT_EQ(co_await connect({&h3, &h2}, FakeDialer::inputs(1)), "127.0.0.4:1");

  h2.handshakes.clear();
  h3.answers = {{"v4:1", {1ms}}};
  h3.refuses_upgrade = Refusal::Upgrade;
  EXPECT_EQ(co_await connect({&h3, &h2}, FakeDialer::inputs(1)), "HappyEyeballs(Upgrade)");
  co_await async::sleep(10s);
  EXPECT_THAT(h2.handshakes, IsEmpty());
}

}  // namespace
}  // namespace vayl_edge
