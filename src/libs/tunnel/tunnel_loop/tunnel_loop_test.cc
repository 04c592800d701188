/*
 * Runs the packet loop between a scripted edge and one end of a socket pair, and checks what
 * passes, what is counted and how the loop ends. A test puts packets into the other end of the
 * pair, or batches into the edge, and then looks at what came out on the opposite side. The state
 * that the tests and both fakes share lies in Edge, which the fakes reach through a plain pointer
 * while the loop owns them. Nothing locks that state: a test gives the loop its turn by awaiting,
 * often with a sleep of 1 ms.
 */
#include "tunnel_loop/tunnel_loop.h"

#include <gmock/gmock.h>
#include <sys/socket.h>

#include "async/testing.h"
#include "events/capture.h"
#include "l3forge/test_packets.h"
#include "tunnel_loop/fixed_connection.h"

namespace tunnel_loop {
namespace {

using namespace std::chrono_literals;
using async::Task;
using l3forge::tcp_segment;
using l3forge::TestPacket;
using l3forge::udp_of_size;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using tunnel_protocol::Result;
using Failure = tunnel_protocol::TunnelConnectionError;
using Packets = std::vector<TestPacket>;

constexpr ip::Address local4(172, 16, 0, 2), local6(0xfd00, 0, 0, 0, 0, 0, 0, 2);
constexpr ip::Address site(203, 0, 113, 1), resolver(192, 0, 2, 53);

// What the edge has seen, and how it behaves.
struct Edge {
  Packets received;
  // Each entry is one batch for receive(). The channel is unbounded, so a test can queue batches
  // without awaiting, before the loop has had a turn.
  async::UnboundedChannel<std::optional<Packets>> batches =
      async::unbounded_channel<std::optional<Packets>>();  // none: a failure
  bool is_full = false;
  // The first counts down with each packet turned away. The others count calls up and go on across
  // a reconnect, as they lie outside the connection.
  int refusals = 0, reconnects = 0, frequent_stats = 0;
  // Empty until a test sets it, which stands for a path that is not measured yet.
  std::optional<std::size_t> path_mtu;
};

// Keeps no state of its own, so a test can change how it behaves at any moment through the Edge.
struct FakeProtocol : tunnel_protocol::TunnelProtocol {
  explicit FakeProtocol(Edge* other_end) : edge(other_end) {}

  bool has_room() override { return !edge->is_full; }
  Result<Encapsulated> encapsulate(std::span<const std::uint8_t> packet) override {
    // A refused packet is not recorded, so received shows only what was taken.
    if (edge->refusals > 0) return --edge->refusals, Encapsulated::retry;
    edge->received.emplace_back(packet.begin(), packet.end());
    return Encapsulated::taken;
  }
  // Polls each millisecond, so a test that clears is_full must still sleep a little before it
  // looks at the result.
  Task<Result<>> flush() override {
    while (edge->is_full) co_await async::sleep(1ms);
    co_return {};
  }
  Task<Failure> receive(tunnel_protocol::PacketSink* sink) override {
    // There are two optionals here: the outer is the channel's and is not checked, which holds
    // while the sender lives beside the receiver in Edge. The inner one ends the loop when it is
    // empty.
    while (auto batch = *co_await edge->batches.receiver.receive()) {
      // The batch belongs to this coroutine, so its packets stay in place, and may be altered
      // there, until end_batch() has returned.
      for (TestPacket& packet : *batch) sink->deliver(packet);
      sink->end_batch();
    }
    // SocketRecv is the one kind for which may_reconnect() is true, so an empty batch leads to a
    // reconnect and not straight to the end.
    co_return Failure{Failure::SocketRecv, error::IoError(error::IoKind::connection_refused)};
  }
  std::string_view name() const override { return "fake"; }
  Result<ip::SocketAddress> local_address() override { return {}; }
  Task<Result<vayl_stats::TunnelConnectionStats>> stats() override {
    // This is the number of packets, not of bytes, so that a test can read from the statistics how
    // many have arrived.
    co_return vayl_stats::TunnelConnectionStats{.bytes_sent = edge->received.size()};
  }
  Task<std::optional<std::size_t>> pmtu() override { co_return edge->path_mtu; }
  void enable_frequent_connection_stats() override { ++edge->frequent_stats; }

  Edge* edge;
};

struct FakeConnection : FixedConnection {
  explicit FakeConnection(Edge* other_end)
      : FixedConnection(std::make_unique<FakeProtocol>(other_end)), edge(other_end) {}
  bool discovers_path_mtu() const override { return true; }
  Task<Result<>> maybe_reconnect_inner(std::optional<Failure> error) override {
    // The first reconnect succeeds after a second, and later ones hand back the failure they were
    // given. They need one, as the optional is not checked.
    if (edge->reconnects++ > 0) co_return std::unexpected(*error);
    co_await async::sleep(1s);
    co_return {};
  }
  Edge* edge;
};

// A loop between a fake edge and a pair of sockets that stands for the device.
struct Tunnel {
  // The loop gets pointers to this object, through the edge and the two lambdas, so a Tunnel must
  // stay where it was built.
  explicit Tunnel(ip::Address edge_address = site) {
    int ends[2];
    // Datagrams keep the packet boundaries, as a tunnel device does. Neither end blocks: a wait in
    // the kernel would stop the loop and the test alike.
    EXPECT_EQ(::socketpair(AF_UNIX, SOCK_DGRAM | SOCK_NONBLOCK, 0, ends), 0);
    system = platform::Descriptor(ends[0]);
    auto check = [this](auto) { return run_check(); };
    TunnelLoopInputs inputs = {
        .connection = std::make_unique<FakeConnection>(&edge),
        .context = {.doh_resolvers = {resolver},
                    .edge_peer_addr = {edge_address, 443},
                    .local_ipv6 = local6,
                    .local_ipv4 = local4,
                    .mtu = 1280,
                    .enable_doh_mss_clamp = true,
                    .drop_multicast = true},
        .device = vayl_tun::PacketIo::from_owned_fd(platform::Descriptor(ends[1])),
        .messages = std::move(messages.receiver),
        .check = {check, changed},
        .stats_sink = std::move(snapshots.sender),
        .dns_answers = std::move(answers.receiver),
        .observers = {.on_mtu_state = [this](auto state) { mtu_states.push_back(state); }}};
    loop = async::spawn("loop", tunnel_loop(std::move(inputs)));
  }

  Task<> send(Packets packets) {
    for (const TestPacket& packet : packets) {
      // Zero is allowed because an empty packet sends zero bytes.
      EXPECT_GE(::send(system.get(), packet.data(), packet.size(), 0), 0);
      // Gives the loop time to take each packet before the next is sent.
      co_await async::sleep(1ms);
    }
  }
  Task<Packets> take_delivered() {
    Packets packets;
    // The step of this loop stores the packet just read, so the buffer is stretched to 4096 again
    // before each read. That is well above the largest packet of 2016 bytes, so an oversized one
    // would not be cut unnoticed.
    for (TestPacket buffer(4096);; packets.emplace_back(buffer)) {
      co_await async::sleep(1ms);
      buffer.resize(4096);
      ssize_t size = ::recv(system.get(), buffer.data(), buffer.size(), 0);
      // The socket has nothing more to read for now, which is how the loop ends.
      if (size < 0) co_return packets;
      buffer.resize(size);
    }
  }
  // The capture has to exist before the wait, since it is to hold the lines logged meanwhile.
  // Statistics come every 120 seconds from the start of the loop, so a window of that length takes
  // in one report wherever it begins.
  Task<std::string> counters() {
    events::Capture log("tunnel_loop");
    co_await async::sleep(120s);
    co_return testing::PrintToString(log.lines());
  }
  Task<TraceOutcome> run_check() {
    ++checks;
    // The duration is read when a check starts, and the outcome when it ends. A new check_takes
    // therefore leaves a running check as it is.
    co_await async::sleep(check_takes);
    co_return trace;
  }

  Edge edge;
  platform::Descriptor system;
  async::Channel<ConnectionMessage> messages = async::channel<ConnectionMessage>(8);
  async::Channel<vayl_stats::VaylStats> snapshots =
      async::channel<vayl_stats::VaylStats>(stats_sink_capacity);
  async::Channel<DnsChannelResponse> answers = async::channel<DnsChannelResponse>(8);
  std::shared_ptr<async::Notify> changed = std::make_shared<async::Notify>();
  std::vector<machine::TunMtuState> mtu_states;
  // By default it holds a value and no failure, so a check succeeds.
  TraceOutcome trace;
  async::Duration check_takes = 1s;
  int checks = 0;
  // Declared last so that it is destroyed first: dropping the task stops the loop while the
  // members it points to still exist.
  async::TaskHandle<Failure> loop;
};

ASYNC_TEST(TunnelLoop, SendsOnlyWhatBelongsIntoTheTunnel) {
  Tunnel tunnel;
  // 2016 bytes is the largest size accepted, and the first packet below is one byte more.
  Packets good = {udp_of_size(local4, site, 2016),
                  udp_of_size(local6, {0x2001, 0xdb8, 0, 0, 0, 0, 0, 1}, 48)};
  co_await tunnel.send({udp_of_size(local4, site, 2017), udp_of_size(local4, {127, 0, 0, 5}, 40),
                        udp_of_size(local4, {}, 40), udp_of_size(local4, {224, 0, 0, 251}, 40),
                        udp_of_size(site, resolver, 40), TestPacket(30, 0x45)});
  // Three refusals fall on two packets. The one of 99 bytes is refused twice and lost; the first
  // of the good ones is refused once and taken at the second attempt, which is the one successful
  // retry counted below.
  tunnel.edge.refusals = 3;
  co_await tunnel.send({udp_of_size(local4, site, 99)});
  co_await tunnel.send(good);
  EXPECT_EQ(tunnel.edge.received, good);
  EXPECT_THAT(co_await tunnel.counters(),
              HasSubstr("tun_packet_too_large: 1, edge_packet_too_large: 0, tun_packet_too_small: "
                        "0, edge_packet_too_small: 0, "
                        "tun_packet_martian: 1, tun_packet_unhandled: 3, dropped_edge_packet: 0, "
                        "dropped_tun_packet: 1, "
                        "dropped_dns_packet: 0, successfully_retried_tun_packet: 1"));

  // An empty datagram makes the read return zero bytes, which the loop takes for the end of the
  // device.
  co_await tunnel.send({TestPacket()});
  EXPECT_EQ((co_await tunnel.loop.wait())->to_text(), "The tunnel read end closed");
}

ASYNC_TEST(TunnelLoop, ClampsTheHandshakesWithTheResolverOnly) {
  using enum l3forge::Packet::TcpFlags;
  // These are TCP options for the maximum segment size: kind 2, length 4, then the value in two
  // bytes. Large is 5 * 256 + 180 = 1460 and small is 4 * 256 + 51 = 1075.
  const TestPacket large = {2, 4, 5, 180}, small = {2, 4, 4, 51};
  Tunnel tunnel;
  // With a measured path, handshakes with other hosts keep their size, so the only clamp left to
  // see is the resolver's. The sleep lets the loop learn the value first.
  tunnel.edge.path_mtu = 1333;
  co_await async::sleep(1ms);
  Packets others = {tcp_segment(local4, site, syn, large),
                    tcp_segment(local4, resolver, syn, large, 156)};
  co_await tunnel.send({tcp_segment(local4, resolver, syn, large), others[0], others[1]});
  EXPECT_THAT(tunnel.edge.received,
              ElementsAre(tcp_segment(local4, resolver, syn, small), others[0], others[1]));

  // From the edge, it is the resolver's answer to a handshake that is clamped. A plain SYN from
  // the resolver and an answer from another host pass unchanged.
  others = {tcp_segment(resolver, local4, syn, large), tcp_segment(site, local4, syn_ack, large)};
  tunnel.edge.batches.sender.send(
      Packets{tcp_segment(resolver, local4, syn_ack, large), others[0], others[1]});
  EXPECT_THAT(co_await tunnel.take_delivered(),
              ElementsAre(tcp_segment(resolver, local4, syn_ack, small), others[0], others[1]));
}

ASYNC_TEST(TunnelLoop, KeepsConnectionsSmallThatOpenBeforeThePathIsMeasured) {
  using enum l3forge::Packet::TcpFlags;
  const ip::Address site6(0x2001, 0xdb8, 0, 0, 0, 0, 0, 1);
  // 1147 - 40 for IPv6 - 20 for TCP = 1087, which is 4 * 256 + 63.
  const TestPacket large = {2, 4, 5, 180}, small = {2, 4, 4, 63};  // 1147 less the headers
  Tunnel tunnel;
  tunnel.edge.batches.sender.send(Packets{tcp_segment(site6, local6, syn_ack, large)});
  co_await tunnel.send({tcp_segment(local6, site6, syn, large)});
  EXPECT_THAT(tunnel.edge.received, ElementsAre(tcp_segment(local6, site6, syn, small)));
  EXPECT_THAT(co_await tunnel.take_delivered(),
              ElementsAre(tcp_segment(site6, local6, syn_ack, small)));

  tunnel.edge.path_mtu = 1333;
  // Within this second the loop measures the path again, and the same handshake then passes
  // unclamped.
  co_await async::sleep(1s);
  co_await tunnel.send({tcp_segment(local6, site6, syn, large)});
  EXPECT_EQ(tunnel.edge.received.back(), tcp_segment(local6, site6, syn, large));
}

ASYNC_TEST(TunnelLoop, OutlivesWhatTheDeviceCannotTake) {
  Tunnel tunnel;
  TestPacket packet = udp_of_size(site, local4, 2016);
  // One packet is a byte too small and one a byte too large. The third has a good size but its
  // version field is 0, so it counts as dropped.
  tunnel.edge.batches.sender.send(
      Packets{TestPacket(15, 0x45), udp_of_size(site, local4, 2017), TestPacket(40, 0)});
  tunnel.edge.batches.sender.send(Packets(1000, packet));
  Packets delivered = co_await tunnel.take_delivered();
  EXPECT_THAT(delivered, testing::Each(packet));
  // The backlog takes at least this many before packets are dropped; the rest of the thousand must
  // not end the loop.
  EXPECT_GE(delivered.size(), vayl_tun::PacketIo::most_backlog_bytes / packet.size());
  EXPECT_LT(delivered.size(), 1000U);
  EXPECT_THAT(
      co_await tunnel.counters(),
      testing::AllOf(
          HasSubstr("edge_packet_too_large: 1"), HasSubstr("edge_packet_too_small: 1"),
          HasSubstr("dropped_edge_packet: " + std::to_string(1001 - delivered.size()) + ",")));

  co_await tunnel.answers.sender.send({{1, 2, 3}, {resolver, 53}, {local4, 1000}});
  // 20 bytes of IPv4 header, 8 of UDP and the 3 of the answer make 31.
  EXPECT_THAT(co_await tunnel.take_delivered(), ElementsAre(testing::SizeIs(31)));

  // Closes the system's end, so the next write to the device fails for good, unlike one that
  // merely finds it full.
  tunnel.system = {};
  tunnel.edge.batches.sender.send(Packets{packet});
  EXPECT_EQ((co_await tunnel.loop.wait())->kind, Failure::TunLeaseWrite);
}

ASYNC_TEST(TunnelLoop, HoldsPacketsBackWhileTheEdgeIsFullAndStillReceives) {
  Tunnel tunnel;
  Packets packets = {udp_of_size(local4, site, 50), udp_of_size(local4, site, 60)};
  tunnel.edge.is_full = true;
  co_await tunnel.send(packets);
  tunnel.edge.batches.sender.send(Packets{udp_of_size(site, local4, 70)});
  // The packet from the edge arrives although the loop is waiting in flush() for room.
  EXPECT_EQ((co_await tunnel.take_delivered()).size(), 1U);
  EXPECT_EQ(tunnel.edge.received.size(), 0U);
  tunnel.edge.is_full = false;
  co_await async::sleep(5ms);
  EXPECT_EQ(tunnel.edge.received, packets);
}

ASYNC_TEST(TunnelLoop, HoldsPacketsBackDuringAReconnectAndEndsWithoutOne) {
  Tunnel tunnel;
  tunnel.edge.batches.sender.send(std::nullopt);
  co_await async::sleep(1ms);
  co_await tunnel.send({udp_of_size(local4, site, 50)});
  // About 902 ms have passed since the failure, and the reconnect takes 1 s, so it is still under
  // way.
  co_await async::sleep(900ms);
  EXPECT_EQ(tunnel.edge.received.size(), 0U) << "the old connection would lose it";
  co_await async::sleep(200ms);
  auto [reply, stats] = async::oneshot<std::optional<vayl_stats::VaylStats>>();
  co_await tunnel.messages.sender.send(message::Stats{std::move(reply)});
  // The packet sent during the reconnect has arrived, once.
  EXPECT_EQ((*co_await stats.receive())->bytes_sent, 1U);

  tunnel.edge.batches.sender.send(std::nullopt);
  EXPECT_EQ((co_await tunnel.loop.wait())->to_text(),
            "Failed to read from the edge socket: connection refused");
}

ASYNC_TEST(TunnelLoop, DeliversStatisticsEverySecondForAnHourWhenAsked) {
  Tunnel tunnel;
  async::Instant start = async::now();
  // The arguments are copied into the coroutine, while captures would be lost with the lambda
  // object. The division drops the few milliseconds beyond a whole second.
  auto next = [](Tunnel* of, async::Instant since) static -> Task<long> {
    co_await of->snapshots.receiver.receive();
    co_return (async::now() - since) / 1s;
  };
  EXPECT_EQ(co_await next(&tunnel, start), 0);
  EXPECT_EQ(co_await next(&tunnel, start), 120);
  co_await tunnel.messages.sender.send(
      message::EnableFrequentConnectionStats{async::oneshot<std::monostate>().sender});
  {
    // Closes the message channel. The loop must go on without it and keep up the frequent
    // statistics.
    auto closed = std::move(tunnel.messages.sender);
  }
  // The request came at second 120, so its hour is over at 3720. That second brings no snapshot
  // itself; the next follows 120 seconds later, at 3840.
  for (long second = 121; second < 3720; ++second)
    CO_ASSERT(co_await next(&tunnel, start) == second);
  EXPECT_EQ(co_await next(&tunnel, start), 3840);
}

ASYNC_TEST(TunnelLoop, HasTheNextConnectionGoOnWithFrequentStatistics) {
  Tunnel tunnel;
  tunnel.edge.batches.sender.send(std::nullopt);
  co_await async::sleep(2s);
  EXPECT_EQ(tunnel.edge.frequent_stats, 0);

  Tunnel asked;
  co_await asked.messages.sender.send(
      message::EnableFrequentConnectionStats{async::oneshot<std::monostate>().sender});
  co_await async::sleep(1s);
  asked.edge.batches.sender.send(std::nullopt);
  co_await async::sleep(2s);
  // One call is for the connection that was open when the request came, and one for its successor.
  EXPECT_EQ(asked.edge.frequent_stats, 2);
}

ASYNC_TEST(TunnelLoop, TellsEachClassOfMtuOnceAndLeavesASmallIpv6Path) {
  using enum machine::TunMtuState;
  // Both get the same path sizes and differ only in the address of the edge, which decides whether
  // a small path ends the loop.
  Tunnel tunnel, over_ipv6(local6);
  events::Capture log("tunnel_loop");
  for (std::size_t path_mtu : {1333, 1473, 1474, 1500, 1332, 1200, 10, 1400}) {
    tunnel.edge.path_mtu = over_ipv6.edge.path_mtu = path_mtu;
    co_await async::sleep(2s);
    if (path_mtu == 1500) EXPECT_FALSE(over_ipv6.loop.ended());
  }
  // Eight sizes lead to five calls, because a size in the same class as the one before it is not
  // reported. Normal comes twice, as 1400 returns to it.
  EXPECT_THAT(tunnel.mtu_states, ElementsAre(Normal, AboveMaximum, Degraded, BelowMinimum, Normal));
  EXPECT_EQ((co_await over_ipv6.loop.wait())->kind, Failure::Ipv6PathMtuTooLow);
  EXPECT_THAT(log.lines(), Contains(HasSubstr("Failed to set tunnel mtu")));  // of a socket
}

ASYNC_TEST(TunnelLoop, EndsWhenNothingPassesAfterAChange) {
  struct {
    // Together the cases place the time limit between 3 and 5 seconds, and show that a failure
    // ends the loop or not depending on its first field.
    TraceOutcome trace;
    async::Duration takes;
    bool survives;
  } cases[] = {{{}, 3s, true},
               {{}, 5s, false},
               {std::unexpected(TraceFailure{true, "no trace"}), 1s, true},
               {std::unexpected(TraceFailure{false, "refused"}), 1s, false}};
  for (const auto& [trace, takes, survives] : cases) {
    Tunnel tunnel;
    tunnel.check_takes = 1h;  // the first is replaced before it times out
    tunnel.changed->notify_one();
    co_await async::sleep(3s);
    // The first check is still in its hour of sleep, so these values reach only the second.
    std::tie(tunnel.trace, tunnel.check_takes) = std::tie(trace, takes);
    tunnel.changed->notify_one();
    // No result within the minute means that the loop is still running, so the case has survived.
    auto ended = co_await async::timeout(1min, tunnel.loop.wait());
    EXPECT_EQ(tunnel.checks, 2);
    EXPECT_EQ(!ended, survives);
    if (ended) EXPECT_EQ((*ended)->kind, Failure::InsideTunnelCheckFailed);
  }
}

}  // namespace
}  // namespace tunnel_loop
