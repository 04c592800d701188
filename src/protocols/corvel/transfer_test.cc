// Streams and datagrams between two connections, over networks that do their worst.

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sanitizer/allocator_interface.h>

#include "corvel/test_link.h"

namespace corvel {
namespace {

using namespace std::chrono_literals;
using ::testing::Ge;
using ::testing::Le;

// Random bytes on their way through one stream.
class Transfer {
 public:
  // Seeding with the stream's ID gives each stream its own bytes, so data that lands in the wrong
  // stream shows. The added 1 avoids seed 0, which minstd_rand replaces by 1, so streams 0 and 1
  // would carry the same bytes.
  Transfer(std::uint64_t id, std::size_t size) : id_(id), data_(size) {
    std::ranges::generate(data_,
                          [random = std::minstd_rand(id + 1)]() mutable { return random() >> 8; });
  }

  // Writes and reads what is possible now. True once all has arrived.
  bool advance(Connection& from, Connection& to) {
    if (!fin_sent_) {
      // The fin is offered with whatever remains, but a call may take only part of it. The end
      // counts as sent once the data has been accepted to the last byte. An empty transfer gets
      // there with its first successful call, as 0 equals 0. A refusal is simply tried again on
      // the next call.
      if (const auto sent = from.stream_send(id_, Bytes(data_).subspan(sent_), true)) {
        fin_sent_ = (sent_ += *sent) == data_.size();
      }
    }
    // Smaller than most transfers here, so reading takes several rounds.
    std::array<std::uint8_t, 5000> room;
    while (!fin_received_ && to.stream_readable(id_)) {
      const auto read = to.stream_recv(id_, room).value();
      received_.insert(received_.end(), room.begin(), room.begin() + read.size);
      fin_received_ = read.fin;
    }
    return fin_received_;
  }

  // Equal bytes are not enough; the end must have arrived as well.
  bool is_intact() const { return fin_received_ && received_ == data_; }
  std::size_t received() const { return received_.size(); }

 private:
  std::uint64_t id_;
  std::vector<std::uint8_t> data_;
  std::vector<std::uint8_t> received_;
  std::size_t sent_ = 0;
  bool fin_sent_ = false;
  bool fin_received_ = false;
};

// False if the limit passes first or if the bytes differ. The transfer keeps its position, so a
// later call can go on where this one stopped.
bool download(TestLink& link, Transfer& transfer, Duration limit = 600s) {
  return link.run_until([&] { return transfer.advance(link.server(), link.client()); }, limit) &&
         transfer.is_intact();
}

// The change is applied to both ends, so limits and controllers match.
TestLink link_with(const std::function<void(Config&)>& change, std::uint32_t seed = 1) {
  Config client = test_config(false), server = test_config(true);
  change(client);
  change(server);
  return TestLink(client, server, seed);
}

struct Network {
  const char* name;
  LinkConditions conditions;
};

// The last entry combines the troubles of the others. ASeedRepeatsItsRun picks it by its position,
// so it has to stay last.
const Network networks[] = {
    {"clean", {}},
    {"lossy", {.loss = 0.1}},
    {"reordering", {.jitter = 15ms}},
    {"duplicating", {.duplication = 0.2}},
    {"corrupting", {.corruption = 0.05}},
    {"narrow", {.bits_per_second = 10'000'000}},
    {"small_mtu", {.mtu = 1250}},
    {"hostile", {0.05, 0.05, 0.05, 30ms, 20ms, 1280, 5'000'000}},
};

class UnderEachController : public ::testing::TestWithParam<const char*> {
 protected:
  TestLink make_link(std::uint32_t seed = 1) {
    return link_with(
        [&](Config& config) {
          ASSERT_TRUE(config.set_cc_algorithm_name(GetParam()));
          config.pmtu_discovery = true;
          // Zero turns the idle timeout off, so that a slow network cannot end the connection.
          config.set_max_idle_timeout(0);
          // So that the transfers also need credit and new keys.
          config.set_initial_max_data(150'000);
          config.set_initial_max_stream_data_uni(60'000);
          // The larger transfer in each direction is at least 300'000 bytes, over 200 packets of
          // 1350 bytes, so both ends pass this number and must update their keys.
          config.key_update_packets = 100;
        },
        seed);
  }
};

TEST_P(UnderEachController, TransfersInBothDirectionsArriveIntact) {
  for (const Network& network : networks) {
    for (std::uint32_t seed = 1; seed <= 3; ++seed) {
      SCOPED_TRACE(::testing::Message() << network.name << ", seed " << seed);
      TestLink link = make_link(seed);
      link.conditions = network.conditions;
      ASSERT_TRUE(link.handshake());

      // The low two bits of a stream ID tell who opened it and its kind: 2 and 6 are one-way
      // streams of the client, 3 and 7 of the server.
      Transfer up(2, 300'000), down(3, 400'000), empty(6, 0), small(7, 10);
      ASSERT_TRUE(link.run_until(
          [&] {
            // The sum makes each transfer advance in each round. With && the first unfinished one
            // would keep the rest from being called.
            return 4 == up.advance(link.client(), link.server()) +
                            empty.advance(link.client(), link.server()) +
                            down.advance(link.server(), link.client()) +
                            small.advance(link.server(), link.client());
          },
          600s));
      for (const Transfer* transfer : {&up, &down, &empty, &small})
        EXPECT_TRUE(transfer->is_intact());

      // Nothing is left behind.
      for (Connection* end : {&link.client(), &link.server()}) {
        // The data has arrived by now, but a sender can drop a stream only after the last
        // acknowledgements, so the link has to run on.
        EXPECT_TRUE(link.run_until([&] { return end->flow_stats().streams_collected == 4; }, 600s));
        EXPECT_EQ(end->flow_stats().tx_buffered, 0);
        EXPECT_EQ(end->local_error(), std::nullopt);
        EXPECT_GT(end->stats().key_updates, 0);
      }
    }
  }
}

// The end time and the bytes sent serve as the fingerprint of a run.
TEST_P(UnderEachController, ASeedRepeatsItsRun) {
  auto run = [&](std::uint32_t seed) {
    TestLink link = make_link(seed);
    link.conditions = std::end(networks)[-1].conditions;
    Transfer transfer(3, 200'000);
    // EXPECT and not ASSERT, because ASSERT returns without a value and this lambda has one to
    // return.
    EXPECT_TRUE(link.handshake() && download(link, transfer));
    return std::pair(link.now(), link.server().stats().bytes_sent);
  };
  EXPECT_EQ(run(1), run(1));
  // Shows that the seed really reaches the run; without this the check above could pass for a link
  // that ignores it.
  EXPECT_NE(run(1), run(2));
}

TEST_P(UnderEachController, ATransferOutlastsABlackHole) {
  TestLink link = make_link();
  ASSERT_TRUE(link.handshake());
  Transfer transfer(3, 1'000'000);
  // Stops in the middle of the transfer, so that there is still data to send when the link goes
  // dead.
  ASSERT_TRUE(link.run_until([&] {
    return transfer.advance(link.server(), link.client()) || transfer.received() > 200'000;
  }));

  link.conditions.loss = 1;
  const auto sent_before = link.server().stats().packets_sent;
  // The download must fail within these 20 seconds, as no packet arrives. The same transfer is
  // resumed below.
  EXPECT_FALSE(download(link, transfer, 20s));
  EXPECT_LT(link.server().stats().packets_sent - sent_before, 200) << "the probes must back off";
  link.conditions.loss = 0;
  EXPECT_TRUE(download(link, transfer));
}

INSTANTIATE_TEST_SUITE_P(, UnderEachController,
                         ::testing::Values("reno", "cubic", "bbr2", "cwnd_max"),
                         [](const auto& named) { return named.param; });

class AtABottleneck : public ::testing::TestWithParam<const char*> {};

TEST_P(AtABottleneck, TheLinkIsFilledAndNotFlooded) {
  TestLink link =
      link_with([&](Config& config) { ASSERT_TRUE(config.set_cc_algorithm_name(GetParam())); });
  // The bottleneck passes 2'500'000 bytes a second. A round trip of 40ms then holds 100'000 bytes,
  // and the queue of 40ms as many again.
  link.conditions = {.delay = 20ms, .bits_per_second = 20'000'000, .max_queueing = 40ms};
  ASSERT_TRUE(link.handshake());
  const Instant start = link.now();
  Transfer transfer(3, 20'000'000);  // 8 seconds' worth
  ASSERT_TRUE(download(link, transfer));

  // At 20 Mbit/s the payload alone takes 8 seconds, which leaves 1.5 seconds for headers, the
  // start and losses.
  EXPECT_LT(link.now() - start, 9500ms);
  const PathStatistics path = *link.server().active_path_stats();
  EXPECT_LT(path.packets_lost, path.packets_sent / 20);
  EXPECT_TRUE(path.startup_exit);
  // 20'000'000 bits are 2'500'000 bytes; the estimate may be off by a fifth.
  EXPECT_NEAR(path.delivery_rate, 2'500'000, 500'000);
}

INSTANTIATE_TEST_SUITE_P(, AtABottleneck, ::testing::Values("reno", "cubic", "bbr2"),
                         [](const auto& named) { return named.param; });

TEST(Bbr, KeepsTheQueueShortAndFollowsTheBandwidthDownAndUp) {
  using corvel_recovery::BwLoMode;
  const corvel_recovery::BbrParams variants[] = {
      {},
      {.bw_lo_mode = BwLoMode::MinRttReduction, .time_sent_set_to_now = false},
      {.max_probe_up_queue_rounds = 0, .bw_lo_mode = BwLoMode::InflightReduction},
      {.enable_overestimate_avoidance = true,
       .choose_a0_point_fix = true,
       .bw_lo_mode = BwLoMode::CwndReduction}};
  for (const auto& params : variants) {
    // The distance from the start of the array is the index of the variant, which names it in a
    // failure.
    SCOPED_TRACE(&params - variants);
    TestLink link = link_with([&](Config& config) {
      config.recovery = {.cc_algorithm = CongestionAlgorithm::Bbr2Gcongestion,
                         .custom_bbr_params = params};
    });
    // A window controller would fill this queue.
    link.conditions = {.delay = 60ms, .max_queueing = 1s};
    ASSERT_TRUE(link.handshake());
    const std::vector<std::uint8_t> payload(1280);
    // Fills the datagram queue until it refuses, so the sender never runs short of data. Returning
    // false makes run_until go on for its whole time.
    auto send = [&] {
      while (link.server().dgram_send(payload)) {
      }
      return false;
    };

    link.conditions.bits_per_second = 4'000'000;
    link.run_until(send, 15s);
    // The round trip without a queue is 120ms. A full queue would add a second, far above the
    // 360ms allowed here.
    EXPECT_LT(link.server().active_path_stats()->max_rtt, 3 * 120ms);

    link.conditions.max_queueing = 100ms;
    // First down from 4'000'000 and then up again. Each rate gets 15 seconds to settle before 5
    // seconds are measured.
    for (std::uint64_t rate : {1'500'000, 3'000'000}) {
      link.conditions.bits_per_second = rate;
      link.run_until(send, 15s);
      // This has to be a copy, as the later figures are compared with it.
      const Statistics before = link.server().stats();
      link.run_until(send, 5s);
      const Statistics& after = link.server().stats();
      // Times 8 and divided by 5 turns the bytes of 5 seconds into bits per second. At 1'500'000
      // the controller must exceed 1'275'000.
      EXPECT_GT((after.bytes_acked - before.bytes_acked) * 8 / 5, rate * 85 / 100) << rate;
      EXPECT_LT(after.bytes_lost - before.bytes_lost, (after.bytes_sent - before.bytes_sent) / 20)
          << rate;
    }
  }
}

TEST(Bbr, SendsNoFasterThanItsLimit) {
  TestLink link = link_with([](Config& config) {
    config.recovery = {.cc_algorithm = CongestionAlgorithm::Bbr2Gcongestion,
                       .max_pacing_rate_mbps = 8};
  });
  ASSERT_TRUE(link.handshake());
  const Instant start = link.now();
  Transfer transfer(3, 2'000'000);
  ASSERT_TRUE(download(link, transfer));
  // 8 Mbit/s are 1'000'000 bytes a second, so 2'000'000 bytes cannot take less than 2 seconds. The
  // upper bound shows that the limit is also made use of.
  EXPECT_THAT(link.now() - start, ::testing::AllOf(Ge(2s), Le(2500ms)));
}

TEST(Transfer, StreamsBeyondTheFirstLimitOpenAsOthersEnd) {
  TestLink link = link_with([](Config& config) {
    config.set_initial_max_streams_uni(4);
    config.track_peer_stream_limit = true;
  });
  link.conditions.loss = 0.1;
  ASSERT_TRUE(link.handshake());
  std::vector<Transfer> transfers;
  // The IDs 2, 6, 10 and so on are the client's one-way streams. Only 4 may open at first, so the
  // other 56 wait for credit, and their refused sends are repeated by advance.
  for (std::uint64_t i = 0; i < 60; ++i) transfers.emplace_back(2 + 4 * i, 3000);

  ASSERT_TRUE(link.run_until([&] {
    // Counting visits each transfer in each round, where all_of would stop at the first one that
    // is not done.
    return std::ranges::count_if(transfers, [&](Transfer& transfer) {
             return transfer.advance(link.client(), link.server());
           }) == 60;
  }));
  EXPECT_TRUE(std::ranges::all_of(transfers, &Transfer::is_intact));
  EXPECT_GT(link.server().stats().streams_blocked_uni_received, 0);
}

TEST(Transfer, AStreamThatNobodyReadsHoldsUpNoOther) {
  TestLink link = link_with([](Config& config) {
    config.set_initial_max_data(150'000);
    config.set_initial_max_stream_data_uni(100'000);
  });
  ASSERT_TRUE(link.handshake());
  Transfer ignored(3, 200'000), other(7, 1'000'000);
  // The server is named as reader too, but stream 3 is its own sending stream, so nothing is read
  // there. The client's side is thus never read and the transfer cannot finish.
  EXPECT_FALSE(link.run_until([&] { return ignored.advance(link.server(), link.server()); }, 1s));
  // Of 200'000 bytes only the stream's limit arrives. That leaves 50'000 of the connection's
  // initial credit, through which the other stream has to pass its 1'000'000 bytes.
  EXPECT_EQ(link.client().stream_readable_size(3), 100'000);
  EXPECT_TRUE(download(link, other, 60s));
}

TEST(Transfer, AnEndThatTravelsAloneIsSentAgainWhenLost) {
  TestLink link;
  ASSERT_TRUE(link.handshake());
  const std::array<std::uint8_t, 3> data{1, 2, 3};
  ASSERT_EQ(link.client().stream_send(2, data, false), 3);
  // Lets the data leave first, so the end has to travel in a packet of its own.
  link.run_for(1ms);
  link.conditions.loss = 1;
  // No bytes are taken, yet the call succeeds because the end is.
  ASSERT_EQ(link.client().stream_send(2, {}, true), 0);
  link.run_for(1ms);
  link.conditions.loss = 0;
  link.run_for(1s);
  EXPECT_EQ(link.server().stream_discard(2, 100), (StreamRead{3, true}));
}

TEST(Transfer, FollowsAClientWhoseAddressChangesAgainAndAgain) {
  TestLink link;
  link.conditions.loss = 0.02;
  ASSERT_TRUE(link.handshake());
  Transfer up(2, 1'500'000), down(3, 1'500'000);
  auto advance = [&] {
    return 2 ==
           up.advance(link.client(), link.server()) + down.advance(link.server(), link.client());
  };

  for (int change = 0; change < 3; ++change) {
    // The transfers must still be under way at each change, or the move would go untested.
    ASSERT_FALSE(link.run_until(advance, 100ms));
    ++link.mapped_address.port;
    ASSERT_TRUE(link.run_until([&] {
      // The result is ignored, since this wait ends with the migration. The call keeps packets
      // flowing, and it is these that show the server the new address.
      advance();
      // Takes one event per round, so events of other kinds are passed over on the way.
      const auto event = link.server().path_event_next();
      return event && event->kind == PathEvent::PeerAddressMigrated;
    }));
    EXPECT_EQ(link.server().active_path_stats()->peer_addr, link.mapped_address);
  }
  ASSERT_TRUE(link.run_until(advance));
  EXPECT_TRUE(up.is_intact() && down.is_intact());
}

TEST(Transfer, APacketCopiedFromAnotherAddressLeadsTheServerAwayOnlyForAWhile) {
  TestLink link;
  ASSERT_TRUE(link.handshake());
  ++link.mapped_address.port;
  // The server sees one genuine packet from a different port. The port is then put back, so what
  // the client sends next comes from its old address.
  ASSERT_TRUE(link.inject(link.client(), {corvel_wire::frame::Ping{}}));
  --link.mapped_address.port;

  std::size_t sent_there = 0;
  link.filter = [&](bool, TestLink::Datagram& datagram) {
    // Counts what crosses the link while the server holds another address than the client's to be
    // the active one.
    if (link.server().active_path_stats()->peer_addr != link.mapped_address)
      sent_there += datagram.size();
    return true;
  };
  Transfer transfer(3, 100'000);
  EXPECT_TRUE(download(link, transfer));
  // At least one byte shows that the server was led away at all. The upper bound follows QUIC's
  // rule that an address not yet validated gets at most three times what came from it.
  EXPECT_THAT(sent_there, ::testing::AllOf(Ge(1), Le(3 * 42)));
}

TEST(Transfer, AnAddressThatCannotBeChallengedAgainLocksNobodyOut) {
  TestLink link;
  ASSERT_TRUE(link.handshake());
  // Three times this datagram is one full challenge, and less than another takes.
  std::vector<std::uint8_t> ping(421);
  // Type 1 is a PING frame, and the zeros after it are PADDING, so the payload is valid and of the
  // chosen size.
  ping[0] = 1;
  ++link.mapped_address.port;
  ASSERT_TRUE(link.inject(link.client(), ping));
  // The client goes on from yet another port, which the server has to accept although it may be
  // unable to challenge the one before.
  ++link.mapped_address.port;
  Transfer transfer(2, 100'000);
  EXPECT_TRUE(link.run_until([&] { return transfer.advance(link.client(), link.server()); }));
}

// ---- Datagrams ----

struct Collector final : DatagramReceiver {
  void on_datagram(WritableBytes payload) override {
    // The payload is only a view, so its bytes are copied for the comparison later.
    payloads.emplace_back(payload.begin(), payload.end());
  }
  std::vector<std::vector<std::uint8_t>> payloads;
};

TEST(Datagrams, ArriveInOrderAtAReceiverOrInTheQueue) {
  TestLink link;
  // Before the handshake a datagram is refused and not queued.
  EXPECT_EQ(link.client().dgram_send({}), fail(Error::InvalidState));
  ASSERT_TRUE(link.handshake());
  Collector collector;
  // Only the server gets a receiver, so the same payloads test direct delivery there and the queue
  // at the client.
  link.server().set_datagram_receiver(&collector);

  const std::size_t largest = link.client().dgram_max_writable_len().value();
  EXPECT_EQ(largest, 1350 - 21 - 20 - 3);
  std::vector<std::vector<std::uint8_t>> payloads;
  for (std::size_t size :
       {largest, std::size_t{0}, std::size_t{1}, std::size_t{700}, std::size_t{700}, largest}) {
    // Each payload is filled with its own index, so the two of 700 bytes differ and a swap would
    // show.
    const Bytes payload = payloads.emplace_back(size, payloads.size());
    for (Connection* end : {&link.client(), &link.server()}) {
      // Sent in two parts that must arrive as one. For size 0 both are empty, and for size 1 the
      // first is.
      ASSERT_TRUE(end->dgram_send(payload.first(size / 2), payload.subspan(size / 2)));
    }
  }
  // payloads[2] has one byte, so together they are just one byte over the largest size.
  EXPECT_EQ(link.client().dgram_send(payloads[0], payloads[2]), fail(Error::BufferTooShort));
  link.run_for(1s);

  EXPECT_EQ(collector.payloads, payloads);
  for (const auto& payload : payloads)
    EXPECT_TRUE(std::ranges::equal(link.client().dgram_recv().value(), payload));
  EXPECT_FALSE(link.client().dgram_recv());
}

TEST(Datagrams, AFullQueueRefusesWhatIsSentAndDropsTheOldestReceived) {
  // The received queue holds 2 and the sending queue 3. So a fourth send is refused, and of the
  // three that arrive the first, with value 0, makes room and 1 is read next.
  TestLink link = link_with([](Config& config) { config.enable_dgram(true, 2, 3); });
  ASSERT_TRUE(link.handshake());
  for (std::uint8_t i = 0; i < 3; ++i) ASSERT_TRUE(link.client().dgram_send({&i, 1}));
  EXPECT_EQ(link.client().dgram_send({}), fail(Error::Done));
  link.run_for(1s);
  EXPECT_EQ(link.server().stats().datagrams_displaced, 1);
  EXPECT_EQ(link.server().dgram_recv().value()[0], 1);
}

TEST(Datagrams, AreNotSentAgainAndTakeTurnsWithStreams) {
  TestLink link;
  ASSERT_TRUE(link.handshake());
  link.conditions.loss = 0.1;
  const std::vector<std::uint8_t> payload(1200);
  for (int i = 0; i < 500; ++i) ASSERT_TRUE(link.server().dgram_send(payload));
  Transfer transfer(3, 100'000);
  ASSERT_TRUE(download(link, transfer));
  // The transfer needs some 80 packets, so taking turns lets about as many datagrams out
  // meanwhile. Far more would mean that datagrams went first and the stream had to wait.
  EXPECT_THAT(link.server().stats().datagrams_sent, ::testing::AllOf(Ge(80), Le(300)));

  link.run_for(30s);
  const Statistics& sender = link.server().stats();
  EXPECT_EQ(sender.datagrams_sent, 500);
  // With a tenth of the packets lost, receiving all 500 would mean that some were sent again.
  EXPECT_LT(link.client().stats().datagrams_received, 500);
  // The sum may exceed 500, because a datagram declared lost can still arrive.
  EXPECT_GE(link.client().stats().datagrams_received + sender.datagrams_lost, 500);
}

TEST(Batches, PacketsOfNearlyOneSizeLeaveTogether) {
  // The window must hold the whole batch, or it would end the batch before the size limit does.
  TestLink link =
      link_with([](Config& config) { config.recovery.initial_congestion_window_packets = 100; });
  ASSERT_TRUE(link.handshake());
  // The first packet is longer by an acknowledgement.
  ASSERT_TRUE(link.inject(link.server(), {corvel_wire::frame::Ping{}}));
  for (int i = 0; i < 60; ++i)
    ASSERT_TRUE(link.client().dgram_send(std::vector<std::uint8_t>(1280)));

  std::vector<std::uint8_t> out(100'000);
  const Outgoing first = link.client().send_batch(out, link.now()).value();
  // The size limit decides here, not the supply: at around 1300 bytes about 50 segments fit, and
  // 60 datagrams are queued.
  EXPECT_EQ(first.count(), (65535 - 48) / first.segment_size);
  for (std::size_t i = 0; i < first.count(); ++i) {
    // The packets lie back to back, each starting at a multiple of the segment size.
    ASSERT_TRUE(
        link.deliver(true, WritableBytes(out).subspan(i * first.segment_size, first.segment_size)));
  }
  EXPECT_EQ(link.server().dgram_recv_queue_len(), first.count());
  // Some of the 60 datagrams are left over, enough to fill a batch that is limited to 4 packets.
  EXPECT_EQ(link.client().send_batch(out, link.now(), 4)->count(), 4);
}

#if __has_feature(address_sanitizer)
TEST(Batches, OnceUnderWayNothingIsAllocated) {
  // Static because the hooks are plain function pointers, and a lambda that captures cannot become
  // one.
  static std::size_t allocations = 0;
  __sanitizer_install_malloc_and_free_hooks(
      [](const volatile void*, std::size_t) { ++allocations; }, [](const volatile void*) {});
  for (const char* controller : {"cubic", "bbr2"}) {
    TestLink link =
        link_with([&](Config& config) { ASSERT_TRUE(config.set_cc_algorithm_name(controller)); });
    ASSERT_TRUE(link.handshake());
    std::vector<std::uint8_t> data(40'000);
    auto run = [&](int rounds) {
      for (int round = 0; round < rounds; ++round) {
        for (int i = 0; i < 20; ++i)
          std::ignore = link.server().dgram_send(Bytes(data).first(1280));
        std::ignore = link.client().stream_send(0, data, false);
        link.exchange();
        // Empties the datagram queue first and then the stream. Reading into the buffer that is
        // also sent does no harm, since its content is not checked.
        while (link.client().dgram_recv() || link.server().stream_recv(0, data)) {
        }
      }
      return link.client().stats().packets_received + link.server().stats().packets_received;
    };
    // The declarators are evaluated from left to right, so the first 200 rounds warm up the
    // buffers before the allocations are noted. Swapping the two would count the warm-up.
    const std::size_t packets_before = run(200), allocations_before = allocations;
    const std::size_t packets = run(200) - packets_before;
    EXPECT_EQ(allocations - allocations_before, 0) << controller;
    // Guards against an empty success: without traffic there would be no allocations either.
    EXPECT_GT(packets, 5000) << controller;
  }
}
#endif

// ---- The path's MTU ----

TestLink discovering_link() {
  return link_with([](Config& config) {
    config.pmtu_discovery = true;
    // How long a settled size is kept before larger ones are tried again, which sets the waiting
    // times in the tests below.
    config.pmtud_raise_interval = 20s;
    config.set_max_send_udp_payload_size(1500);
  });
}

TEST(PathMtu, IsFoundAndFollowedUpAndDown) {
  TestLink link = discovering_link();
  // Up, up to the configured maximum, and then down. The settled size must match exactly, so the
  // search has to go down to single bytes.
  for (std::size_t mtu : {1400, 1500, 1301}) {
    link.conditions.mtu = mtu;
    ASSERT_TRUE(
        link.run_until([&] { return link.client().active_path_stats()->settled_pmtu == mtu; }));
    EXPECT_EQ(link.client().max_send_udp_payload_size(), mtu);
  }
}

TEST(PathMtu, ComesBackAfterASignalTooWeakForTheSmallestProbe) {
  TestLink link = discovering_link();
  ASSERT_TRUE(
      link.run_until([&] { return link.client().active_path_stats()->settled_pmtu == 1452; }));
  // Below 1200, the smallest size that QUIC requires of a path, so full packets are lost while the
  // small datagrams sent below still pass.
  link.conditions.mtu = 1100;
  for (int second = 0; second < 40; ++second) {
    std::ignore = link.client().dgram_send(std::vector<std::uint8_t>(100));
    link.run_for(1s);
  }
  EXPECT_EQ(link.client().max_send_udp_payload_size(), 1200);
  link.conditions.mtu = 1500;
  // 30 seconds leave room for one raise interval of 20 seconds and the search after it.
  EXPECT_TRUE(
      link.run_until([&] { return link.client().active_path_stats()->settled_pmtu == 1500; }, 30s));
}

TEST(PathMtu, NeverFallsBelowWhatIsBeingAcknowledged) {
  TestLink link = discovering_link();
  link.conditions.mtu = 1500;
  ASSERT_TRUE(
      link.run_until([&] { return link.client().active_path_stats()->settled_pmtu == 1500; }));
  link.conditions.mtu = 1450;
  // 1200 rounds of 50ms make 60 seconds, three raise intervals. Packets with 1380 bytes still fit
  // through 1450 and are acknowledged all the while, even though packets of the old size are lost.
  for (int i = 0; i < 1200; ++i) {
    ASSERT_TRUE(link.client().dgram_send(std::vector<std::uint8_t>(1380)));
    link.run_for(50ms);
  }
  // A purged datagram would show that the size had fallen too low to carry it, if only for a
  // moment.
  EXPECT_EQ(link.client().stats().datagrams_purged, 0);
  EXPECT_GE(link.client().max_send_udp_payload_size(), 1400);
}

TEST(PathMtu, DatagramsWaitForTheFirstProbeAndNeverBlockTheQueue) {
  for (std::size_t mtu : {1500, 1250}) {
    TestLink link = discovering_link();
    link.conditions.mtu = mtu;
    // Waits only for the handshake, not for a settled size, so the datagrams are queued while
    // discovery may still be under way.
    ASSERT_TRUE(link.run_until([&] { return link.client().is_established(); }));
    ASSERT_TRUE(link.client().dgram_send(std::vector<std::uint8_t>(1280)));
    ASSERT_TRUE(link.client().dgram_send(std::vector<std::uint8_t>(100)));
    link.run_for(2s);
    // At 1500 both datagrams arrive. At 1250 the one of 1280 bytes can never fit, so it is purged
    // and the small one behind it gets through.
    EXPECT_EQ(link.server().dgram_recv_queue_len(), mtu == 1500 ? 2 : 1);
    EXPECT_EQ(link.client().stats().datagrams_purged, mtu == 1500 ? 0 : 1);
  }
}

}  // namespace
}  // namespace corvel
