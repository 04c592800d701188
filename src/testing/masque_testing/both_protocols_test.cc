// What holds over HTTP/3 and over HTTP/2 alike.

#include <gmock/gmock.h>

#include "async/testing.h"
#include "events/capture.h"
#include "h2_tun/dialer.h"
#include "h3_tun/dialer.h"
#include "masque_testing/device.h"

namespace masque_testing {
namespace {

using testing::Contains;
using testing::HasSubstr;

class BothProtocols : public testing::TestWithParam<std::string> {
 protected:
  // Takes a plain function pointer, so a story cannot capture anything: a coroutine made from a
  // lambda refers to the closure, which could be gone when it resumes.
  void run(async::Task<> (*story)(Link*)) {
    // On a busy machine the real clock could have the tunnel over HTTP/2 drop packets.
    async::Runtime runtime({.threads = 1, .test_clock = true});
    auto task = runtime.spawner().spawn("story", with_link(story));
    // The result of the wait is checked too, so a story whose task fails does not pass unnoticed.
    runtime.block_on([](auto told) static -> async::Task<> {
      EXPECT_TRUE(co_await told.wait());
    }(std::move(task)));
  }

 private:
  async::Task<> with_link(async::Task<> (*story)(Link*)) {
    // The link lives in this coroutine's frame, which outlasts the story, so the pointer stays
    // valid throughout.
    Link link(GetParam() == "h3" ? h3_tun::dialer() : h2_tun::dialer());
    co_await story(&link);
  }
};

INSTANTIATE_TEST_SUITE_P(Masque, BothProtocols, testing::Values("h3", "h2"),
                         [](const auto& each) { return each.param; });

// The number makes each packet unique, and the dots vary the size in a cycle of seven: packet 0 is
// 1 byte, packet 6 has 240 dots after its digit, and packet 8 is "8" with 40 dots, 41 bytes.
std::vector<std::string> numbered_packets(std::size_t count) {
  std::vector<std::string> packets;
  for (std::size_t i = 0; i < count; ++i)
    packets.push_back(std::to_string(i) + std::string(i % 7 * 40, '.'));
  return packets;
}

TEST_P(BothProtocols, CarryMorePacketsThanTheyHaveRoomForInTheirOrder) {
  run([](Link* link) static -> async::Task<> {
    CO_ASSERT(co_await link->connect() == "connected");
    auto packets = numbered_packets(700);
    packets.emplace_back(1280, 'x');
    EXPECT_TRUE(co_await send_packets(&link->tunnel(), packets));
    // Compares one by one, so a packet that is lost, repeated or overtaken fails at its place.
    for (const std::string& packet : packets) CO_ASSERT(co_await link->at_edge.next() == packet);

    Inlet at_device(link->tunnel());
    EXPECT_TRUE(co_await send_packets(link->edge.get(), packets));
    for (const std::string& packet : packets) CO_ASSERT(co_await at_device.next() == packet);

    auto stats = (co_await link->tunnel().stats()).value();
    EXPECT_EQ(stats.protocol, link->dialer.protocol());
    // The packets add up to 87,270 bytes: 84,000 dots, 1,990 digits and the last packet of 1,280.
    // The limit lies a little below that sum.
    EXPECT_GT(stats.bytes_sent, 80'000u);
    EXPECT_GT(stats.bytes_received, 80'000u);
    EXPECT_TRUE(stats.estimated_latency_ms && stats.estimated_loss);
  });
}

TEST_P(BothProtocols, KeepWhatArrivesBeforeAnybodyReceives) {
  run([](Link* link) static -> async::Task<> {
    CO_ASSERT(co_await link->connect() == "connected");
    EXPECT_TRUE(co_await send_packets(link->edge.get(), {"early"}));
    EXPECT_TRUE(co_await send_packets(&link->tunnel(), {"meanwhile"}));
    // Lets the connection run until the edge has the device's packet, while nobody calls receive()
    // on the device's side. The inlet that starts next must still find "early".
    co_await link->at_edge.next();
    Inlet at_device(link->tunnel());
    EXPECT_EQ(co_await at_device.next(), "early");
  });
}

TEST_P(BothProtocols, HoldTheSenderBackAndFailWhenTheEdgeHasGone) {
  run([](Link* link) static -> async::Task<> {
    CO_ASSERT(co_await link->connect() == "connected");
    const std::array<std::uint8_t, 100> packet = {};
    // Nothing is awaited here and the runtime has one thread, so nothing can drain the queue and
    // the room has to run out. The bound of 1000 turns a tunnel that always has room into a
    // failure, not an endless loop.
    for (int taken = 0; link->tunnel().has_room(); ++taken) {
      CO_ASSERT(taken < 1000 && link->tunnel().encapsulate(packet));
    }
    Inlet at_device(link->tunnel());
    link->edge->close(0);
    EXPECT_THAT(co_await at_device.failure(), HasSubstr("Failed to read from the edge socket"));
    // The driver must have ended before the next packets are sent, so that they meet a connection
    // that is gone and not one still closing.
    co_await link->connection.driver.wait();
    auto sent = co_await send_packets(&link->tunnel(), numbered_packets(100));
    CO_ASSERT(!sent);
    EXPECT_EQ(sent.error().kind, tunnel_protocol::TunnelConnectionError::SocketSend);
  });
}

TEST_P(BothProtocols, OfferOnlyApprovedCryptography) {
  run([](Link* link) static -> async::Task<> {
    CO_ASSERT(co_await link->connect() == "connected");
    // The edge's own list also has X25519 and a post-quantum group, so P-256 here depends on what
    // the device offers.
    EXPECT_EQ((co_await link->tunnel().stats()).value().tls_info,
              (vayl_stats::TlsInfo{"TLSv1.3", "P-256", "TLS_AES_256_GCM_SHA384", false,
                                   "consumer.edge.quorvane.example"}));
  });
}

TEST_P(BothProtocols, NegotiateThePostQuantumGroup) {
  run([](Link* link) static -> async::Task<> {
    // Has to be set before connect(), which hands the attempt to the dialer.
    link->attempt.settings.post_quantum = {settings::PostQuantumSupport::Enabled, true};
    CO_ASSERT(co_await link->connect() == "connected");
    auto tls = (co_await link->tunnel().stats()).value().tls_info.value();
    EXPECT_EQ(tls.curve, "X25519Kyber768Draft00");
    EXPECT_TRUE(tls.post_quantum_enabled);
  });
}

TEST_P(BothProtocols, AskNothingOfAnEdgeWithAnotherKey) {
  run([](Link* link) static -> async::Task<> {
    events::Capture log("masque");
    // The edge keeps the key of the link, while the registration now expects another one,
    // generated here.
    link->attempt.registration = std::make_shared<edge_dialer::EdgeTunnelRegistration>(
        registration_pinned_to(cert_utils::KeyPair::generate().value()));
    EXPECT_NE(co_await link->connect(), "connected");
    EXPECT_THAT(log.lines(), Contains(HasSubstr("Server's public key does not match")));
    // Shows that the device gave up before it sent a request, not after a refusal.
    EXPECT_TRUE(link->edge->requests.empty());
  });
}

TEST_P(BothProtocols, TellWhenTheVirtualNetworkIsRefused) {
  run([](Link* link) static -> async::Task<> {
    // Set before connect(), because the edge calls it to answer the CONNECT that connect() waits
    // for.
    link->edge->answer = [](auto) {
      return BareEdge::Answer{403, {{"qz-vayl-error", "vnet-rejected"}}};
    };
    EXPECT_EQ(co_await link->connect(), "The server refused the selected virtual network");
    // Returns only when the edge's receive() has ended, so a connection left open would keep the
    // test waiting here.
    co_await link->at_edge.failure();  // the connection was closed
  });
}

TEST_P(BothProtocols, LearnWhereTheyHaveLanded) {
  run([](Link* link) static -> async::Task<> {
    link->edge->answer = [](auto) {
      return BareEdge::Answer{200, {{"qz-vayl-colo", "sjc"}, {"qz-vayl-metal", "88f123"}}};
    };
    CO_ASSERT(co_await link->connect() == "connected");
    EXPECT_EQ(link->tunnel().metal_info(), (edge::MetalInfo{"sjc", "88f123"}));
  });
}

}  // namespace
}  // namespace masque_testing
