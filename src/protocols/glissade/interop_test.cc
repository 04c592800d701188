// Against wireguard-go as Debian ships it.

#include <gtest/gtest.h>
#include <unistd.h>

#include "async/child.h"
#include "async/testing.h"
#include "async/udp.h"
#include "async/unix_socket.h"
#include "glissade/peer_engine.h"
#include "l3forge/test_packets.h"
#include "platform/temporary_network.h"
#include "text/hex.h"

namespace glissade {
namespace {

using namespace std::chrono_literals;
using async::Task;

constexpr ip::Address loopback(127, 0, 0, 1), ours(10, 9, 0, 2), theirs(10, 9, 0, 1);

// Our engine, and a socket to the other implementation.
struct Client {
  // The other implementation knows no padding.
  Task<> send(EngineOutcome outcome) {
    auto type = type_of(outcome.bytes);
    if (type == MessageType::HandshakeInitiation)
      outcome.bytes = outcome.bytes.first(sizeof(HandshakeInitiation));
    if (type) std::ignore = co_await socket.send(outcome.bytes);
  }

  // Handles one datagram, if one comes soon.
  Task<EngineOutcome::Kind> receive() {
    auto size = co_await async::timeout(200ms, socket.receive(in));
    if (!size || !*size) co_return EngineOutcome::Idle;
    EngineOutcome outcome = engine.decapsulate({}, std::span(in).first(**size), out);
    if (outcome.kind != EngineOutcome::DeliverIpv4) co_await send(outcome);
    co_return outcome.kind;
  }

  // The peer takes at most one initiation in 20 ms, and a busy one may take none.
  Task<> shake_hands() {
    do {
      co_await async::sleep(25ms);
      while (socket.try_receive(in)) continue;
      engine.update_timers(out);
      co_await send(engine.format_handshake_initiation(out, true));
    } while (co_await receive() != EngineOutcome::SendTransport);
  }

  // The peer's system answers a datagram to a closed port.
  Task<> make_round_trip() {
    do {
      co_await send(engine.encapsulate(l3forge::udp_of_size(ours, theirs, 101), out));
    } while (co_await receive() != EngineOutcome::DeliverIpv4);
  }

  // Whether the peer asks a stranger for a cookie, who sends so many initiations.
  Task<bool> is_under_load(PublicKey peer, int initiations) {
    auto stranger = *PeerEngine::create({Key::random(), peer});
    auto initiation =
        stranger.format_handshake_initiation(out, true).bytes.first(sizeof(HandshakeInitiation));
    for (int i = 0; i < initiations; ++i) std::ignore = socket.try_send(initiation);
    while (!stranger.has_cookie()) {
      auto size = co_await async::timeout(200ms, socket.receive(in));
      if (!size || !*size) co_return false;
      stranger.decapsulate({}, std::span(in).first(**size), out);
    }
    co_return true;
  }

  PeerEngine engine;
  async::UdpSocket socket = *async::UdpSocket::open(loopback);
  std::array<std::uint8_t, 2048> in = {}, out = {};
};

Task<> configure(std::string path, std::string settings) {
  while (::access(path.c_str(), F_OK) != 0) co_await async::sleep(10ms);
  auto control = co_await async::UnixStream::connect(path);
  while (!control) control = co_await async::UnixStream::connect(path);
  EXPECT_TRUE(co_await control->write_all("set=1\n" + settings + "\n"));
  std::array<std::uint8_t, 7> answer;
  EXPECT_TRUE(co_await control->read_exact(answer));
  EXPECT_EQ(std::string(answer.begin(), answer.end()), "errno=0");
}

Task<> talk(platform::TemporaryNetwork* network) {
  std::string device = "wg" + std::to_string(::getpid());
  auto peer = async::Child::start(
      {.program = "/usr/bin/wireguard-go", .arguments = {"--foreground", device}});
  CO_ASSERT(peer);
  Key our_key = Key::random(), their_key = Key::random(), shared = Key::random();
  Client client{*PeerEngine::create({our_key, public_key_of(their_key), shared})};
  CO_ASSERT(client.socket.connect({loopback, 2408}));
  std::string control = "/var/run/wireguard/" + device + ".sock";
  co_await configure(
      control, "private_key=" + text::to_hex(their_key.bytes) +
                   "\nlisten_port=2408\npublic_key=" + text::to_hex(public_key_of(our_key)) +
                   "\npreshared_key=" + text::to_hex(shared.bytes) +
                   "\nendpoint=" + async::local_address(client.socket.descriptor())->to_text() +
                   "\npersistent_keepalive_interval=60\nallowed_ip=10.9.0.2/32\n");
  network->run("ip address add 10.9.0.1/24 dev " + device + " && ip link set up " + device +
               " && echo 0 >/proc/sys/net/ipv4/icmp_ratelimit");

  // The peer's keepalive makes it begin the first handshake, and then confirms our response.
  while (!client.engine.stats().time_since_handshake) co_await client.receive();
  co_await client.make_round_trip();
  for (int session = 0; session < 3; ++session) {
    co_await client.shake_hands();
    co_await client.make_round_trip();
  }
  // A flood puts it under load for a second. A handshake that ends within that needs the cookie.
  do {
    while (!co_await client.is_under_load(public_key_of(their_key), 2000)) continue;
    co_await client.shake_hands();
    co_await client.make_round_trip();
  } while (!co_await client.is_under_load(public_key_of(their_key), 1));
  EXPECT_TRUE(client.engine.has_cookie());
  ::unlink(control.c_str());
}

TEST(WireguardGo, CarriesPacketsThroughRekeyingAndCookies) {
  platform::TemporaryNetwork network;
  if (!network) GTEST_SKIP() << "making a network needs root's rights";
  async::Runtime({.threads = 1}).block_on([](auto* made) static -> Task<> {
    EXPECT_TRUE(co_await async::timeout(60s, talk(made)));
  }(&network));
}

}  // namespace
}  // namespace glissade
