#include "glissade/peer_engine.h"

#include <gmock/gmock.h>

#include "async/testing.h"
#include "glissade/blake2s.h"
#include "glissade/initiation_times.h"
#include "l3forge/test_packets.h"
#include "text/hex.h"

namespace glissade {
namespace {

using namespace std::chrono_literals;
using Datagram = std::vector<std::uint8_t>;
using enum EngineOutcome::Kind;

const Datagram packet = l3forge::udp_of_size({10, 0, 0, 1}, {10, 0, 0, 2}, 60);

// An engine with its buffer, which keeps what the engine last handed out.
struct End {
  EngineOutcome::Kind keep(EngineOutcome outcome) {
    bytes.assign(outcome.bytes.begin(), outcome.bytes.end());
    return outcome.kind;
  }
  auto send(const Datagram& plain) { return keep(engine.encapsulate(plain, out)); }
  auto receive(Datagram datagram, std::optional<ip::Address> from = {}) {
    return keep(engine.decapsulate(from, datagram, out));
  }
  auto tick() { return keep(engine.update_timers(out)); }
  auto initiate() { return keep(engine.format_handshake_initiation(out, true)); }

  PeerEngine engine;
  Datagram bytes = {};
  std::array<std::uint8_t, 2048> out = {};
};

struct Ends {
  explicit Ends(std::chrono::seconds keepalive = 0s)
      : client{*PeerEngine::create({client_key, public_key_of(edge_key), {}, keepalive, 0x1234})},
        edge{*PeerEngine::create({edge_key, public_key_of(client_key), {}, 0s, 0x5678})} {}

  // Completes the handshake of the initiation that the client has just made.
  void finish_handshake() {
    EXPECT_EQ(edge.receive(client.bytes), SendDatagram);
    EXPECT_EQ(client.receive(edge.bytes), SendTransport);
    EXPECT_EQ(edge.receive(client.bytes), Idle);
  }
  void connect() {
    client.initiate();
    finish_handshake();
  }
  static bool carries(End& from, End& to) {
    return from.send(packet) == SendTransport && to.receive(from.bytes) == DeliverIpv4 &&
           to.bytes == packet;
  }

  Key client_key = Key::random(), edge_key = Key::random();
  End client, edge;
};

TEST(Blake2s, YieldsTheKnownDigests) {
  Hash digest;
  Blake2s(32).add(Datagram{'a', 'b', 'c'}).finish(digest);  // RFC 7693 appendix B
  EXPECT_EQ(text::to_hex(digest),
            "508c5e8c327c14e2e1a72ba34eeb452f37458b209ed63a294d999b4c86675982");
}

ASYNC_TEST(PeerEngine, ShakesHandsInPlaceOfTheFirstPacket) {
  Ends ends;
  auto& client = ends.client;
  EXPECT_EQ(client.send(packet), SendDatagram);
  Datagram initiation = client.bytes;
  EXPECT_THAT(initiation.size(), testing::AllOf(testing::Gt(148), testing::Lt(296)));
  EXPECT_EQ(client.send(packet), Idle);
  client.bytes = initiation;
  co_await async::sleep(20ms);
  ends.finish_handshake();
  EXPECT_EQ(ends.edge.receive(initiation), Idle) << "replayed";

  EXPECT_TRUE(Ends::carries(client, ends.edge));
  EXPECT_TRUE(Ends::carries(ends.edge, client));
  auto stats = client.engine.stats();
  EXPECT_EQ(std::tuple(stats.bytes_sent, stats.bytes_received, stats.handshake_rtt_ms),
            std::tuple(60u, 60u, 20u));
}

ASYNC_TEST(PeerEngine, DropsWhatIsForgedOrCutWithoutHarm) {
  Ends ends;
  auto spoil = [](End& receiver, Datagram genuine, std::size_t covered) {
    for (std::size_t at = 0; at < covered; ++at) {
      Datagram forged = genuine;
      forged[at] ^= 0x10;
      EXPECT_EQ(receiver.receive(forged), Idle) << at;
      EXPECT_EQ(receiver.receive({genuine.begin(), genuine.begin() + std::ptrdiff_t(at)}), Idle)
          << at;
    }
    return receiver.receive(genuine);
  };
  ends.client.initiate();
  EXPECT_EQ(spoil(ends.edge, ends.client.bytes, 132), SendDatagram);
  EXPECT_EQ(spoil(ends.client, ends.edge.bytes, 76), SendTransport);
  ends.client.send(packet);
  EXPECT_EQ(spoil(ends.edge, ends.client.bytes, 92), DeliverIpv4);
  EXPECT_EQ(ends.edge.receive(ends.client.bytes), Idle) << "replayed";

  Datagram padded = packet, cut(packet.begin(), packet.end() - 1);
  padded.resize(64);
  for (const auto& [plain, delivered] :
       {std::pair(padded, packet), {cut, {}}, {Datagram(60), {}}}) {
    ends.client.send(plain);
    ends.edge.receive(ends.client.bytes);
    EXPECT_EQ(ends.edge.bytes, delivered);
  }
  co_return;
}

TEST(ReplayWindow, TakesEachOfTheLast1024Once) {
  ReplayWindow window;
  for (auto [counter, is_new] : {std::pair<std::uint64_t, bool>(0, true),
                                 {0, false},
                                 {5, true},
                                 {3, true},
                                 {3, false},
                                 {1027, true},
                                 {4, true},
                                 {5, false},
                                 {2, false},
                                 {1024, true},
                                 {1030, true},
                                 {1029, true},
                                 {9000, true},
                                 {1030 + 7 * 1024, true},
                                 {UINT64_MAX, false}}) {
    EXPECT_EQ(window.check(counter).has_value(), is_new) << counter;
    if (is_new) window.record(counter);
  }
}

ASYNC_TEST(PeerEngine, LeavesASessionThatTheEdgeRetires) {
  for (auto [behind, is_believed] : {std::pair(0, true), {100, true}, {101, false}, {-1, false}}) {
    Ends ends;
    ends.connect();
    for (int i = 0; i < 200; ++i) ends.client.send(packet);
    auto gone = load_le<TransportHeader>(ends.client.bytes.data());
    gone.type = MessageType::ResponderGone;
    gone.counter += 1 - behind;
    ends.client.receive({bytes_of(gone).begin(), bytes_of(gone).end()});
    EXPECT_EQ(ends.client.send(packet), is_believed ? SendDatagram : SendTransport) << behind;
    EXPECT_TRUE(Ends::carries(ends.edge, ends.client));
  }
  co_return;
}

ASYNC_TEST(PeerEngine, AsksForACookieUnderLoad) {
  Ends ends;
  ip::Address from(192, 0, 2, 1);
  ends.client.initiate();
  for (int i = 0; i < 10; ++i) ends.edge.receive(ends.client.bytes);
  co_await async::sleep(1ms);
  ends.client.initiate();
  EXPECT_EQ(ends.edge.receive(ends.client.bytes), Idle);
  ends.edge.receive(ends.client.bytes, from);
  EXPECT_EQ(type_of(ends.edge.bytes), MessageType::CookieReply);

  ends.client.receive(ends.edge.bytes);
  ends.client.initiate();
  ends.edge.receive(ends.client.bytes, ip::Address(192, 0, 2, 2));
  EXPECT_EQ(type_of(ends.edge.bytes), MessageType::CookieReply);
  ends.edge.receive(ends.client.bytes, from);
  EXPECT_EQ(type_of(ends.edge.bytes), MessageType::HandshakeResponse);
}

// Lists what the client's timers do, second by second, while it sends and receives as told. Its own
// messages reach nobody.
async::Task<std::string> timeline(bool sends, bool receives, std::chrono::seconds keepalive,
                                  int seconds) {
  Ends ends(keepalive);
  ends.connect();
  std::string events;
  for (int second = 1; second <= seconds; ++second) {
    co_await async::sleep(1s);
    auto kind = ends.client.tick();
    if (kind != Idle)
      events += std::to_string(second) + (kind == Failed         ? "!"
                                          : kind == SendDatagram ? "h "
                                                                 : "k ");
    if (kind == Failed) break;
    if (sends) ends.client.send(packet);
    if (receives) Ends::carries(ends.edge, ends.client);
  }
  co_return events;
}

ASYNC_TEST(PeerEngine, KeepsItsTimes) {
  EXPECT_EQ(co_await timeline(false, false, 24s, 75), "24k 48k 72k ");
  EXPECT_EQ(co_await timeline(false, false, 0s, 600), "540!");
  EXPECT_EQ(co_await timeline(true, true, 0s, 126), "120h 125h ");
  EXPECT_THAT(co_await timeline(true, false, 0s, 200),
              testing::MatchesRegex("15h 20h .* 100h 105!"));
  EXPECT_THAT(co_await timeline(false, true, 0s, 166),
              testing::MatchesRegex("10k 20k .* 160k 165h "));
}

ASYNC_TEST(PeerEngine, RekeysForHoursWithoutLosingAPacket) {
  Ends ends;
  ends.connect();
  int handshakes = 0;
  for (int step = 0; step < 3600; ++step) {
    co_await async::sleep(10s);
    ends.edge.tick();
    if (ends.client.tick() == SendDatagram) ++handshakes, ends.finish_handshake();
    CO_ASSERT(Ends::carries(ends.client, ends.edge) && Ends::carries(ends.edge, ends.client));
  }
  EXPECT_EQ(handshakes, 300);  // so the indexes have wrapped
  EXPECT_EQ(ends.client.engine.stats().estimated_loss, 0);
}

// The edge refuses an initiation whose time is not later than that of the last one.
async::Task<> connect_twice_with_the_clock_set_back_between(async::Runtime* runtime) {
  Ends ends;
  ends.connect();
  runtime->set_wall_time(async::wall_now() - 1h);
  for (int tunnel = 0; tunnel < 3; ++tunnel) {
    ends.client = {*PeerEngine::create({ends.client_key, public_key_of(ends.edge_key)})};
    ends.connect();
    EXPECT_TRUE(Ends::carries(ends.client, ends.edge));
  }
  // Times follow the clock again once that has caught up.
  co_await async::sleep(2h);
  ends.connect();
  EXPECT_EQ(latest_initiation(public_key_of(ends.client_key)), async::wall_now());
}

TEST(PeerEngine, ConnectsAgainWhenTheClockWasAheadAndIsRightAgain) {
  async::Runtime runtime({.test_clock = true});
  runtime.set_wall_time(std::chrono::system_clock::now());
  runtime.block_on(connect_twice_with_the_clock_set_back_between(&runtime));
}

}  // namespace
}  // namespace glissade
