// How connections begin and end, and what they make of a peer that breaks the rules.

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <openssl/ssl.h>
#include <sanitizer/allocator_interface.h>

#include "corvel/state.h"
#include "corvel/test_link.h"
#include "events/capture.h"
#include "text/bytes.h"

namespace corvel {
namespace {

using namespace std::chrono_literals;
using corvel_wire::StreamKind;
using ::testing::Contains;
using ::testing::HasSubstr;

const Bytes hello = text::bytes_of("hello");

// Ends stream 2, which only the client can open and write, so a link can pass this check just
// once.
bool carries_data(TestLink& link) {
  return link.client().stream_send(2, hello, true) == hello.size() &&
         link.run_until([&] { return link.server().stream_readable(2); });
}

TEST(Config, CutsNumbersAndRefusesWhatItDoesNotKnow) {
  Config config = Config::create().value();
  config.set_max_idle_timeout(UINT64_MAX);
  config.set_ack_delay_exponent(25);
  config.set_active_connection_id_limit(1);
  config.set_max_send_udp_payload_size(1000);
  // The id limit of 1 is missing here because it is raised to the default, which the comparison
  // takes from TransportParams. The idle timeout is cut to the largest number a QUIC varint can
  // hold.
  EXPECT_EQ(config.local_transport_params(),
            (TransportParams{.max_idle_timeout = (1ull << 62) - 1, .ack_delay_exponent = 20}));
  EXPECT_EQ(config.max_send_udp_payload_size(), 1200);

  EXPECT_EQ(Config::create(4).error(), Error::UnknownVersion);
  EXPECT_EQ(config.set_cc_algorithm_name("Cubic"), fail(Error::CongestionControl));
  EXPECT_EQ(config.set_application_protos({""}), fail(Error::TlsFail));
  EXPECT_EQ(config.load_cert_chain_from_pem_file("/nonexistent"), fail(Error::TlsFail));
  // The explicit length keeps the zero byte inside the name; a plain literal would end at "a".
  EXPECT_EQ(Connection::connect(config, std::string("a\0b", 3), {}, {}, {}).error(),
            Error::TlsFail);
}

// ---- The handshake ----

TEST(Handshake, TakesOneRoundTripInFullDatagrams) {
  TestLink link;
  link.filter = [](bool to_server, TestLink::Datagram& datagram) {
    const bool is_initial = Header::from_bytes(datagram, 20)->type == PacketType::Initial;
    // Only the client's Initial datagrams must be filled up to 1200 bytes. The filter returns true
    // in every case, so it watches without dropping anything.
    EXPECT_TRUE(!is_initial || !to_server || datagram.size() >= 1200);
    return true;
  };
  const Instant start = link.now();
  EXPECT_EQ(link.client().max_send_udp_payload_size(), 1200);
  ASSERT_TRUE(link.run_until([&] { return link.client().is_established(); }));
  EXPECT_EQ(link.now() - start, 20ms);
  EXPECT_EQ(link.client().application_proto(), "h3");
  EXPECT_EQ(link.client().max_send_udp_payload_size(), 1350);
  EXPECT_EQ(link.client().max_release_into_future(), 2500us);
}

TEST(Handshake, SurvivesTheLossOfAnyOfItsDatagrams) {
  // The bits of `lost` stand for the first eight datagrams in either direction, lowest bit first.
  // The value 5, binary 101, drops the first and the third. Once the bits are used up, all pass.
  // Every third pattern also goes through a Retry.
  for (unsigned lost = 0; lost < 256; ++lost) {
    if (std::popcount(lost) > 5) continue;  // the idle timeout would come first
    TestLink link;
    link.requires_retry = lost % 3 == 0;
    link.filter = [bits = lost](bool, auto&) mutable {
      return !(std::exchange(bits, bits >> 1) & 1);
    };
    ASSERT_TRUE(link.handshake() && carries_data(link)) << lost;
  }
}

// The client is established before its last flight has reached the server, which cannot read
// stream 0 without it. Probe intervals grow during an outage, so after 7 s the next one could be
// seconds away. The bound of 1 s shows that the wait does not grow that far.
TEST(Handshake, ItsLastStepIsRepeatedSoonAfterAnOutage) {
  TestLink link;
  ASSERT_TRUE(link.run_until([&] { return link.client().is_established(); }));
  ASSERT_TRUE(link.client().stream_send(0, hello, true));
  link.conditions.loss = 1;
  link.run_for(7s);
  link.conditions.loss = 0;
  const Instant start = link.now();
  ASSERT_TRUE(link.run_until([&] { return link.server().stream_readable(0); }));
  EXPECT_LT(link.now() - start, 1s);
}

TEST(Handshake, FollowsVersionNegotiationAndThenARetry) {
  // The client opens with a version that the server does not speak, so it must start again with
  // one from the server's list, and then once more with the Retry's token.
  TestLink link(test_config(false, 0x1a2a3a4a));
  link.requires_retry = true;
  ASSERT_TRUE(link.handshake() && carries_data(link));
  EXPECT_TRUE(link.client().peer_transport_params()->retry_source_connection_id);
}

TEST(Handshake, EndsAtOnceWhenNoVersionIsShared) {
  TestLink link(test_config(false, 0x1a2a3a4a));
  link.filter = [](bool to_server, TestLink::Datagram& datagram) {
    // A Version Negotiation packet ends with its list of versions, so this alters the last version
    // offered. The client then finds none that it speaks and has to give up within one round trip.
    if (!to_server) datagram.back() = 2;
    return true;
  };
  ASSERT_TRUE(link.run_until([&] { return link.client().is_closed(); }, 20ms));
  EXPECT_EQ(link.client().local_error()->error_code, 0x0a);
}

// A Retry is protected only by a key that the standard publishes, so the client follows the forged
// one. The deception shows later: the server's transport parameters do not name the Retry's source
// id, and the client closes with TRANSPORT_PARAMETER_ERROR, 0x08.
TEST(Handshake, ARetryThatTheServerDidNotSendIsNoticed) {
  TestLink link;
  TestLink::Datagram forged(200);
  const Header initial{.version = 1,
                       .dcid = link.client().destination_id().bytes(),
                       .scid = link.client().source_id().bytes()};
  forged.resize(retry(initial, ConnectionId::random(), hello, forged).value());
  ASSERT_TRUE(link.deliver(false, forged));
  ASSERT_TRUE(link.run_until([&] { return link.client().local_error().has_value(); }));
  EXPECT_EQ(link.client().local_error()->error_code, 0x08);
}

TEST(Handshake, AnUntrustedCertificateEndsItWithTheAlertOnBothSides) {
  Config config = test_config(false);
  config.verify_peer(true);
  TestLink link(config);
  ASSERT_TRUE(
      link.run_until([&] { return link.client().is_closed() && link.server().is_closed(); }));
  EXPECT_FALSE(link.client().is_established());
  // TLS alerts travel as QUIC error codes from 0x100 on, with the alert number added.
  EXPECT_EQ(link.client().local_error(), ConnectionError{.error_code = 0x100 + SSL_AD_UNKNOWN_CA});
  EXPECT_EQ(link.server().peer_error(), link.client().local_error());
}

TEST(Handshake, TheClientsOrderChoosesTheProtocol) {
  Config client = test_config(false), server = test_config(true);
  ASSERT_TRUE(client.set_application_protos({"none", "h3", "hq"}) &&
              server.set_application_protos({"hq", "h3"}));
  TestLink link(client, server);
  ASSERT_TRUE(link.handshake());
  // The server's own order would have given "hq". The client's first choice, "none", is passed
  // over because the server lacks it.
  EXPECT_EQ(link.server().application_proto(), "h3");

  ASSERT_TRUE(server.set_application_protos({"other"}));
  TestLink refused(client, server);
  ASSERT_TRUE(refused.run_until([&] { return refused.client().is_draining(); }));
  EXPECT_EQ(refused.client().peer_error()->error_code, 0x100 + SSL_AD_NO_APPLICATION_PROTOCOL);
}

TEST(Handshake, AServerSendsThreeTimesWhatItGotAndNoMore) {
  TestLink link;
  std::size_t received = 0, sent = 0;
  // Lets through the client's first datagram alone and counts what the server sends before
  // dropping it. The exchange yields 0 only the first time, and it is not reached for datagrams to
  // the client.
  link.filter = [&](bool to_server, TestLink::Datagram& datagram) {
    if (!to_server) sent += datagram.size();
    return to_server && std::exchange(received, datagram.size()) == 0;
  };
  link.run_for(30s);
  // The one datagram received has 1200 bytes, and until the client's address is validated the
  // server may send three times that, however often its timers fire in the 30 s.
  EXPECT_EQ(sent, 3600);
  EXPECT_EQ(link.server().stats().amplification_limited, 1);
}

TEST(Handshake, AClientsFirstIdHasAtLeastEightBytes) {
  auto connect = [](std::size_t size) {
    return Connection::connect(test_config(false), "", {}, {}, {}, ConnectionId::random(size));
  };
  EXPECT_EQ(connect(7).error(), Error::InvalidDcidInitialization);
  EXPECT_EQ(connect(8)->destination_id().size(), 8);
}

enum class EarlyData { accepted, after_retry, rejected };
class Resumption : public ::testing::TestWithParam<EarlyData> {};

// The first link only earns a session ticket, which the second resumes from. Whether the server
// takes the early data, asks for a Retry or rejects it, the application must see the same five
// bytes once.
TEST_P(Resumption, DataSentBeforeTheHandshakeArrives) {
  Config client = test_config(false), server = test_config(true);
  client.enable_early_data();
  server.enable_early_data();
  TestLink first(client, server);
  ASSERT_TRUE(first.handshake());

  // The rejecting server has a fresh configuration on which early data was not enabled.
  TestLink link(client, GetParam() == EarlyData::rejected ? test_config(true) : server);
  link.requires_retry = GetParam() == EarlyData::after_retry;
  ASSERT_TRUE(link.client().set_session(first.client().session()));
  // Sends the first flight without letting time pass, so the client has begun but has no answer
  // yet. From here on a session can no longer be set.
  link.run_for(0ms);
  ASSERT_TRUE(link.client().is_in_early_data());
  EXPECT_EQ(link.client().set_session(first.client().session()), fail(Error::InvalidState));
  ASSERT_EQ(link.client().stream_send(0, hello, true), hello.size());

  ASSERT_TRUE(
      link.run_until([&] { return link.has_server() && link.server().stream_readable(0); }));
  // Accepted early data is readable before the server has finished the handshake. Rejected data
  // has to be sent again under the final keys, so it shows up only afterwards.
  EXPECT_EQ(link.server().is_established(), GetParam() == EarlyData::rejected);
  ASSERT_TRUE(link.handshake());
  EXPECT_EQ(link.client().is_resumed(), GetParam() != EarlyData::rejected);
  EXPECT_EQ(link.server().stream_discard(0, 100), (StreamRead{hello.size(), true}));
}

INSTANTIATE_TEST_SUITE_P(, Resumption,
                         ::testing::Values(EarlyData::accepted, EarlyData::after_retry,
                                           EarlyData::rejected));

TEST(ZeroRtt, DataThatOvertakesTheFirstPacketWaitsForItsKey) {
  Config client = test_config(false), server = test_config(true);
  client.enable_early_data();
  server.enable_early_data();
  TestLink first(client, server);
  ASSERT_TRUE(first.handshake());

  TestLink link(client, server);
  ASSERT_TRUE(link.client().set_session(first.client().session()));
  std::vector<TestLink::Datagram> sent;
  for (int i = 0; i < 13; ++i) {
    ASSERT_TRUE(i == 0 || link.client().dgram_send(hello));
    auto& datagram = sent.emplace_back(1200);
    datagram.resize(link.client().send_on_path(datagram, link.now())->size);
  }
  // Moves the last ten to the front: the order becomes 3 to 12, then 0, 1, 2. Datagram 0 opens the
  // handshake and brings what is needed for the early data keys, so ten packets have to be kept
  // until it comes.
  std::ranges::rotate(sent, sent.end() - 10);  // ten fit

  const RecvInfo info{TestLink::client_address, TestLink::server_address};
  auto accepted = Connection::accept(server, ConnectionId::random(), info.to, info.from).value();
  for (auto& datagram : sent) ASSERT_TRUE(accepted.recv(datagram, info, link.now()));
  // All but datagram 0 carried a message, 13 - 1 = 12, and none was dropped.
  EXPECT_EQ(accepted.dgram_recv_queue_len(), 12);
}

// ---- The end ----

TEST(Close, ReachesThePeerAlsoThroughAFullWindow) {
  TestLink link;
  ASSERT_TRUE(link.handshake());
  // Queues messages until one is refused. The run of 0 ms then sends as much as the congestion
  // window allows, so the close finds it full.
  while (link.client().dgram_send(std::vector<std::uint8_t>(1300))) {
  }
  link.run_for(0ms);
  ASSERT_TRUE(link.client().close(true, 0x100, std::string(2000, 'x')));
  EXPECT_EQ(link.client().close(true, 0x100, ""), fail(Error::Done));

  ASSERT_TRUE(link.run_until([&] { return link.server().is_draining(); }, 10ms));
  EXPECT_TRUE(link.server().peer_error()->is_app);
  // The reason of 2000 bytes does not fit into one datagram, so it arrives cut, but with at least
  // 1200 bytes left.
  EXPECT_THAT(link.server().peer_error()->reason, HasSubstr(std::string(1200, 'x')));
  ASSERT_TRUE(
      link.run_until([&] { return link.client().is_closed() && link.server().is_closed(); }, 1s));
  EXPECT_FALSE(link.server().is_timed_out());
  EXPECT_EQ(link.server().timeout_instant(), std::nullopt);
}

// The client closes before its last handshake flight has gone out. The server needs that flight to
// open packets of the application epoch, so the close must travel with it to be understood within
// 10 ms.
TEST(Close, RightAfterTheHandshakeTakesItsEndAlong) {
  TestLink link;
  ASSERT_TRUE(link.run_until([&] { return link.client().is_established(); }));
  ASSERT_TRUE(link.client().close(true, 7, "bye"));
  ASSERT_TRUE(link.run_until([&] { return link.server().is_draining(); }, 10ms));
  EXPECT_EQ(link.server().peer_error(), (ConnectionError{true, 7, "bye"}));
}

TEST(Close, DuringTheHandshakeTellsNothingOfTheApplication) {
  TestLink link;
  ASSERT_TRUE(link.run_until([&] { return link.has_server(); }));
  ASSERT_TRUE(link.server().close(true, 7, "secret"));
  ASSERT_TRUE(link.run_until([&] { return link.client().is_draining(); }, 10ms));
  // The application's code and reason are replaced by the plain APPLICATION_ERROR, 0x0c, with an
  // empty reason, because the handshake is not yet complete.
  EXPECT_EQ(link.client().peer_error(), ConnectionError{.error_code = 0x0c});
}

TEST(Close, BeforeAnythingHasArrivedIsImmediate) {
  TestLink link;
  ASSERT_TRUE(link.client().close(true, 7, ""));
  EXPECT_TRUE(link.client().is_closed());
}

TEST(IdleTimeout, IsTheShorterOfThoseThatAreSetButThreeProbeTimeoutsAtLeast) {
  const std::tuple<std::uint64_t, std::uint64_t, Duration> cases[] = {
      {30'000, 10'000, 10s}, {0, 30'000, 30s}, {30'000, 0, 30s}, {UINT64_MAX, 5'000, 5s}};
  // A value of 0 sets no timeout, so the other side's counts alone. UINT64_MAX is cut to the
  // largest allowed number and loses to the 5 s.
  for (auto [of_client, of_server, expected] : cases) {
    Config client = test_config(false), server = test_config(true);
    client.set_max_idle_timeout(of_client);
    server.set_max_idle_timeout(of_server);
    TestLink link(client, server);
    ASSERT_TRUE(link.handshake());
    link.run_for(expected / 2);
    link.client().send_ack_eliciting();
    const Instant start = link.now();
    ASSERT_TRUE(link.run_until([&] { return link.client().is_closed(); }));
    EXPECT_TRUE(link.client().is_timed_out());
    // The packet sent at `start` is answered one round trip later, and that arrival restarts the
    // timer. In the first case the client closes 10 s + 20 ms after `start`, although it had
    // already been idle for 5 s.
    EXPECT_EQ(link.now() - start, expected + 20ms);
  }

  // A timeout of 1 ms is shorter than the round trip of 20 ms. The handshake can succeed only
  // because the probe timeout sets a lower bound.
  Config hasty = test_config(false);
  hasty.set_max_idle_timeout(1);
  TestLink link(hasty);
  EXPECT_TRUE(link.handshake());
}

TEST(StatelessReset, IsKnownByItsTokenFromTwentyOneBytesOn) {
  Config server = test_config(true);
  server.stateless_reset_key = StatelessResetKey{{1, 2, 3}};
  for (auto [size, is_genuine] : {std::pair{20, true}, {21, true}, {100, true}, {100, false}}) {
    TestLink link(test_config(false), server);
    ASSERT_TRUE(link.handshake());
    TestLink::Datagram reset(size, 0x41);
    // The token fills the last 16 bytes, and the 0x41 before it makes the datagram look like a
    // packet with a short header. For the case that is not genuine, one bit of the token is
    // flipped below.
    std::ranges::copy(server.stateless_reset_key->derive_token(link.server().source_id()),
                      reset.end() - 16);
    reset.back() ^= !is_genuine;
    ASSERT_TRUE(link.deliver(false, reset));
    EXPECT_EQ(link.client().is_draining(), is_genuine && size > 20) << size;
  }
}

// ---- Keys and ids ----

TEST(KeyUpdate, PacketsOfTheOldPhaseStillOpenAndTheNextUpdateWaits) {
  TestLink link;
  EXPECT_EQ(link.client().initiate_key_update(), fail(Error::Done));
  ASSERT_TRUE(link.handshake() && carries_data(link));
  link.run_for(100ms);

  // Takes a packet out of the client under the old keys and holds it back. It is delivered only
  // after the server has followed the update, so the server must still have the old keys to open
  // it.
  TestLink::Datagram late(1500);
  ASSERT_TRUE(link.client().dgram_send(hello));
  late.resize(link.client().send_on_path(late, link.now())->size);
  ASSERT_TRUE(link.client().initiate_key_update());
  link.client().send_ack_eliciting();
  link.run_for(20ms);
  ASSERT_TRUE(link.deliver(true, late));
  EXPECT_EQ(link.server().dgram_recv_queue_len(), 1);
  EXPECT_EQ(link.server().stats().key_updates, 1);

  // The old keys are still being kept for late packets, so another update has to wait. A second
  // later it is allowed.
  EXPECT_EQ(link.client().initiate_key_update(), fail(Error::Done));
  link.run_for(1s);
  EXPECT_TRUE(link.client().initiate_key_update());
}

TEST(KeyUpdate, ASecondOneBeforeTheFirstIsAnsweredIsAnError) {
  TestLink link;
  ASSERT_TRUE(link.handshake());
  KeyPhases& phases = ConnectionState::of(link.client()).key_phases;
  // The client's own rules would forbid the second update, so its state is fed a sealed packet, an
  // acknowledgement far beyond any number sent, and a timeout at the end of time. The server
  // accepts the first change of phase and refuses the next, since its reply to the first is not
  // acknowledged.
  for (const Result<> expected : {Result<>(), Result<>(fail(Error::KeyUpdate))}) {
    // The client is led to believe that it may.
    phases.on_packet_sealed(0);
    phases.on_ack(1000);
    phases.on_timeout(never);
    ASSERT_TRUE(phases.initiate());
    EXPECT_EQ(link.inject(link.client(), {frame::Ping{}}), expected);
  }
}

TEST(KeyUpdate, AKeyThatCannotBeReplacedEndsTheConnectionAtItsLimit) {
  TestLink link;
  ASSERT_TRUE(link.handshake() && carries_data(link));
  link.run_for(100ms);
  ASSERT_TRUE(link.client().initiate_key_update());
  // With nothing coming back, the update is never acknowledged and no further one may begin, so
  // the client is stuck with its present key.
  link.filter = [](bool to_server, auto&) { return to_server; };
  KeyPhases& phases = ConnectionState::of(link.client()).key_phases;
  while (phases.packets_sealed() < KeyPhases::confidentiality_limit - 2) phases.on_packet_sealed(0);

  link.client().send_ack_eliciting();
  ASSERT_TRUE(link.run_until([&] { return link.server().is_draining(); }));
  EXPECT_EQ(link.server().peer_error(), ConnectionError{.error_code = 0x0f});
  // Two packets were left under the key. The server's draining shows that the close was sent
  // within them, and the count shows that the limit was not passed.
  EXPECT_EQ(phases.packets_sealed(), KeyPhases::confidentiality_limit);
}

TEST(ConnectionIds, ANewOneTakesThePlaceOfOneThatIsRetired) {
  TestLink link;
  // Some of the frames that announce and retire ids get lost, so the exchange completes only if
  // they are sent again.
  link.conditions.loss = 0.3;
  ASSERT_TRUE(link.handshake());
  const ConnectionId first = link.server().source_id();
  EXPECT_EQ(link.server().scids_left(), 1);
  // The peer holds up to two ids and has one, so sequence 1 fits and a further id is refused. With
  // retirement allowed, sequence 2 is issued while the client is asked to give up 0, which is the
  // id that pop_retired_scid() yields below.
  EXPECT_EQ(link.server().new_scid(ConnectionId::random(), {1}, false), 1);
  EXPECT_EQ(link.server().new_scid(ConnectionId::random(), {2}, false), fail(Error::IdLimit));
  EXPECT_EQ(link.server().new_scid(ConnectionId::random(), {2}, true), 2);

  ASSERT_TRUE(link.run_until([&] { return link.server().pop_retired_scid() == first; }));
  EXPECT_THAT(link.server().source_ids(), Contains(link.client().destination_id()));
  EXPECT_TRUE(link.inject(link.client(), {frame::RetireConnectionId{0}})) << "it may come twice";
  EXPECT_TRUE(carries_data(link));
}

// ---- A peer that breaks the rules ----

TEST(Violations, CloseTheConnectionWithTheirCode) {
  const corvel_wire::Range unsent[] = {{1000, 1001}}, first[] = {{0, 1}};
  const ConnectionId id = ConnectionId::random(), other_id = ConnectionId::random();
  const std::vector<std::uint8_t> many(600);
  // Each case is the content of one packet from the client and the code with which the server must
  // close. Streams 1 and 3 are the server's to open, and on stream 2 it only receives. The reset
  // claims 6 bytes after a stream that ended at 5. Among the ids, one retires beyond its own
  // sequence, two share a sequence, and two more than the first exceed the limit of 2. Of the
  // retirements, 0 names the only id there is and 9 one that was never issued.
  const std::pair<std::vector<Frame>, std::uint64_t> cases[] = {
      {{frame::Stream{0, 1'000'000, hello, false}}, 0x03},
      {{frame::Stream{400, 0, hello, false}}, 0x04},
      {{frame::Stream{3, 0, hello, false}}, 0x05},
      {{frame::Stream{1, 0, hello, false}}, 0x05},
      {{frame::StopSending{2, 0}}, 0x05},
      {{frame::MaxStreamData{2, 0}}, 0x05},
      {{frame::Stream{0, 0, hello, true}, frame::ResetStream{0, 0, 6}}, 0x06},
      {{frame::MaxStreams{StreamKind::uni, (1ull << 60) + 1}}, 0x07},
      {{frame::StreamsBlocked{StreamKind::bidi, (1ull << 60) + 1}}, 0x07},
      {{frame::Ack{1ull << 61, first}}, 0x07},
      {{frame::NewConnectionId{1, 2, id, {}}}, 0x07},
      {{frame::NewConnectionId{1, 0, id, {}}, frame::NewConnectionId{1, 0, other_id, {}}}, 0x07},
      {{frame::NewConnectionId{1, 0, id, {}}, frame::NewConnectionId{2, 0, other_id, {}}}, 0x09},
      {{frame::Ack{0, unsent}}, 0x0a},
      {{frame::RetireConnectionId{0}}, 0x0a},
      {{frame::RetireConnectionId{9}}, 0x0a},
      {{frame::HandshakeDone{}}, 0x0a},
      {{frame::NewToken{hello}}, 0x0a},
      {{frame::Datagram{hello}}, 0x0a},
      {{}, 0x0a},
      {{frame::Crypto{65'000, many}}, 0x0d},
  };
  Config server = test_config(true);
  // Without this, the DATAGRAM frame in the table would be allowed.
  server.enable_dgram(false, 0, 0);
  for (const auto& [frames, code] : cases) {
    // The case without frames needs its own label, as back() on an empty vector is undefined.
    SCOPED_TRACE(frames.empty() ? "no frame" : corvel_wire::frame_text(frames.back()));
    TestLink link(test_config(false), server);
    ASSERT_TRUE(link.handshake());
    EXPECT_FALSE(link.inject(link.client(), frames));
    ASSERT_TRUE(link.run_until([&] { return link.client().is_draining(); }));
    EXPECT_EQ(link.client().peer_error(), ConnectionError{.error_code = code});
  }
}

// None of the server's packets arrive, yet the client claims them all. A sender can find this out
// by leaving out a packet number now and then: an honest peer never acknowledges it. The server
// has 100 rounds to catch the claim.
TEST(Violations, AcknowledgingAllThatCouldHaveBeenSentIsFoundOut) {
  TestLink link;
  ASSERT_TRUE(link.handshake());
  link.conditions.loss = 1;
  Result<> result;
  for (int round = 0; round < 100 && result; ++round) {
    ASSERT_TRUE(link.server().dgram_send(hello));
    link.run_for(1ms);
    // The end of a range is exclusive, hence the + 1 to include the largest number sent.
    const corvel_wire::Range all[] = {
        {0, *ConnectionState::of(link.server()).spaces[Epoch::Application].largest_sent + 1}};
    result = link.inject(link.client(), {frame::Ack{0, all}});
  }
  EXPECT_EQ(result, fail(Error::OptimisticAckDetected));
}

#if __has_feature(address_sanitizer)
TEST(Violations, APeerThatAsksAndNeverAcknowledgesFillsNoMemory) {
  TestLink link;
  ASSERT_TRUE(link.handshake());
  link.conditions.loss = 1;
  auto pester = [&](int times) {
    for (int i = 0; i < times; ++i) {
      EXPECT_TRUE(link.inject(link.client(), {frame::PathChallenge{}}));
      link.run_for(1us);
    }
    return __sanitizer_get_current_allocated_bytes();
  };
  // The first 2000 challenges let buffers grow to their lasting size. The next 6000 may add less
  // than 10,000 bytes, under two for each, so nothing can be stored per challenge.
  const std::size_t before = pester(2000);
  EXPECT_LT(pester(6000), before + 10'000);
}
#endif

TEST(Violations, APeerThatIsSilentIsNotRememberedForEver) {
  Config config = test_config(false);
  // This keeps the congestion window from stopping the sender before it has used up its records.
  config.set_cc_algorithm_name("cwnd_max").value();
  TestLink link(config);
  ASSERT_TRUE(link.handshake());
  link.conditions.loss = 1;
  constexpr std::size_t limit = corvel_recovery::Recovery::max_records;
  // Sends one datagram more than there are records for, with none acknowledged. The oldest must be
  // given up as lost to make room, which the count of lost datagrams shows.
  for (std::size_t i = 0; i <= limit; ++i) {
    ASSERT_TRUE(link.client().dgram_send(hello));
    link.run_for(1us);
  }
  EXPECT_GE(link.client().stats().datagrams_lost, limit - 100);
}

TEST(Violations, CopiesAndStrangersChangeNothing) {
  TestLink link;
  ASSERT_TRUE(link.handshake());
  TestLink::Datagram packet(1500);
  ASSERT_TRUE(link.server().dgram_send(hello));
  packet.resize(link.server().send_on_path(packet, link.now())->size);
  // Each delivery gets a fresh copy, so recv() sees the same bytes all four times.
  auto deliver_from = [&](const ip::SocketAddress& from) {
    TestLink::Datagram copy = packet;
    EXPECT_TRUE(link.client().recv(copy, {from, TestLink::client_address}, link.now()));
    return link.client().dgram_recv_queue_len();
  };
  // The packet is genuine but comes from an address the client does not know, so it is ignored. It
  // must not count as received either, or the real delivery that follows would be taken for a
  // duplicate.
  EXPECT_EQ(deliver_from({{192, 0, 2, 9}, 443}), 0);
  EXPECT_EQ(deliver_from(TestLink::server_address), 1);
  EXPECT_EQ(deliver_from(TestLink::server_address), 1);
  // Also when it is too old to be remembered.
  for (int i = 0; i < 200; ++i) ASSERT_TRUE(link.inject(link.server(), {frame::Ping{}}));
  EXPECT_EQ(deliver_from(TestLink::server_address), 1);
}

TEST(Log, FollowsPacketsAndFramesAndHidesTheResetToken) {
  // Has to exist before the link, or the lines about the first Initial packet would be missed.
  events::Capture log("corvel");
  Config server = test_config(true);
  // With a key the server announces a reset token in its transport parameters, so there is one for
  // the log to hide.
  server.stateless_reset_key.emplace();
  TestLink link(test_config(false), server);
  ASSERT_TRUE(link.handshake() && carries_data(link));
  const std::string id = link.client().trace_id();
  for (const std::string& part :
       {id + " tx pkt Initial version=1 dcid=", id + " tx frm STREAM id=2 off=0 len=5 fin=true",
        id + " rx frm HANDSHAKE_DONE", id + " dropped epoch 1 state",
        std::string("stateless_reset_token: Some(REDACTED)"),
        id + " connection established: proto=h3 cipher="}) {
    EXPECT_THAT(log.lines(), Contains(HasSubstr(part)));
  }
}

}  // namespace
}  // namespace corvel
