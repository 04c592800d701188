/*
 * Tries the HTTP/3 client against a test server whose paths choose its behaviour, such as /echo
 * for the request's own body, /bytes/n for n bytes of a pattern and /raw for frames given in
 * hexadecimal. The client tests each start a server and a connection, send through fetch() or
 * send_request(), and compare the outcome, often as text. What shows only at the other end is
 * awaited in the server's record, as it arrives in its own time. The first test needs no
 * connection and checks how a request becomes header fields.
 */
#include "http3_testing/client.h"

#include <gmock/gmock.h>

#include "async/join.h"
#include "async/testing.h"
#include "corvel_h3/frame.h"
#include "corvel_h3/qpack.h"
#include "http3/fields.h"
#include "http3_testing/test_server.h"
#include "text/bytes.h"
#include "text/hex.h"

namespace http3 {
namespace {

using namespace http3_testing;
using namespace std::chrono_literals;
using corvel_h3::Headers;
using testing::ElementsAre;
using testing::HasSubstr;
using Seen = TestServer::Seen;

// In hexadecimal, for /raw.
std::string head(const Headers& fields) {
  // Results can be joined in any order, which lets a test build responses that a proper server
  // would not send.
  auto section = corvel_h3::qpack::encode(fields);
  return text::to_hex(
      corvel_h3::Frame{.type = corvel_h3::FrameType::Headers, .rest = section}.to_bytes());
}

// "ab", and then what it is told.
class Scripted : public http::BodySource {
 public:
  enum Then { trailers, failure };
  explicit Scripted(Then then) : then_(then) {}

  async::Task<http::Result<http::Chunk>> next() override {
    // exchange() returns the old value, so the first call gives "ab" and every later one the
    // scripted end. The bytes belong to a literal and outlive the call.
    if (!std::exchange(begun_, true)) co_return text::bytes_of("ab");
    if (then_ == failure) co_return std::unexpected(http::Error::Kind::user_body);
    co_return http::Chunk();
  }
  http::HeaderMap take_trailers() override { return from_fields(Headers{{"sum", "3"}}).value(); }

 private:
  Then then_;
  bool begun_ = false;
};

http::Request connect_request() {
  return http::Request::create(http::Method::connect(), "example.com:443").value();
}

TEST(Fields, OfRequests) {
  auto fields_of = [](http::Method method, std::string_view uri, std::string protocol = "") {
    http::Request made = http::Request::create(method, uri).value();
    made.protocol = protocol;
    return request_fields(made);
  };
  // User info and fragment are not sent, and an empty path becomes "/", so the query `b` gives
  // "/?b".
  EXPECT_EQ(
      fields_of(http::Method::get(), "https://user:secret@a?b#c"),
      (Headers{{":method", "GET"}, {":scheme", "https"}, {":authority", "a"}, {":path", "/?b"}}));
  // A plain CONNECT has only method and authority; with a protocol, as in the next case, scheme
  // and path come back.
  EXPECT_EQ(fields_of(http::Method::connect(), "a:1"),
            (Headers{{":method", "CONNECT"}, {":authority", "a:1"}}));
  EXPECT_EQ(fields_of(http::Method::connect(), "http://a", "p"), (Headers{{":method", "CONNECT"},
                                                                          {":protocol", "p"},
                                                                          {":scheme", "http"},
                                                                          {":authority", "a"},
                                                                          {":path", "/"}}));
}

ASYNC_TEST_ON_THREADS(Client, CarriesBodiesBothWaysAtOnce) {
  TestServer server(authority());
  Connection connection = co_await connect(server.address());
  std::vector<async::Task<std::string>> all;
  // Two of the sizes lie on either side of 64 KiB, and the last needs many chunks. All four
  // requests are under way together.
  const std::size_t sizes[] = {1, 65'536, 65'537, 5'000'000};
  for (std::size_t size : sizes)
    all.push_back(fetch(connection.sender(), request("/echo", pattern(size))));
  auto bodies = co_await async::join_all(std::move(all));
  // Compared inside EXPECT_TRUE so that a mismatch prints 80 characters and not five million.
  for (std::size_t i = 0; i < bodies.size(); ++i)
    EXPECT_TRUE(bodies[i] == pattern(sizes[i])) << bodies[i].substr(0, 80);
  EXPECT_EQ(co_await fetch(connection.sender(), request("/bytes/0")), "");
}

ASYNC_TEST_ON_THREADS(Client, ABodyThatNobodyReadsHoldsBackOnlyItself) {
  TestServer server(authority());
  corvel_async::ConnectionParams params;
  // Far less than the 8,000,000 bytes of each response, so the one that nobody reads has to stall.
  params.settings.max_stream_window = 1'000'000;
  Connection connection = co_await connect(server.address(), params);
  auto waiting = co_await connection.sender().send_request(request("/bytes/8000000"));
  EXPECT_TRUE(co_await fetch(connection.sender(), request("/bytes/8000000")) == pattern(8'000'000));
  auto flow = co_await ask(connection.controller(), [](auto& quic) { return quic.flow_stats(); });
  // The response that was read accounts for 8,000,000 bytes; the unread one may add a little over
  // two windows. Without back-pressure the sum could come near 16,000,000.
  EXPECT_LT(flow.rx_data, 8'000'000u + 2'200'000u);
  // Reading the stalled body now must yield all of it, so it was held back and not cut off.
  EXPECT_TRUE((co_await waiting->body.read_to_end(8'000'000)).value() == pattern(8'000'000));
}

ASYNC_TEST_ON_THREADS(Client, OnlyAWholeResponseIsOne) {
  TestServer server(authority());
  Connection connection = co_await connect(server.address());
  const std::string ok = head({{":status", "200"}});
  // A DATA frame: type 00, length 02, and the two characters 68 69.
  const std::string data = "00026869";  // "hi"
  // Interim heads are skipped before the real one. In the second case 0000 is an empty DATA frame,
  // which is not the end, and 2101ff has a reserved type, which must be ignored. The last case
  // announces three bytes but brings two; it has to come last because it ends the whole
  // connection, while the others fail only their own request.
  const std::pair<std::string, std::string> responses[] = {
      {head({{":status", "103"}}) + head({{":status", "100"}}) + ok + data, "hi"},
      {ok + "0000" + data + "2101ff" + data + head({{"sum", "1"}}), "hihi"},
      {"", "ended without a response"},
      {head({{":status", "103"}}), "ended without a response"},
      {data + ok, "body out of place"},
      {ok + head({{"sum", "1"}}) + data, "body out of place"},
      {head({{"server", "x"}}) + data, "does not begin with a status"},
      {head({{":status", "20"}}), "failed: invalid status"},
      {head({{":status", "200"}, {":path", "/"}}), "failed: invalid HTTP header name"},
      {head({{":status", "200"}, {"content-length", "3"}}) + data, "not as long as announced"},
      {head({{":status", "200"}, {"content-length", "1"}}) + data, "not as long as announced"},
      {ok + "00036869", "H3 connection error: FrameError"}};
  for (const auto& [bytes, outcome] : responses) {
    std::string body = co_await fetch(connection.sender(), request("/raw/" + bytes));
    // Good bodies must match exactly; for failures a part of the text is enough.
    EXPECT_TRUE(outcome.starts_with("hi") ? body == outcome : body.contains(outcome))
        << bytes << ": " << body;
  }
  // 0x106 is H3_FRAME_ERROR, with which the client closed the connection after the cut-off frame.
  EXPECT_EQ(
      (co_await connection.quic().closed()).audit_stats.sent_conn_close_application_error_code,
      0x106);
}

ASYNC_TEST_ON_THREADS(Client, RequestBodiesEndInThreeWays) {
  TestServer server(authority());
  Connection connection = co_await connect(server.address());
  auto response = co_await connection.sender().send_request(
      request("/echo", http::Body(std::make_unique<Scripted>(Scripted::trailers))));
  EXPECT_EQ((co_await response->body.read_to_end(10)).value(), "ab");
  // Looked at only after the body has been read to its end, since trailers come behind it.
  EXPECT_EQ(response->body.trailers().first("sum"), "3");

  // The source fails after "ab", so send_http_body() aborts the writer instead of finishing it,
  // and the request fails as a whole.
  EXPECT_THAT(
      co_await fetch(connection.sender(),
                     request("/echo", http::Body(std::make_unique<Scripted>(Scripted::failure)))),
      HasSubstr("aborted"));
  co_await server.wait_until([](const Seen& seen) {
    return seen.reset_codes == std::vector{corvel_h3::h3_message_error};
  });

  // The answer counts even if it comes before all of the 10,000,000 bytes have been sent.
  EXPECT_EQ(co_await fetch(connection.sender(), request("/early", pattern(10'000'000))), "enough");
}

ASYNC_TEST_ON_THREADS(Client, ConnectGivesAStream) {
  TestServer server(authority());
  Connection connection = co_await connect(server.address());
  auto stream = std::move((co_await connection.sender().send_request(connect_request()))->upgraded);
  CO_ASSERT(stream);
  EXPECT_TRUE(co_await stream->write_all("hello"));
  // Two of the five echoed characters are read before the shutdown and "llo" after it, so ending
  // the writing side must leave the reading side open.
  std::uint8_t two[2];
  EXPECT_TRUE(co_await stream->read_exact(two));
  EXPECT_TRUE(co_await stream->shutdown());
  EXPECT_EQ((co_await stream->write_all("more")).error(), std::errc::broken_pipe);
  EXPECT_EQ(co_await stream->read_to_end(10), "llo");

  // One that is dropped is cancelled in both directions.
  std::ignore = co_await connection.sender().send_request(connect_request());
  // Both codes are awaited, because the two directions are cancelled separately and one may be
  // seen before the other.
  co_await server.wait_until(
      [](const Seen& seen) { return !seen.reset_codes.empty() && !seen.stop_codes.empty(); });
  // Exactly one entry: the first tunnel was shut down properly and must not have added a reset.
  EXPECT_THAT(server.seen().reset_codes, ElementsAre(corvel_h3::h3_request_cancelled));
  EXPECT_THAT(server.seen().stop_codes, ElementsAre(corvel_h3::h3_request_cancelled));
}

ASYNC_TEST_ON_THREADS(Client, AResetIsNoEnd) {
  TestServer server(authority());
  Connection connection = co_await connect(server.address());
  // The first request of a connection gets stream 0. What matters is that the reset gives an error
  // and not a short body.
  EXPECT_THAT(co_await fetch(connection.sender(), request("/reset", std::string("now"))),
              HasSubstr("stream 0 was reset by the peer"));
}

ASYNC_TEST_ON_THREADS(Client, TheStreamLimitFailsOnlyTheRequest) {
  TestServer server(authority(),
                    {.configure = [](auto& config) { config.set_initial_max_streams_bidi(1); }});
  Connection connection = co_await connect(server.address());
  auto first = co_await connection.sender().send_request(connect_request());
  // The open CONNECT occupies the only stream allowed, so this request fails at once, and the
  // connection goes on.
  EXPECT_TRUE(
      (co_await connection.sender().send_request(request("/bytes/1"))).error().is_stream_limit());
  // Dropping the tunnel frees its stream, but the server's permission for another comes later, so
  // the loop asks every millisecond until it is there.
  first->upgraded.reset();
  while (co_await ask(connection.controller(),
                      [](auto& quic) { return quic.peer_streams_left_bidi(); }) == 0)
    co_await async::sleep(1ms);
  EXPECT_EQ(co_await fetch(connection.sender(), request("/bytes/1")), pattern(1));
}

ASYNC_TEST_ON_THREADS(Client, RequestsThatFindNoRoomAreTriedAgain) {
  TestServer server(authority());
  Connection connection = co_await connect(server.address());
  std::vector<async::Task<std::string>> all;
  // Far more than the first congestion window, and exactly as many as there are streams.
  while (all.size() < 100) {
    http::Request large = request("/bytes/7");
    // A hundred of these make 200,000 bytes of padding alone, so some requests cannot be sent at
    // the first try; none of them may fail for that.
    large.headers.append("padding", std::string(2000, '#')).value();
    all.push_back(fetch(connection.sender(), std::move(large)));
  }
  EXPECT_THAT(co_await async::join_all(std::move(all)), testing::Each(pattern(7)));
}

ASYNC_TEST_ON_THREADS(Client, GoawayRejectsOnlyLaterRequests) {
  TestServer server(authority());
  Connection connection = co_await connect(server.address());
  // Opened before the GOAWAY, so its stream has a lower id than those that are rejected and must
  // go on working.
  auto open = co_await connection.sender().send_request(connect_request());
  EXPECT_EQ(co_await fetch(connection.sender(), request("/goaway")),
            "failed: H3ConnectionError: RequestRejected");
  EXPECT_TRUE(co_await open->upgraded->write_all("on"));
  std::uint8_t two[2];
  EXPECT_TRUE(co_await open->upgraded->read_exact(two));

  // This request is refused as going away, and the tunnel is tried once more afterwards to show
  // that the refusal did not disturb it.
  EXPECT_TRUE(
      (co_await connection.sender().send_request(request("/bytes/1"))).error().is_going_away());
  EXPECT_TRUE(co_await open->upgraded->write_all("on"));
  EXPECT_TRUE(co_await open->upgraded->read_exact(two));
}

ASYNC_TEST_ON_THREADS(Client, ThePeersCloseAnswersEveryRequest) {
  TestServer server(authority());
  Connection connection = co_await connect(server.address());
  // Both requests are sent together, so that the close ends one that did not ask for it. The path
  // has the code in decimal: 1448692737 is 0x56594c01, as expected below.
  auto [silent, closing] =
      co_await async::join(fetch(connection.sender(), request("/silent")),
                           fetch(connection.sender(), request("/close/1448692737")));
  EXPECT_EQ(silent,
            "failed: H3 connection closed by the peer with H3_UNKNOWN (0x56594c01) \"as asked\"");
  EXPECT_EQ(closing, silent);
  auto report = co_await connection.quic().closed();
  EXPECT_EQ(report.peer_error, (corvel::ConnectionError{true, 0x56594c01, "as asked"}));
  EXPECT_EQ(report.audit_stats.recvd_conn_close_application_error_code, 0x56594c01);
  // With the connection closed, the controller gives no stream, and exchange() answers with its
  // own message.
  EXPECT_EQ(co_await fetch(connection.sender(), request("/bytes/1")),
            "failed: Unable to send new client request to IO worker - H3 driver is gone");
}

ASYNC_TEST_ON_THREADS(Client, DroppingTheConnectionClosesIt) {
  TestServer server(authority());
  // The first round only drops the connection, which closes it with 0x100, H3_NO_ERROR. The second
  // asks for a close with code 7 before dropping it, and that code must be the one that arrives.
  for (std::size_t closes : {1, 2}) {
    std::optional connection = co_await connect(server.address());
    EXPECT_EQ(co_await fetch(connection->sender(), request("/bytes/1")), pattern(1));
    if (closes == 2)
      connection->controller().close_connection({.error_code = 7, .reason = "last word"});
    connection.reset();
    // Waiting for each close before the next round begins fixes the order in which the server
    // records them.
    co_await server.wait_until([&](const Seen& seen) { return seen.closes.size() == closes; });
  }
  EXPECT_THAT(server.seen().closes, ElementsAre(corvel::ConnectionError{true, 0x100, ""},
                                                corvel::ConnectionError{true, 7, "last word"}));
}

}  // namespace
}  // namespace http3
