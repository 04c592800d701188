/*
 * Tests the tag, the race and the tunnel over loopback sockets, and then whole tunnels between two
 * real devices. In the tests with an Edge the test itself plays the server: receive() takes one
 * datagram and keeps the engine's answer, and the test decides when that is sent, under which tag,
 * and whether a forged one goes first. The races and receive() are spawned, so that they run while
 * the test waits for the other side.
 */
#include "wireguard_tun/wireguard_tunnel.h"

#include <gmock/gmock.h>
#include <netinet/in.h>

#include <random>

#include "async/join.h"
#include "async/tcp.h"
#include "async/testing.h"
#include "l3forge/test_packets.h"
#include "platform/socket_options.h"
#include "platform/temporary_network.h"
#include "platform/temporary_root.h"
#include "text/base64.h"
#include "wireguard_tun/affinity_tag.h"
#include "wireguard_tun/bare_tunnel.h"

namespace wireguard_tun {
namespace {

using namespace std::chrono_literals;
using async::Task;
using async::UdpSocket;
using glissade::Key;
using Datagram = std::vector<std::uint8_t>;
using Failure = tunnel_protocol::ConnectionEstablishmentError;

constexpr ip::Address loopback(127, 0, 0, 1);

// Port 0 lets the system choose. The order matters: `a` must be bound before `b` can connect to
// it, and `b` gets its own address by connecting, which `a` needs in turn.
std::pair<UdpSocket, UdpSocket> connected_sockets() {
  auto a = *UdpSocket::open(loopback), b = *UdpSocket::open(loopback);
  EXPECT_TRUE(a.bind({loopback, 0}) && b.connect(*async::local_address(a.descriptor())) &&
              a.connect(*async::local_address(b.descriptor())));
  return {std::move(a), std::move(b)};
}

// The edge's side, step by step.
struct Edge {
  explicit Edge(UdpSocket connected) : socket(std::move(connected)) {}

  // The keys match those of `engine`, so the race can be won. The first initiation will arrive
  // with the cached tag, 7. The peer is left out, as the race only logs it.
  RaceParameters parameters() const {
    return {.client_secret_key = secret::Bytes(client_key.bytes),
            .server_public_key = text::to_base64(glissade::public_key_of(key)),
            .cached_tag = 7};
  }
  // Keeps the engine's answer, and tells the tag.
  Task<std::uint32_t> receive() {
    Datagram datagram(2048), out(2048);
    datagram.resize(*co_await socket.receive(datagram));
    // The engine knows only plain messages, so the tag is removed before it sees the datagram.
    std::uint32_t tag = clear_session_affinity_tag(std::span(datagram).first<8>());
    auto bytes = engine.decapsulate(loopback, datagram, out).bytes;
    // Copied, because the bytes lie in buffers that end with this coroutine. The answer is empty
    // when the engine has nothing to say.
    answer.assign(bytes.begin(), bytes.end());
    co_return tag;
  }
  // Takes a copy, since tagging changes the bytes: `answer` stays plain and can be sent again
  // under another tag.
  void send(Datagram datagram, std::uint32_t tag) {
    add_session_affinity_tag(tag, std::span(datagram).first<8>());
    EXPECT_TRUE(socket.try_send(datagram));
  }
  Datagram forged_answer() const {
    Datagram forged = answer;
    // In a handshake response bytes 44 to 59 authenticate it, so one flipped bit at 50 leaves type
    // and length right but the message false. The answer must be longer than 50 bytes, so an
    // initiation has to have been received before.
    forged[50] ^= 1;
    return forged;
  }

  UdpSocket socket;
  // Declared before `engine`, whose initializer uses both keys.
  Key key = Key::random(), client_key = Key::random();
  glissade::PeerEngine engine =
      *glissade::PeerEngine::create({key, glissade::public_key_of(client_key)});
  Datagram answer;
};

struct NoDevice final : tunnel_protocol::PacketSink {
  void deliver(std::span<std::uint8_t>) override {}
  void end_batch() override {}
  // The tunnel asks this before it reads the eight bytes of the tag, so a sink must refuse
  // anything shorter.
  bool admits_size(std::size_t size) override { return size >= 16; }
};

TEST(AffinityTag, TakesThePlaceOfTheReservedBytes) {
  std::array<std::uint8_t, 8> plain = {1, 0, 0, 0, 0xaa, 0xbb, 0xcc, 0}, message = plain;
  add_session_affinity_tag(0x11223344, message);
  // The type 1 becomes 0xc1, the tag follows with its lowest byte first, and 0xaa, which the tag
  // displaces, moves to the last byte.
  EXPECT_THAT(message, testing::ElementsAre(0xc1, 0x44, 0x33, 0x22, 0x11, 0xbb, 0xcc, 0xaa));
  EXPECT_EQ(clear_session_affinity_tag(message), 0x11223344U);
  EXPECT_EQ(message, plain);
}

ASYNC_TEST(WireguardRace, IsLostToBadKeysAndToAnEdgeThatOnlyMakesNoise) {
  auto [ours, theirs] = connected_sockets();
  Edge edge(std::move(theirs));
  // The first is not Base64, the second is a byte short, and the third has the right length but is
  // refused by the engine. Each is tried on sockets of its own, which leaves `ours` for the race
  // below.
  for (const auto& [key, kind] :
       {std::pair<std::string, Failure::Kind>("!", Failure::InvalidPublicKeyEncoding),
        {text::to_base64(Datagram(31)), Failure::InvalidPublicKeyLength},
        {text::to_base64(Datagram(32)), Failure::FailedToInitializeTunnelKey}}) {
    RaceParameters parameters = edge.parameters();
    parameters.server_public_key = key;
    EXPECT_EQ(
        (co_await perform_happy_eyeballs_race(connected_sockets().first, parameters)).error().kind,
        kind);
  }

  async::Instant start = async::now();
  auto race = async::spawn("race", perform_happy_eyeballs_race(std::move(ours), edge.parameters()));
  EXPECT_EQ(co_await edge.receive(), 7U);
  // The noise comes halfway through the two seconds, so a deadline that it moved would show in the
  // time measured at the end.
  co_await async::sleep(1s);
  edge.send(edge.forged_answer(), 666);
  // Too short to hold a tag.
  EXPECT_TRUE(edge.socket.try_send(Datagram{1, 2, 3}));
  EXPECT_EQ((co_await race.wait())->error().to_text(), "Happy eyeballs handshake timed out");
  EXPECT_EQ(async::now() - start, 2s);
}

ASYNC_TEST(WireguardTunnel, TakesItsTagFromAuthenticResponsesOnly) {
  auto [ours, theirs] = connected_sockets();
  Edge edge(std::move(theirs));
  // Under load, so that the race begins with a cookie.
  auto stranger = *glissade::PeerEngine::create({Key::random(), glissade::public_key_of(edge.key)});
  // The edge does not know the stranger's key and gives its initiations no answer, until there
  // have been so many that it replies with a cookie.
  for (Datagram in(2048), out(2048);
       edge.engine.decapsulate(loopback, stranger.format_handshake_initiation(in, true).bytes, out)
           .bytes.empty();)
    continue;

  auto race = async::spawn("race", perform_happy_eyeballs_race(std::move(ours), edge.parameters()));
  co_await edge.receive();
  EXPECT_EQ(glissade::type_of(edge.answer), glissade::MessageType::CookieReply);
  co_await async::sleep(1ms);
  edge.send(edge.answer, 8);
  // The cookie has brought forth a second initiation, which carries the tag of the cookie and no
  // longer the cached 7.
  EXPECT_EQ(co_await edge.receive(), 8U);
  // The forgery comes first: had the race believed it, the tunnel would start with 666.
  edge.send(edge.forged_answer(), 666);
  edge.send(edge.answer, 9);

  std::vector<std::pair<std::uint32_t, bool>> tags;
  WireguardTunnel tunnel(**co_await race.wait(),
                         [&](auto tag, bool has_changed) { tags.emplace_back(tag, has_changed); });
  NoDevice device;
  auto receiving = async::spawn("receive", tunnel.receive(&device));
  // Longer than the 250 ms after which the tunnel is due to shake hands once more.
  co_await async::sleep(1s);
  EXPECT_TRUE(co_await tunnel.tick());  // after the race it shakes hands alone
  co_await edge.receive();
  edge.send(edge.answer, 9);
  // The tunnel answers the response with a transport message. It is taken here, or the next
  // receive() would get it in place of the data.
  co_await edge.receive();

  co_await async::sleep(16s);
  EXPECT_TRUE(co_await tunnel.tick());
  EXPECT_TRUE(tunnel.encapsulate(l3forge::udp_of_size(loopback, loopback, 40)));
  EXPECT_TRUE(co_await tunnel.flush());
  // Data go out under the tag of the last authentic response.
  EXPECT_EQ(co_await edge.receive(), 9U);

  EXPECT_TRUE(co_await tunnel.tick());  // data without an answer: it shakes hands anew
  co_await edge.receive();
  edge.send(edge.forged_answer(), 666);
  edge.send(edge.answer, 10);
  EXPECT_EQ(co_await edge.receive(), 10U);
  // The race's own tag is not told to the listener. The first entry is from the handshake after
  // it, which brought 9 again and so no change; the second is from the last one. The forged 666
  // appears nowhere.
  EXPECT_THAT(tags, testing::ElementsAre(std::pair(9U, false), std::pair(10U, true)));

  // No handshake has followed for so long that the engine itself gives up, which tick() reports as
  // an expired connection.
  co_await async::sleep(540s);
  EXPECT_EQ((co_await tunnel.tick()).error().to_debug(), "ExpireConnection");
}

// A tunnel whose handshakes are never answered.
WireguardTunnel tunnel_over(UdpSocket socket) {
  auto engine =
      glissade::PeerEngine::create({Key::random(), glissade::public_key_of(Key::random())});
  return {{*std::move(engine), 0, std::move(socket)}, [](auto, auto) {}};
}

// Whether a handshake that is due after `pause` leaves the tunnel and arrives.
Task<bool> reaches(WireguardTunnel* tunnel, UdpSocket* edge, async::Duration pause = 6s) {
  co_await async::sleep(pause);
  Datagram datagram(2048);
  // Both ticks have to succeed even when nothing arrives: a lost datagram is no reason to end the
  // tunnel.
  for (int tick = 0; tick < 2; ++tick) EXPECT_TRUE(co_await tunnel->tick());
  auto received = co_await async::timeout(1s, edge->receive(datagram));
  // Neither a timeout nor an error of the socket counts as an arrival.
  co_return received && *received;
}

Task<> send_while_the_queue_is_full(platform::TemporaryNetwork* network) {
  auto [ours, theirs] = connected_sockets();
  // Other systems tell every program that its packets were dropped; this one has to be asked.
  EXPECT_TRUE(platform::set_option(ours.descriptor().get(), IPPROTO_IP, IP_RECVERR, 1));
  WireguardTunnel tunnel = tunnel_over(std::move(ours));
  // A queue with no places refuses each packet. flush() then waits 100 times 10 µs, about a
  // millisecond, and drops the batch without an error.
  network->run("tc qdisc add dev lo root pfifo limit 0");
  EXPECT_FALSE(co_await reaches(&tunnel, &theirs));
  network->run("tc qdisc del dev lo root");
  // With the queue gone a later handshake arrives, so the loss has left the tunnel working.
  EXPECT_TRUE(co_await reaches(&tunnel, &theirs));
}

TEST(WireguardTunnel, LosesTheDatagramsThatAFullQueueRefusesAndGoesOn) {
  platform::TemporaryNetwork network;
  if (!network) GTEST_SKIP() << "making a network needs root's rights";
  async::Runtime({.test_clock = true}).block_on(send_while_the_queue_is_full(&network));
}

ASYNC_TEST(WireguardTunnel, OutlastsTheAnswerThatItsPortIsUnreachable) {
  auto [ours, theirs] = connected_sockets();
  // Noted while both sockets are open, since the edge's port is bound again later.
  const ip::SocketAddress own = *async::local_address(ours.descriptor());
  const ip::SocketAddress edge_address = *async::local_address(theirs.descriptor());
  WireguardTunnel tunnel = tunnel_over(std::move(ours));
  NoDevice device;
  auto receiving = async::spawn("receive", tunnel.receive(&device));
  // The assignment closes the edge's old socket. Nobody listens on its port now, so the system
  // answers the handshake with a complaint.
  theirs = *UdpSocket::open(loopback);
  EXPECT_FALSE(co_await reaches(&tunnel, &theirs));
  // receive() ends only for errors of the socket itself, and a refused connection is not one of
  // them.
  EXPECT_FALSE(receiving.ended());

  theirs = *UdpSocket::open(loopback);
  EXPECT_TRUE(theirs.bind(edge_address) && theirs.connect(own));
  // One second went by in the last wait and two go by here. These three are more than the 2.5 s
  // between handshakes in doubt, so one is due, and less than the 5 s after which a doubt that
  // nobody refutes ends the tunnel.
  EXPECT_TRUE(co_await reaches(&tunnel, &theirs, 2s));
}

// The complaint may be forged, so only the edge's silence counts.
ASYNC_TEST(WireguardTunnel, EndsSoonWhenTheEdgeIsSaidToBeUnreachableAndIsSilent) {
  auto [ours, theirs] = connected_sockets();
  const ip::SocketAddress own = *async::local_address(ours.descriptor());
  const ip::SocketAddress edge_address = *async::local_address(theirs.descriptor());
  Edge edge(std::move(theirs));
  auto race = async::spawn("race", perform_happy_eyeballs_race(std::move(ours), edge.parameters()));
  co_await edge.receive();
  edge.send(edge.answer, 7);
  WireguardTunnel tunnel(**co_await race.wait(), [](auto, auto) {});
  NoDevice device;
  auto receiving = async::spawn("receive", tunnel.receive(&device));
  // Past the 250 ms, so that the extra handshake is over before the doubts begin.
  co_await async::sleep(300ms);
  EXPECT_TRUE(co_await tunnel.tick());
  co_await edge.receive();
  edge.send(edge.answer, 7);

  // In the first round the edge answers the handshake and the tunnel lives on; in the second,
  // which needs a new doubt, it stays silent and the tunnel ends.
  for (bool is_silent : {false, true}) {
    co_await async::sleep(1s);
    edge.socket = *UdpSocket::open(loopback);
    // Sent to a closed port, to bring about the complaint. The millisecond below lets receive()
    // take note of it, which makes a handshake due at once.
    EXPECT_TRUE(tunnel.encapsulate(l3forge::udp_of_size(loopback, loopback, 40)));
    EXPECT_TRUE(co_await tunnel.flush());
    co_await async::sleep(1ms);
    // The port is opened again before the tick, so that the handshake finds a reader.
    edge.socket = *UdpSocket::open(loopback);
    EXPECT_TRUE(edge.socket.bind(edge_address) && edge.socket.connect(own));
    EXPECT_TRUE(co_await tunnel.tick());
    co_await edge.receive();  // the handshake
    if (!is_silent) edge.send(edge.answer, 7);
    // Four seconds are still within the 5 s of the doubt, so this tick succeeds in both rounds.
    // The further second goes past them, and only then does the edge's answer or silence decide.
    co_await async::sleep(4s);
    EXPECT_TRUE(co_await tunnel.tick());
    co_await async::sleep(1s);
    EXPECT_EQ((co_await tunnel.tick()).has_value(), !is_silent);
  }
}

// The stream closes when this coroutine ends, which is how receive_all() learns that all has come.
Task<> send_all(ip::SocketAddress to, std::string bytes) {
  auto stream = co_await async::TcpStream::connect(to);
  CO_ASSERT(stream);
  EXPECT_TRUE(co_await stream->write_all(bytes));
}

Task<std::string> receive_all(async::TcpListener listener) {
  auto stream = co_await listener.accept();
  // A failed read gives an empty string, which the comparison in transfer() then rejects.
  co_return (co_await stream->read_to_end(1 << 30)).value_or("");
}

// Two real devices, each with a network to itself, and TCP of the system's own between them.
void transfer(tun_device::Offloads near_offloads, tun_device::Offloads far_offloads,
              ip::Address near, ip::Address far, std::uint16_t near_mtu) {
  auto open_device = [](platform::TemporaryNetwork& network, auto offloads, ip::Address own,
                        ip::Address other, std::uint16_t mtu) {
    auto device = vayl_tun::PacketIo::open(offloads).value();
    // Both devices can have this name only because each is in a network of its own.
    EXPECT_EQ(device.name(), "utun0");
    EXPECT_TRUE(device.set_addr(own) && device.set_mtu(mtu) && device.start());
    network.run("ip route add " + other.to_text() +
                " dev utun0 && ! ip address show utun0 | grep -q fe80");
    return device;
  };
  platform::TemporaryNetwork near_network;
  auto near_device = open_device(near_network, near_offloads, near, far, near_mtu);
  // Opened before the far network is made, so both ends of the tunnel's own traffic share one
  // loopback.
  auto [near_socket, far_socket] = connected_sockets();
  std::optional<platform::TemporaryNetwork> far_network(std::in_place);
  auto far_device = open_device(*far_network, far_offloads, far, near, 1420);
  auto listener = async::TcpListener::bind({far, 80}).value();
  // The far device and listener are open by now. What follows, send_all() and the ping, has to
  // start from the near side.
  far_network.reset();

  async::Runtime runtime({.threads = 1});
  auto near_end = runtime.spawner().spawn(
      "near", run_bare_tunnel(std::move(near_device), std::move(near_socket)));
  auto far_end =
      runtime.spawner().spawn("far", run_bare_tunnel(std::move(far_device), std::move(far_socket)));
  std::string bytes(5'000'001, 0);
  // The generator has its default seed, so each run sends the same bytes.
  std::ranges::generate(bytes, std::mt19937());
  // A coroutine does not keep its lambda's captures alive, so all that it needs is passed as
  // parameters. The timeout turns a stalled tunnel into a failure.
  runtime.block_on([](auto receiving, auto sending, std::string expected) static -> Task<> {
    auto done =
        co_await async::timeout(60s, lossy(async::join(std::move(receiving), std::move(sending))));
    EXPECT_TRUE(done && std::get<0>(*done) == expected);
  }(receive_all(std::move(listener)), send_all({far, 80}, bytes), bytes));
  // TCP has kept within it; others are told. The ping ends with that complaint.
  if (near_mtu < 1280)
    near_network.run("ping -c1 -W60 -Mdo -s1200 " + far.to_text() + " >/dev/null; ip route get " +
                     far.to_text() + " | grep -q 'mtu " + std::to_string(near_mtu) + "'");
}

TEST(WireguardTunnel, CarriesTcpBetweenDevicesWithAndWithoutOffloads) {
  using enum tun_device::Offloads;
  platform::TemporaryRoot root;
  EXPECT_FALSE(vayl_tun::PacketIo::open()) << "in a network that is not this root's";
  // Only a trial: each transfer() makes its own two networks.
  if (!platform::TemporaryNetwork()) GTEST_SKIP() << "making a network needs root's rights";
  ip::Address near4(172, 16, 0, 2), far4(172, 16, 0, 1), near6(0xfd00, 0, 0, 0, 0, 0, 0, 2),
      far6(0xfd00, 0, 0, 0, 0, 0, 0, 1);
  transfer(on, off, near4, far4, 1420);  // without offloads the system checks each checksum of ours
  // 1280 is the smallest MTU that IPv6 allows.
  transfer(on, off, near6, far6, 1280);
  transfer(off, on, near6, far6, 1420);
  // The one MTU below 1280, so the ping runs here alone: 1200 bytes with 8 of ICMP and 20 of IPv4
  // make 1228, too many for 1147, and they may not be fragmented.
  transfer(on, on, near4, far4, 1147);
}

}  // namespace
}  // namespace wireguard_tun
