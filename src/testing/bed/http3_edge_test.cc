// Our HTTP/3 client against the edge, without the daemon. It is the only independent peer at hand
// that has datagrams and the extended CONNECT.

#include "async/runtime.h"
#include "bed/scenario.h"
#include "http3_testing/client.h"
#include "http3_testing/test_server.h"
#include "json/value.h"
#include "l3forge/udp_packet.h"
#include "text/bytes.h"

namespace bed {
namespace {

using http3_testing::authority;
using http3_testing::pattern;

// Enrols the key of the certificate "client", and tells the device's address in the tunnel.
ip::Address enrol(const Mac& mac) {
  // With sh -c, the first word after the script is $0, so the path needs no quoting of its own.
  // -w0 keeps base64 from breaking the key into lines. This is the public half of the key that
  // dial() presents, so the device enrolled here is the one that connects.
  std::string key =
      mac.run({"sh", "-c", "openssl pkey -pubout -outform DER -in \"$0\" | base64 -w0",
               authority().file("client.key")})
          .output;
  json::Value body = json::Object{{"type", "macos"},
                                  {"tos", "2026-01-01T00:00:00Z"},
                                  {"key", key},
                                  {"key_type", "secp256r1"},
                                  {"tunnel_type", "masque"}};
  auto answer = mac.fetch("https://api.quorvane.example/v0/reg",
                          {"--json", body.to_json(), "--user-agent", "Vayl for macOS", "--header",
                           "Api-Version: 2026-11-05", "--header", "Qz-Client-Version: m-1.0"});
  // fetch() gives nothing when the request fails, and value() then throws.
  json::Value found = json::Value::parse(answer.value()).value();
  // Goes down one member a round, to result.config.interface.addresses.v4, which is a text with
  // the address.
  for (const char* member : {"result", "config", "interface", "addresses", "v4"})
    found = json::Value(*found.find(member));
  return ip::Address::from_text(*found.as_string()).value();
}

async::Task<http3::Connection> dial() {
  const ip::SocketAddress edge{{192, 0, 2, 40}, 443};
  // Connecting a UDP socket sends nothing. It fixes the peer, so that datagrams from elsewhere are
  // not received.
  auto socket = async::UdpSocket::open(edge.address).value();
  socket.connect(edge).value();
  corvel_async::ConnectionParams params{
      .settings = {.cc_algorithm = "cwnd_max"},
      .tls_cert = {{authority().file("client.crt"), authority().file("client.key")}}};
  co_return (co_await http3::Connection::connect(std::move(socket),
                                                 "consumer.edge.quorvane.example", params))
      .value();
}

// Sends three rounds of eight equal UDP packets from the device's address to port 7, and expects
// each payload back. The address must be the one that enrol() returned.
async::Task<> echo_packets(ip::Address device) {
  http3::Connection connection = co_await dial();
  auto request =
      http::Request::create(http::Method::connect(), "http://access.quorvane.example").value();
  request.protocol = "qz-connect-ip";
  request.headers.append("pq-enabled", "false").value();
  request.headers.append("qz-client-version", "m-1.0").value();
  http3::Response response =
      (co_await connection.sender().send_request(std::move(request))).value();
  EXPECT_EQ(response.headers.first("qz-vayl-colo"), "TST");
  // Without datagrams no packet can be sent, so the test ends here and shows the status of the
  // answer.
  if (!response.datagrams) throw std::runtime_error(response.status.to_text());
  response.datagrams->set_mode(http3::DatagramStreamMode::WithContextId);

  // An IPv4 header of 20 bytes and a UDP header of 8. The payloads of 1, 600 and 1252 bytes thus
  // make packets of 29, 628 and 1280.
  constexpr std::size_t headers_size = 28;
  http3::DatagramBatch batch;
  for (std::size_t size : {1, 600, 1252}) {
    const std::string payload = pattern(size);
    while (batch.size() < 8)
      batch.append(l3forge::build_udp_packet({device, 1000}, {{203, 0, 113, 10}, 7},
                                             text::bytes_of(payload), 64)
                       .value());
    EXPECT_TRUE(co_await response.datagrams->send(batch));
    // One receive may bring fewer than eight, say 3 and then 5, so the size of the batch is added
    // after each.
    for (std::size_t echoes = 0; echoes < 8; echoes += batch.size()) {
      (co_await response.datagrams->receive(batch)).value();
      // Only the payload is compared, since addresses and ports are swapped in an echo.
      for (std::size_t i = 0; i < batch.size(); ++i)
        EXPECT_EQ(text::characters_of(batch[i].subspan(headers_size)), payload);
    }
    // The batch now holds echoes. Left there, they would count towards the eight packets of the
    // next size.
    batch.clear();
  }
}

// A CONNECT without a protocol opens a plain byte stream to the host and port, here for 300,000
// bytes.
async::Task<> echo_stream() {
  http3::Connection connection = co_await dial();
  auto request = http::Request::create(http::Method::connect(), "site.example:7").value();
  auto stream = (co_await connection.sender().send_request(std::move(request))).value().upgraded;
  const std::string sent = pattern(300'000);
  EXPECT_TRUE(co_await stream->write_all(sent));
  // Ends only the sending side. The echo can then finish as well, which read_to_end() waits for.
  EXPECT_TRUE(co_await stream->shutdown());
  // Compared inside EXPECT_TRUE, so that a failure does not print both long texts.
  EXPECT_TRUE(co_await stream->read_to_end(sent.size()) == sent);
}

using Http3Edge = Scenario;

TEST_F(Http3Edge, CarriesPacketsAndStreams) {
  const ip::Address device = enrol(mac);
  // Threads take over the network of the thread that starts them, so the visit has to begin before
  // the runtime is made. It also ends after the runtime, as locals go in reverse order.
  const auto visit = mac.enter();
  async::Runtime runtime({.threads = 1});
  runtime.block_on(echo_packets(device));
  runtime.block_on(echo_stream());
}

}  // namespace
}  // namespace bed
