/*
 * Runs connect_with_config() against peers that stay silent, are absent, refuse the handshake or
 * send garbage, and against a real HTTP/3 server. The tests look at what a caller can observe: the
 * kind and text of the error, the time taken, the metrics, the log lines and the final report. The
 * last tests need no connection and check the packet router, the metric labels and the flow ids by
 * themselves. Metrics are global to the process, so the tests of counters compare with the value
 * from before.
 */
#include "corvel_async/connect.h"

#include <gmock/gmock.h>
#include <netinet/in.h>

#include "async/socket.h"
#include "async/testing.h"
#include "corvel_async/driver_metrics.h"
#include "corvel_async/h3_controller.h"
#include "corvel_async/router.h"
#include "events/capture.h"
#include "http3_testing/client.h"
#include "http3_testing/test_server.h"
#include "platform/socket_options.h"
#include "platform/temporary_network.h"

namespace corvel_async {
namespace {

using namespace std::chrono_literals;
using http3_testing::authority;
using http3_testing::loopback_socket;
using http3_testing::TestServer;
using testing::EndsWith;
using testing::HasSubstr;

// Only the driver of the H3 pair is kept, so these connections have no controller that could send
// requests.
async::Task<error::IoResult<QuicConnection>> attempt(ip::SocketAddress peer,
                                                     ConnectionParams params = {}) {
  return connect_with_config(loopback_socket(peer), "localhost", std::move(params),
                             H3Controller::create().driver);
}

ip::SocketAddress address_of(async::UdpSocket& socket) {
  return async::local_address(socket.descriptor()).value();
}

class FailingHook : public ConnectionHook {
  error::Result<std::shared_ptr<ssl_ctx_st>> create_custom_ssl_context_builder() override {
    return std::unexpected("no key");
  }
};

ASYNC_TEST_ON_THREADS(Connect, BadParametersSendNothing) {
  async::UdpSocket peer = loopback_socket();
  TlsCertificatePaths good{authority().file("client.crt"), authority().file("client.key")};
  // The third case fails latest, in create_connection(), when the connection exists already and
  // set_session() refuses the three bytes.
  const std::pair<ConnectionParams, std::string> cases[] = {
      {{.hook = std::make_shared<FailingHook>(), .tls_cert = good}, "no key"},
      {{.settings = {.cc_algorithm = "fast"}}, "CongestionControl"},
      {{.session = {1, 2, 3}}, "CryptoFail"}};
  for (const auto& [params, text] : cases)
    EXPECT_EQ((co_await attempt(address_of(peer), params)).error().to_text(), text);
  std::uint8_t byte[1];
  // Nothing is waiting at the peer, so the failures came before the first datagram was sent.
  EXPECT_FALSE(peer.try_receive(byte));
}

ASYNC_TEST(Connect, ASilentPeerTimesOutAndItsRequestsAreAnswered) {
  async::UdpSocket peer = loopback_socket();
  auto client = H3Controller::create();
  // Queued before there is a connection. The failed attempt destroys the driver, and the request
  // must then get an error instead of waiting for ever.
  auto request = client.controller.send_request({{":method", "GET"}}, false);
  const async::Instant start = async::now();
  auto failed = co_await connect_with_config(loopback_socket(address_of(peer)), "", {},
                                             std::move(client.driver));
  EXPECT_EQ(failed.error().kind(), error::IoKind::timed_out);
  // Forty hex digits are a connection id of 20 bytes. No reason follows, since neither side
  // closed.
  EXPECT_THAT(failed.error().to_text(), testing::MatchesRegex("connection [0-9a-f]{40} timed out"));
  EXPECT_EQ((async::now() - start) / 1s, 56);
  EXPECT_EQ((co_await request->response.head()).error().kind, SendRequestError::ConnectionClose);
  EXPECT_FALSE(client.controller.send_goaway());

  EXPECT_EQ((co_await attempt(address_of(peer), {.settings = {.handshake_timeout = 3s}}))
                .error()
                .to_text(),
            "handshake timeout expired");
  // The 56 seconds of the first attempt and the 3 of this one. The configured limit ends the
  // handshake earlier and has a text of its own.
  EXPECT_EQ((async::now() - start) / 1s, 59);
}

// A client tries many addresses again and again while a server is away.
ASYNC_TEST(Connect, AnAttemptAtAClosedPortLeavesFewLines) {
  events::Capture log("corvel");
  ip::SocketAddress closed;
  {
    // Binding a socket and closing it again yields a port at which nobody listens.
    async::UdpSocket socket = loopback_socket();
    closed = address_of(socket);
  }
  EXPECT_FALSE(co_await attempt(closed, {.settings = {.handshake_timeout = 30s}}));
  auto lines = log.lines();
  std::erase_if(lines, [](const std::string& line) { return line.starts_with("TRACE"); });
  // One line for the start and one for the refusal, however many packets were tried. The pattern
  // leaves out the first letter, which may be either case.
  EXPECT_THAT(lines, testing::ElementsAre(HasSubstr("created unestablished"),
                                          HasSubstr("onnection refused")));
}

async::Task<> connect_through_a_full_interface() {
  // With IP_RECVERR set, Linux reports a packet dropped by the local queue as an error of the send
  // call. The worker must take that as passing: the attempt has to last until its 3 seconds are
  // over and not end with the send error.
  async::UdpSocket peer = loopback_socket(), socket = loopback_socket(address_of(peer));
  // Other systems tell every program that its packets were dropped; this one has to be asked.
  EXPECT_TRUE(platform::set_option(socket.descriptor().get(), IPPROTO_IP, IP_RECVERR, 1));
  auto failed = co_await connect_with_config(std::move(socket), "localhost",
                                             {.settings = {.handshake_timeout = 3s}},
                                             H3Controller::create().driver);
  EXPECT_EQ(failed.error().to_text(), "handshake timeout expired");
}

TEST(Connect, GoesOnWhileTheInterfaceTakesNothing) {
  platform::TemporaryNetwork network;
  if (!network) GTEST_SKIP() << "making a network needs root's rights";
  // A queue of length 0 on the loopback interface drops every packet that is sent.
  network.run("tc qdisc add dev lo root pfifo limit 0");
  async::Runtime({.test_clock = true}).block_on(connect_through_a_full_interface());
}

// Covers both directions of a close. Alert 48 is unknown_ca: the client does not know the
// authority that signed the server's certificate. Alert 120 is no_application_protocol: the server
// does not speak "other". The kind is timed_out even so, and only the text tells the cause.
ASYNC_TEST_ON_THREADS(Connect, AFailedHandshakeSaysWhy) {
  TestServer server(authority());
  auto untrusted = co_await attempt(server.address(), {.settings = {.verify_peer = true}});
  EXPECT_EQ(untrusted.error().kind(), error::IoKind::timed_out);
  EXPECT_THAT(untrusted.error().to_text(),
              EndsWith("timed out: closed by this side with TLS alert 48"));
  auto refused = co_await attempt(server.address(), {.settings = {.alpn = {"other"}}});
  EXPECT_THAT(refused.error().to_text(),
              EndsWith("timed out: closed by the peer with TLS alert 120"));
}

ASYNC_TEST_ON_THREADS(Connect, WhatIsNoQuicIsCountedAndDoesNoHarm) {
  auto& rejected = Metrics::get().rejected_initial_packet_count.with({"failed to parse packet"});
  const std::uint64_t before = rejected.value();
  async::UdpSocket peer = loopback_socket();
  auto connecting = async::spawn("connecting", attempt(address_of(peer)));
  std::vector<std::uint8_t> initial(1500);
  // The client's first packet is received just to learn the address to answer to.
  ip::SocketAddress client = (co_await peer.receive_from(initial))->sender;
  // The first is a short header with an id, which is dropped without being counted.
  for (std::size_t size : {21, 20, 0})
    EXPECT_TRUE(peer.try_send_to(std::vector<std::uint8_t>(size, 0x40), client));
  while (rejected.value() < before + 2) co_await async::sleep(1ms);
  // A byte of 0x40 marks a short header, which needs 1 + 20 bytes with the id. So 21 bytes parse
  // but carry a foreign id, while 20 and 0 bytes are too short and make the two counted.
  EXPECT_EQ(rejected.value(), before + 2);
  // The garbage has not ended the attempt, which still waits for a real answer.
  EXPECT_FALSE(connecting.ended());
}

// Follows a connection from the handshake to its end after the handle is dropped. The gauge of
// connections in memory may fall a little later than the report arrives, so it is polled at the
// end.
ASYNC_TEST_ON_THREADS(Connect, TheEndIsReportedCountedAndLogged) {
  TestServer server(authority());
  events::Capture log("corvel_async");
  auto& closes = Metrics::get().local_h3_conn_close_error_count.with({"H3_NO_ERROR"});
  const std::uint64_t before = closes.value();
  std::optional connection = (co_await attempt(server.address())).value();
  EXPECT_EQ(Metrics::get().connections_in_memory.value(), 1);
  // Taken before the handle goes; the task has its own receiver and still gets the last report.
  auto closed = connection->closed();
  connection.reset();

  ConnectionReport report = co_await std::move(closed);
  // 0x100 is H3_NO_ERROR, sent by this side. The -1 means that no code came from the peer.
  EXPECT_EQ(report.audit_stats.sent_conn_close_application_error_code, 0x100);
  EXPECT_EQ(report.audit_stats.recvd_conn_close_application_error_code, -1);
  EXPECT_GT(report.audit_stats.transport_handshake_duration_us, 0);
  EXPECT_GT(report.connection_stats.as_socket_stats().rtt_us, 0);
  EXPECT_EQ(closes.value(), before + 1);
  EXPECT_THAT(log.lines(),
              testing::Contains(HasSubstr("H3Driver work loop finished without error")));
  while (Metrics::get().connections_in_memory.value() > 0) co_await async::sleep(1ms);
}

// Anybody who can reach the port may send them by the thousand.
TEST(InboundPackets, ThatAreForgedLeaveOneLine) {
  events::Capture log("corvel_async");
  const InboundPacketRouter router(corvel::ConnectionId::random(), /*expensive_metrics=*/false);
  const ip::Address stranger(203, 0, 113, 66);
  for (int i = 0; i < 1000; ++i) {
    // A long header of type Initial: flags, version 1, then the length of the destination id. The
    // id is random each time and so never the router's own, and the zeros up to 1200 bytes give
    // the least size of a client's Initial.
    std::vector<std::uint8_t> initial = {0xc0, 0, 0, 0, 1, corvel::ConnectionId::max_size};
    std::ranges::copy(corvel::ConnectionId::random().bytes(), std::back_inserter(initial));
    initial.resize(1200);
    EXPECT_FALSE(router.admits(initial, stranger));
  }
  // A thousand refusals, yet a single line, so that such traffic cannot fill the log.
  EXPECT_THAT(log.lines(), testing::ElementsAre(HasSubstr("for unknown connection ID")));
}

TEST(Labels, OfCodesAndPeers) {
  EXPECT_EQ(h3_error_label(0x10c), "H3_REQUEST_CANCELLED");
  EXPECT_EQ(h3_error_label(0x110), "H3_VERSION_FALLBACK");
  // HTTP/3 reserves codes of the form 0x1f * N + 0x21, and 0x40 is the one for N = 1.
  EXPECT_EQ(h3_error_label(0x40), "H3_GREASE");
  EXPECT_EQ(h3_error_label(0x21), "H3_UNKNOWN");
  EXPECT_EQ(quic_error_label(0x10), "NO_VIABLE_PATH");
  // QUIC carries a TLS alert as 0x100 plus its number, here alert 0x50, and that range shares one
  // label.
  EXPECT_EQ(quic_error_label(0x150), "CRYPTO_ERROR");
  EXPECT_EQ(quic_error_label(0x12), "QUIC_UNKNOWN");
  // The last octet and the lowest bit of the third are cleared, so neighbouring peers fall under
  // one label.
  EXPECT_EQ(quic_expensive_metrics_ip_reduce({203, 0, 113, 77}).to_text(), "203.0.112.0");
}

TEST(Flows, OfRequests) {
  // An extended CONNECT, one with :protocol, uses its stream id divided by four: 8 / 4 = 2.
  EXPECT_EQ(extract_quarter_stream_id(8, {{":protocol", "p"}, {":method", "CONNECT"}}), 2u);
  // CONNECT-UDP names its flow in a header, and the stream id plays no part. A value that is no
  // number gives no flow.
  EXPECT_EQ(extract_quarter_stream_id(8, {{":method", "CONNECT-UDP"}, {"datagram-flow-id", "42"}}),
            42u);
  EXPECT_FALSE(
      extract_quarter_stream_id(8, {{":method", "CONNECT-UDP"}, {"datagram-flow-id", "abc"}}));
  // Neither a plain CONNECT nor another method with :protocol has a flow; the extended form needs
  // both.
  EXPECT_FALSE(extract_quarter_stream_id(8, {{":method", "CONNECT"}}));
  EXPECT_FALSE(extract_quarter_stream_id(8, {{":method", "GET"}, {":protocol", "p"}}));
}

}  // namespace
}  // namespace corvel_async
