/*
 * Sends datagrams through a server that echoes them and checks what each socket gets back, what is
 * dropped and how a flow ends. Well-formed traffic goes through the socket itself. Malformed or
 * misaddressed datagrams are put on the QUIC connection directly, so their bytes must spell out
 * the flow id and the context id that are otherwise added below the test.
 */
#include <gmock/gmock.h>

#include "async/testing.h"
#include "http3_testing/client.h"
#include "http3_testing/test_server.h"
#include "text/bytes.h"

namespace http3 {
namespace {

using namespace http3_testing;
using testing::ElementsAre;

async::Task<std::unique_ptr<DatagramSocket>> open_flow(SendRequest sender) {
  auto made = http::Request::create(http::Method::connect(), "http://localhost").value();
  made.protocol = "connect-ip";
  auto socket = std::move((co_await sender.send_request(std::move(made))).value().datagrams);
  socket->set_mode(DatagramStreamMode::WithContextId);
  co_return socket;
}

async::Task<bool> send(DatagramSocket* socket, std::vector<std::string> payloads) {
  DatagramBatch batch;
  for (const std::string& payload : payloads) batch.append(text::bytes_of(payload));
  co_return (co_await socket->send(batch)).has_value() && batch.empty();
}

// Payloads, and the texts of failures.
async::Task<std::vector<std::string>> receive(DatagramSocket* socket, std::size_t count) {
  // Whole batches are taken, so the result can be longer than count. A complaint about a context
  // id leaves the batch empty and so adds just its text.
  std::vector<std::string> all;
  for (DatagramBatch batch; all.size() < count;) {
    if (auto received = co_await socket->receive(batch); !received)
      all.push_back(received.error().to_text());
    for (std::size_t i = 0; i < batch.size(); ++i) all.emplace_back(text::characters_of(batch[i]));
  }
  co_return all;
}

// As it is: the server's echo then arrives as if the server had made it up.
void send_raw(const Connection& connection, std::vector<std::uint8_t> payload) {
  connection.controller().run_on_connection(
      [payload](auto& quic) { quic.dgram_send(payload).value(); });
}

async::Task<corvel_async::DatagramDropStats> drops_of(corvel_async::H3Controller controller) {
  // The figures are handed to a callback, so a oneshot channel carries them back to the waiting
  // test.
  auto answer = async::oneshot<corvel_async::SocketStats>();
  controller.report_connection_stats([sender = std::move(answer.sender)](auto stats) mutable {
    sender.send(stats.as_socket_stats());
  });
  co_return (co_await answer.receiver.receive()).value().dgram_drops;
}

ASYNC_TEST_ON_THREADS(Datagrams, EachFlowGetsItsOwn) {
  TestServer server(authority());
  Connection connection = co_await connect(server.address());
  auto first = co_await open_flow(connection.sender());
  auto second = co_await open_flow(connection.sender());
  EXPECT_TRUE(co_await send(first.get(), {"a", "", pattern(1200)}));
  EXPECT_TRUE(co_await send(second.get(), {"b"}));
  // The 1400 bytes are too large for the path and are dropped, but "c" from the same batch still
  // goes out.
  EXPECT_TRUE(co_await send(first.get(), {pattern(1400), "c"}));
  // The first byte is the flow id, a quarter of the stream id: 9 means stream 36, which no request
  // has opened, while 1 below means stream 4, the second request. The stray one is counted under
  // inbound_queue_full.
  send_raw(connection, {9, 0, 'x'});
  send_raw(connection, {1, 0, 'd'});
  EXPECT_THAT(co_await receive(first.get(), 4), ElementsAre("a", "", pattern(1200), "c"));
  EXPECT_THAT(co_await receive(second.get(), 2), ElementsAre("b", "d"));
  EXPECT_EQ(co_await drops_of(connection.controller()),
            (corvel_async::DatagramDropStats{.total = 2, .too_large = 1, .inbound_queue_full = 1}));
}

ASYNC_TEST_ON_THREADS(Datagrams, AWrongContextIdCostsOnlyItsDatagram) {
  TestServer server(authority());
  Connection connection = co_await connect(server.address());
  auto flow = co_await open_flow(connection.sender());
  send_raw(connection, {0, 1, 'x'});
  // Flow 0, then the context id 0 written as a two-byte varint, which must be accepted like the
  // short form.
  send_raw(connection, {0, 0x40, 0, 'y'});
  // The order depends on batching: if both arrive together, "y" is handed over first and the
  // complaint follows with the next call, but if "x" arrives alone, its complaint comes first.
  EXPECT_THAT(co_await receive(flow.get(), 2),
              testing::UnorderedElementsAre("y", "context id should be 0"));
  // A flow id with nothing behind it, so there is no context id to read.
  send_raw(connection, {0});
  EXPECT_THAT(co_await receive(flow.get(), 1), ElementsAre("could not read context ID"));
}

ASYNC_TEST_ON_THREADS(Datagrams, ASlowReaderLosesWhatIsBeyondTheQueue) {
  TestServer server(authority());
  Connection connection = co_await connect(server.address());
  auto slow = co_await open_flow(connection.sender());
  auto marker = co_await open_flow(connection.sender());
  for (int round = 0; round < 21; ++round) {
    EXPECT_TRUE(co_await send(slow.get(), std::vector<std::string>(100, "x")));
    EXPECT_TRUE(co_await send(marker.get(), {"done"}));
    // The marker's echo comes after those of the 100 datagrams sent before it, so each round has
    // passed through before the next begins.
    co_await receive(marker.get(), 1);
  }
  // 21 rounds of 100 make 2100, and the queue holds 2048, so 52 are lost.
  EXPECT_EQ((co_await drops_of(connection.controller())).inbound_queue_full, 2100u - 2048u);
  // Asking for one is enough, as a single batch brings the whole queue.
  EXPECT_EQ((co_await receive(slow.get(), 1)).size(), 2048u);
}

ASYNC_TEST_ON_THREADS(Datagrams, AFlowEndsWithItsOwnerOrItsConnection) {
  TestServer server(authority());
  Connection connection = co_await connect(server.address());
  auto flow = co_await open_flow(connection.sender());
  // The returned socket is destroyed at the end of this statement, which ends its request and
  // makes the server see a reset. The first flow is kept and must not add a second code.
  co_await open_flow(connection.sender());
  co_await server.wait_until([](const auto& seen) { return !seen.reset_codes.empty(); });
  EXPECT_THAT(server.seen().reset_codes, ElementsAre(corvel_h3::h3_no_error));

  send_raw(connection, {});  // not even a flow id
  EXPECT_THAT(co_await receive(flow.get(), 1), ElementsAre("connection closed"));
  EXPECT_FALSE(co_await send(flow.get(), {"late"}));
  EXPECT_EQ((co_await connection.quic().closed()).audit_stats.connection_close_reason,
            "H3ConnectionError: TransportError(BufferTooShort)");
}

}  // namespace
}  // namespace http3
