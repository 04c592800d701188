// Our QUIC and HTTP/3 against those of ngtcp2, in both roles.

#include "http3_testing/ngtcp2.h"

#include <gmock/gmock.h>
#include <openssl/ssl.h>

#include "async/join.h"
#include "async/select.h"
#include "async/socket.h"
#include "async/testing.h"
#include "fs/file.h"
#include "http3_testing/client.h"
#include "http3_testing/test_server.h"
#include "text/bytes.h"

namespace http3 {
namespace {

using namespace http3_testing;
using namespace std::chrono_literals;
using corvel_async::ConnectionParams;
using Options = std::vector<std::string>;

// At 1200 bytes a packet this is 1250 packets, enough for losses, key updates and address changes
// to fall within a transfer.
constexpr std::size_t large = 1'500'000;

// Puts pattern(size) where the server finds it, and tells its path.
std::string published(std::size_t size) {
  // The size is part of the name, so files of different sizes do not overwrite one another.
  std::string name = "pattern" + std::to_string(size);
  fs::create_file_nofollow(authority().file(name))->write_all(pattern(size)).value();
  return "/" + name;
}

// ---- Our client ----

async::Task<bool> downloads(SendRequest sender, std::size_t size = large) {
  std::string body = co_await fetch(sender, request(published(size)));
  // Shows the reason when the fetch failed. The body itself is compared with == below, so that a
  // mismatch does not print 1.5 MB.
  EXPECT_FALSE(body.starts_with("failed")) << body;
  co_return body == pattern(size);
}

ASYNC_TEST_ON_THREADS(OurClient, TransfersWithEveryKindOfServer) {
  // Besides the defaults, these cover address validation, 3% loss in both directions, trailers
  // with small packets, and two other cipher suites, the last with another key exchange group.
  const Options servers[] = {
      {},
      {"--validate-addr"},
      {"--tx-loss=0.03", "--rx-loss=0.03"},
      {"--send-trailers", "--max-udp-payload-size=1200"},
      {"--ciphers=NORMAL:-VERS-ALL:+VERS-TLS1.3:-CIPHER-ALL:+CHACHA20-POLY1305"},
      {"--ciphers=NORMAL:-VERS-ALL:+VERS-TLS1.3:-CIPHER-ALL:+AES-256-GCM",
       "--groups=-GROUP-ALL:+GROUP-SECP384R1"}};
  for (const Options& options : servers) {
    auto server = co_await Ngtcp2Server::start(&authority(), options);
    Connection connection = co_await connect(server.address);
    EXPECT_TRUE(co_await downloads(connection.sender())) << testing::PrintToString(options);
    // The server answers once it has the whole body.
    EXPECT_EQ(co_await fetch(connection.sender(), request(published(10), pattern(large))),
              pattern(10))
        << testing::PrintToString(options);
  }
}

ASYNC_TEST_ON_THREADS(OurClient, UploadsUnderEachCongestionController) {
  // The loss is on what the server receives, which is the upload, so each algorithm has to recover
  // from missing packets of its own.
  auto server = co_await Ngtcp2Server::start(&authority(), {"--rx-loss=0.01"});
  for (const char* algorithm : {"reno", "cubic", "bbr2", "cwnd_max"}) {
    Connection connection = co_await connect(
        server.address, {.settings = {.enable_pmtud = true, .cc_algorithm = algorithm}});
    EXPECT_EQ(co_await fetch(connection.sender(), request(published(10), pattern(large))),
              pattern(10))
        << algorithm;
  }
}

ASYNC_TEST_ON_THREADS(OurClient, OpensManyStreams) {
  auto server = co_await Ngtcp2Server::start(&authority());
  Connection connection = co_await connect(server.address);
  std::string path = published(20'000);
  for (int round = 0; round < 12; ++round) {
    // Waits until the server allows 50 more streams, since it raises the limit only as earlier
    // ones finish. The 12 rounds open 600 streams on one connection.
    while (co_await ask(connection.controller(),
                        [](auto& quic) { return quic.peer_streams_left_bidi(); }) < 50)
      co_await async::sleep(1ms);
    std::vector<async::Task<std::string>> all;
    while (all.size() < 50) all.push_back(fetch(connection.sender(), request(path)));
    // The transfers run together, and each one must return the whole pattern.
    EXPECT_EQ(std::ranges::count(co_await async::join_all(std::move(all)), pattern(20'000)), 50);
  }
}

ASYNC_TEST_ON_THREADS(OurClient, UpdatesItsKeys) {
  auto server = co_await Ngtcp2Server::start(&authority());
  Connection connection = co_await connect(server.address);
  for (int updates = 0; updates < 3;) {
    CO_ASSERT(co_await downloads(connection.sender(), 100'000));
    // An update can be refused while the previous one is not yet confirmed, so only accepted ones
    // count, and the download before each attempt provides the packets that confirm it. The
    // assertion above ends the test if the connection breaks, where the loop might otherwise never
    // finish.
    updates += co_await ask(connection.controller(),
                            [](auto& quic) { return quic.initiate_key_update().has_value(); });
  }
  EXPECT_TRUE(co_await downloads(connection.sender()));
}

// A router that gives the client a new port after so many of its packets.
async::Task<> translate(async::UdpSocket inside, ip::SocketAddress server, int packets) {
  std::optional outside = loopback_socket(server);
  ip::SocketAddress client;
  std::vector<std::uint8_t> buffer(1500);
  while (true) {
    co_await async::select_fair(
        async::on(inside.receive_from(buffer),
                  [&](auto received) {
                    // Replies go to wherever the latest packet came from, so the client's address
                    // need not be known beforehand.
                    client = received->sender;
                    std::ignore = outside->try_send(std::span(buffer).first(received->size));
                    --packets;
                  }),
        async::on(outside->receive(buffer), [&](auto size) {
          std::ignore = inside.try_send_to(std::span(buffer).first(size.value_or(0)), client);
        }));
    if (packets == 0) {
      // Moves past zero so that the port changes once. If the count stayed at 0, the next packet
      // from the server would change it again.
      --packets;
      // The new socket is made before emplace destroys the old one, so it cannot be given the same
      // port. Replies still under way to the old port are lost, and QUIC has to send them again.
      outside.emplace(loopback_socket(server));
    }
  }
}

ASYNC_TEST_ON_THREADS(OurClient, SurvivesANewAddress) {
  auto server = co_await Ngtcp2Server::start(&authority());
  async::UdpSocket inside = loopback_socket();
  // Read before the socket is moved into the router. The client connects to this address and never
  // sees the server's own.
  ip::SocketAddress address = async::local_address(inside.descriptor()).value();
  // The upload needs at least 1000 packets of 1500 bytes or fewer, so the change after 500 falls
  // in the middle of it.
  auto router = async::spawn("router", translate(std::move(inside), server.address, 500));
  Connection connection = co_await connect(address);
  EXPECT_EQ(co_await fetch(connection.sender(), request(published(10), pattern(large))),
            pattern(10));
  EXPECT_TRUE(co_await downloads(connection.sender()));
  // A server that sees a known connection come from a new address probes it with a path challenge,
  // so this shows that the change was noticed.
  EXPECT_GT(co_await ask(connection.controller(),
                         [](auto& quic) { return quic.stats().path_challenges_received; }),
            0u);
}

ASYNC_TEST_ON_THREADS(OurClient, PresentsItsCertificate) {
  auto server = co_await Ngtcp2Server::start(&authority(), {"--verify-client"});
  Connection with = co_await connect(
      server.address,
      {.tls_cert = {{authority().file("client.crt"), authority().file("client.key")}}});
  EXPECT_TRUE(co_await downloads(with.sender(), 10));
  // In TLS 1.3 the client finishes its handshake before the server has judged its certificate, so
  // connecting succeeds and the refusal arrives as a close.
  Connection without = co_await connect(server.address);
  // QUIC reports a TLS alert as 0x100 plus its number, here 0x174.
  EXPECT_EQ((co_await without.quic().closed()).peer_error.value().error_code,
            0x100u + 116);  // certificate_required
}

ASYNC_TEST_ON_THREADS(OurClient, Resumes) {
  auto server = co_await Ngtcp2Server::start(&authority());
  ConnectionParams params;
  // The first round has no session to offer and must do a full handshake. The second offers what
  // the first one stored in params.
  for (bool resumes : {false, true}) {
    Connection connection = co_await connect(server.address, params);
    EXPECT_TRUE(co_await downloads(connection.sender(), 100'000));
    EXPECT_EQ(co_await ask(connection.controller(), [](auto& quic) { return quic.is_resumed(); }),
              resumes);
    // Taken after the download because the server sends its ticket only once the handshake is
    // over. The bytes are copied, as they must outlast this connection.
    params.session = co_await ask(connection.controller(), [](auto& quic) {
      return std::vector(quic.session().begin(), quic.session().end());
    });
  }
}

// The driver always begins with version 1, so this goes without it.
ASYNC_TEST_ON_THREADS(OurClient, NegotiatesTheVersion) {
  auto server = co_await Ngtcp2Server::start(&authority());
  async::UdpSocket socket = loopback_socket(server.address);
  ip::SocketAddress local = async::local_address(socket.descriptor()).value();
  // Versions of the form 0x?a?a?a?a are reserved for forcing negotiation, so the server has to
  // answer with a list of those it supports.
  auto config = corvel::Config::create(0x1a2a3a4a).value();
  config.set_application_protos({"h3"}).value();
  // An HTTP/3 server opens up to three of these: its control stream and the two of QPACK.
  config.set_initial_max_streams_uni(3);
  auto quic = corvel::Connection::connect(config, "localhost", corvel::ConnectionId::random(),
                                          local, server.address)
                  .value();
  for (std::vector<std::uint8_t> buffer(1500); !quic.is_established();) {
    // Everything that is ready goes out before the wait, since the server may have nothing to
    // answer until it has a complete flight.
    while (auto out = quic.send_on_path(buffer, async::now()))
      std::ignore = socket.try_send(std::span(buffer).first(out->size));
    // Without a timer the wait is for a packet alone. A timeout leaves size empty, and the
    // connection then gets only the timer call below.
    auto size = co_await async::timeout_at(quic.timeout_instant().value_or(async::never),
                                           socket.receive(buffer));
    if (size)
      CO_ASSERT(
          quic.recv(std::span(buffer).first(size->value()), {server.address, local}, async::now()));
    quic.on_timeout_at(async::now());
    // A closed connection is never established, so without this the loop would not end.
    CO_ASSERT(!quic.is_closed());
  }
  EXPECT_EQ(quic.application_proto(), "h3");
}

ASYNC_TEST_ON_THREADS(OurClient, WritesATraceThatJqReads) {
  auto server = co_await Ngtcp2Server::start(&authority());
  Connection connection =
      co_await connect(server.address, {.settings = {.qlog_dir = authority().file("")}});
  http::Request secret = request(published(100'000));
  secret.headers.append("authorization", "Bearer open-sesame").value();
  co_await fetch(connection.sender(), std::move(secret));
  auto tunnel = http::Request::create(http::Method::connect(), "visited.example:443").value();
  // The server need not answer a CONNECT. The request only has to be written to the trace, so the
  // result is ignored and the wait is limited to a second.
  std::ignore = co_await async::timeout(1s, connection.sender().send_request(std::move(tunnel)));
  connection.controller().close_connection({});
  // The trace ends with the closing event, so the file is read only after the connection is done.
  co_await connection.quic().closed();

  std::string path = authority().file(connection.quic().scid.to_text() + ".sqlog");
  // In a JSON text sequence each record begins with the byte 0x1e, which --seq makes jq accept and
  // also write before each result. The header record has a title in place of a name.
  auto jq = async::Child::start({.program = "/usr/bin/jq",
                                 .arguments = {"--seq", "-r", ".name // .title", path},
                                 .output = async::Child::Stream::pipe})
                .value();
  std::string names = (co_await jq.output.read_to_end(1 << 24)).value();
  std::string trace = fs::read_to_string_nofollow(path).value();
  // One line for each record shows that jq could parse them all.
  EXPECT_EQ(std::ranges::count(names, '\n'), std::ranges::count(trace, '\x1e'));
  std::erase(names, '\x1e');
  EXPECT_THAT(names, testing::StartsWith("corvel-async qlog\nquic:parameters_set\n"));
  EXPECT_THAT(names, testing::EndsWith("quic:connection_closed\n"));
  for (const char* name : {"quic:packet_sent", "quic:packet_received",
                           "quic:recovery_metrics_updated", "quic:stream_data_moved",
                           "http3:stream_type_set", "http3:frame_created", "http3:frame_parsed"}) {
    EXPECT_TRUE(names.contains(name)) << name;
  }
  // The name of the header and the method stay readable, but the credential and the target of the
  // tunnel must not reach the trace.
  EXPECT_TRUE(trace.contains(R"({"name":"authorization")") && !trace.contains("open-sesame"));
  EXPECT_TRUE(trace.contains(R"("value":"CONNECT")") && !trace.contains("visited.example"));
}

// ---- Our server's side ----

async::Task<bool> is_downloaded(ip::SocketAddress server, Options options = {},
                                std::size_t size = large) {
  std::string name = std::to_string(size);
  // A file left by an earlier download of the same size would otherwise pass for the result of
  // this one.
  std::remove(authority().file(name).c_str());
  if (!co_await ngtcp2_fetch(&authority(), server, "/bytes/" + name, options)) co_return false;
  auto file = fs::read_nofollow(authority().file(name));
  co_return file&& text::characters_of(*file) == pattern(size);
}

ASYNC_TEST_ON_THREADS(OurServer, TransfersWithEveryKindOfClient) {
  TestServer server(authority());
  // The third client allows only 20K for the connection and 10K for a stream, so the 1.5 MB arrive
  // in small portions and the server has to wait for credit again and again.
  const Options clients[] = {
      {},
      {"--tx-loss=0.03", "--rx-loss=0.03"},
      {"--max-data=20K", "--max-stream-data-bidi-local=10K", "--max-window=0",
       "--max-stream-window=0"},
      {"--ciphers=NORMAL:-VERS-ALL:+VERS-TLS1.3:-CIPHER-ALL:+CHACHA20-POLY1305"}};
  for (const Options& options : clients)
    EXPECT_TRUE(co_await is_downloaded(server.address(), options))
        << testing::PrintToString(options);
  EXPECT_TRUE(co_await is_downloaded(server.address(), {"--nstreams=500"}, 5000));

  // Here the published file is what the client uploads, and the echoed body is saved as "echo".
  EXPECT_TRUE(co_await ngtcp2_fetch(
      &authority(), server.address(), "/echo",
      {"--http-method=POST", "--data=" + authority().file(published(large))}));
  EXPECT_TRUE(text::characters_of(fs::read_nofollow(authority().file("echo")).value()) ==
              pattern(large));
}

ASYNC_TEST_ON_THREADS(OurServer, RetriesAndNegotiatesTheVersion) {
  TestServer server(authority(), {.retry = true});
  // The client begins with a reserved version, so it has to be told the supported ones before it
  // can go on with version 1.
  EXPECT_TRUE(co_await is_downloaded(server.address(),
                                     {"--version=0x1a2a3a4a", "--preferred-versions=v1"}, 1000));
  EXPECT_GE(server.seen().version_negotiations, 1u);
  EXPECT_GE(server.seen().retries, 1u);
}

ASYNC_TEST_ON_THREADS(OurServer, UpdatesKeysAndFollowsTheClientsUpdate) {
  TestServer following(authority());
  EXPECT_TRUE(
      co_await is_downloaded(following.address(), {"--key-update=1s", "--delay-stream=1200ms"}));
  EXPECT_EQ(following.seen().key_updates, 1u);

  TestServer leading(authority(),
                     {.configure = [](auto& config) { config.key_update_packets = 200; }});
  EXPECT_TRUE(co_await is_downloaded(leading.address()));
  EXPECT_GE(leading.seen().key_updates, 1u);
}

ASYNC_TEST_ON_THREADS(OurServer, FollowsTheClientToANewAddress) {
  // Each set is copied because the loop adds to it. With --nat-rebinding the client does not probe
  // the new path itself, so the server has to notice the change from the packets alone.
  for (Options options : {Options{}, Options{"--nat-rebinding"}}) {
    TestServer server(authority());
    options.insert(options.end(), {"--change-local-addr=1s", "--delay-stream=1200ms"});
    EXPECT_TRUE(co_await is_downloaded(server.address(), options));
    EXPECT_GE(server.seen().migrations, 1u);
  }
}

ASYNC_TEST_ON_THREADS(OurServer, ChecksTheClientsCertificate) {
  TestServer server(authority(), {.configure = [](auto& config) {
                      SSL_CTX_load_verify_locations(config.tls_context(),
                                                    authority().certificate().c_str(), nullptr);
                      // SSL_VERIFY_PEER by itself asks for a certificate but lets a client without
                      // one through. The second flag makes the handshake fail.
                      SSL_CTX_set_verify(config.tls_context(),
                                         SSL_VERIFY_PEER | SSL_VERIFY_FAIL_IF_NO_PEER_CERT,
                                         nullptr);
                    }});
  EXPECT_TRUE(co_await is_downloaded(
      server.address(),
      {"--cert=" + authority().file("client.crt"), "--key=" + authority().file("client.key")}, 10));
  // The size is the same as above, but is_downloaded removes the old file first, so the earlier
  // success cannot hide a failure here.
  EXPECT_FALSE(co_await is_downloaded(server.address(), {}, 10));
}

ASYNC_TEST_ON_THREADS(OurServer, Resumes) {
  TestServer server(authority(), {.configure = [](auto& config) { config.enable_early_data(); }});
  // The first run fills these files with the session ticket and the server's transport parameters,
  // and the second run reads them. Exactly one resumption is therefore expected from two
  // downloads.
  Options options = {"--session-file=" + authority().file("session"),
                     "--tp-file=" + authority().file("parameters")};
  EXPECT_TRUE(co_await is_downloaded(server.address(), options, 100'000));
  EXPECT_TRUE(co_await is_downloaded(server.address(), options, 100'000));
  EXPECT_EQ(server.seen().resumed, 1u);
}

}  // namespace
}  // namespace http3
