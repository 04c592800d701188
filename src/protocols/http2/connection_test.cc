#include "http2/connection.h"

#include <gmock/gmock.h>

#include "async/join.h"
#include "async/testing.h"
#include "async/time.h"
#include "error/io_error.h"
#include "events/capture.h"
#include "http2/test_frames.h"
#include "http2/test_server.h"
#include "text/bytes.h"

namespace http2 {
namespace {

using namespace std::chrono_literals;
using async::Task;
using http::Method;
using testing::Contains;
using testing::ElementsAre;
using testing::EndsWith;
using testing::IsEmpty;
using testing::StartsWith;
using namespace test_frames;
using enum FrameType;
using test_frames::frame;

// Zeros without end, and how many were asked for.
class Zeros final : public http::BodySource {
 public:
  explicit Zeros(std::size_t& taken) : taken_(taken) {}
  Task<http::Result<http::Chunk>> next() override {
    taken_ += zeros_.size();
    co_return zeros_;
  }

 private:
  std::size_t& taken_;
  std::vector<std::uint8_t> zeros_ = std::vector<std::uint8_t>(10'000);
};

ASYNC_TEST(Connection, OpensAndClosesInOrder) {
  TestServer server;
  EXPECT_THAT(
      co_await server.frames(),
      ElementsAre("SETTINGS 000200000000000400200000000500004000000600004000", "WINDOW 0 5177345"));
  auto get = request({}, {}, "https://me:secret@host:8/a?b#fragment");
  for (auto name : {"connection", "x-hop", "te", "upgrade", "kept"})
    std::ignore = get.headers.append(name, "x-hop");
  std::ignore = get.headers.append("kept", " \ta b ");
  auto fetching = server.fetch(std::move(get));
  auto closed = server.client->closed();
  server.client.reset();
  EXPECT_THAT(co_await server.frames(),
              ElementsAre("HEADERS 1 :method=GET :scheme=https :authority=host:8 :path=/a?b "
                          "kept=x-hop kept=a b END"));
  co_await server.send(frame(settings, 0, 0) + frame(ping, 0, 0, "12345678") + answer(1));
  EXPECT_EQ((co_await fetching.wait()).value(), "200 hi");
  EXPECT_THAT(co_await server.frames(),
              ElementsAre("SETTINGS ACK", "PONG 12345678", "GOAWAY NO_ERROR", "closed"));
  EXPECT_TRUE(co_await std::move(closed));
}

// The responses take several turns, and after the first the answer to the ping cannot be written.
ASYNC_TEST(Connection, DeliversAllThatWasReadBeforeTheServerWent) {
  TestServer server;
  co_await server.greet();
  std::vector<async::TaskHandle<std::string>> fetching;
  std::string answers = frame(ping, 0, 0, "12345678");
  for (StreamId id = 1; id < 200; id += 2) {
    fetching.push_back(server.fetch(request()));
    answers += answer(id);
  }
  co_await server.frames();
  EXPECT_TRUE(co_await server.stream->write_all(answers));
  server.stream.reset();
  for (auto& each : fetching) EXPECT_EQ((co_await each.wait()).value(), "200 hi");
}

ASYNC_TEST(Connection, SendsWithinTheWindowsAndTakesTurns) {
  TestServer server;
  co_await server.greet({.initial_window_size = 0});
  auto first = server.fetch(request(Method::post(), std::string(40'000, 'a')));
  co_await server.frames();
  auto second = server.fetch(request(Method::post(), std::string(40'000, 'b')));
  EXPECT_THAT(co_await server.frames(), ElementsAre(EndsWith("content-length=40000")));
  co_await server.send(window(1, 50'000) + window(3, 50'000));
  EXPECT_THAT(co_await server.frames(),
              ElementsAre("DATA 1 16384", "DATA 3 16384", "DATA 1 16384", "DATA 3 16383"));
  co_await server.send(window(0, 7232));
  EXPECT_THAT(co_await server.frames(), ElementsAre("DATA 1 7232 END"));
}

ASYNC_TEST(Connection, FollowsTheServersInitialWindow) {
  TestServer server;
  co_await server.greet({.initial_window_size = 10});
  auto first = server.fetch(request(Method::post(), std::string(100, 'a')));
  EXPECT_THAT(co_await server.frames(), Contains("DATA 1 10"));
  co_await server.send(setting(4, 0) + window(1, 15));
  EXPECT_THAT(co_await server.frames(), ElementsAre("SETTINGS ACK", "DATA 1 5"));
  co_await server.send(window(1, largest_window) + window(1, 1));
  EXPECT_THAT(co_await server.frames(), ElementsAre("RESET 1 FLOW_CONTROL_ERROR"));

  auto second = server.fetch(request(Method::post(), std::string(100, 'b')));
  co_await server.frames();
  co_await server.send(window(3, largest_window) + setting(4, 1));
  EXPECT_THAT(co_await server.frames(), ElementsAre("GOAWAY FLOW_CONTROL_ERROR", "closed"));
}

ASYNC_TEST(Connection, ForgetsTheWindowOfAStreamThatHasSentAll) {
  TestServer server;
  co_await server.greet({.initial_window_size = 0});
  auto fetching = server.fetch(request(Method::post(), std::string("a")));
  co_await server.frames();
  co_await server.send(window(1, largest_window));
  EXPECT_THAT(co_await server.frames(), ElementsAre("DATA 1 1 END"));
  co_await server.send(setting(4, default_window) + answer(1));
  EXPECT_EQ((co_await fetching.wait()).value(), "200 hi");
}

ASYNC_TEST(Connection, FollowsTheServersFrameSize) {
  TestServer server;
  co_await server.greet({.max_frame_size = 20'000});
  auto fetching = server.fetch(request(Method::post(), std::string(30'000, 'a')));
  EXPECT_THAT(co_await server.frames(),
              ElementsAre(StartsWith("HEADERS 1"), "DATA 1 20000", "DATA 1 10000 END"));
}

ASYNC_TEST(Connection, HoldsTheServerToASmallerTable) {
  const std::string entry = "\x40" + field("a", "b").substr(1);
  for (const bool shrinks : {true, false}) {
    TestServer server({.header_table_size = 0});
    auto fetching = server.fetch(request());
    co_await server.greet();
    co_await server.send(head(1, (shrinks ? "\x20" : "") + status_200 + times(2, entry), true));
    EXPECT_EQ((co_await fetching.wait()).value() == "200 ", shrinks);
  }
}

ASYNC_TEST(Connection, SplitsALargeHeaderBlock) {
  TestServer server;
  co_await server.greet();
  auto large = request();
  std::ignore = large.headers.append("x", std::string(40'000, 'X'));
  auto fetching = server.fetch(std::move(large));
  EXPECT_THAT(co_await server.frames(),
              ElementsAre("HEADERS 1 END", "CONTINUATION 1", EndsWith("XXX")));
}

ASYNC_TEST(Connection, WaitsForTheServersLimitOfStreams) {
  TestServer server;
  co_await server.greet({.max_concurrent_streams = 1});
  auto first = server.fetch(request());
  co_await server.frames();
  auto dropped = server.fetch(request(Method::put()));
  auto third = server.fetch(request(Method::head()));
  EXPECT_THAT(co_await server.frames(), IsEmpty());
  dropped = {};
  first = {};
  EXPECT_THAT(co_await server.frames(),
              ElementsAre("RESET 1 CANCEL", StartsWith("HEADERS 3 :method=HEAD")));
  co_await server.send(answer(1) + head(3, status_200 + field("content-length", "9"), true));
  EXPECT_EQ((co_await third.wait()).value(), "200 ");
  EXPECT_THAT(co_await server.frames(), IsEmpty());
  co_await async::sleep(31s);
  co_await server.send(frame(ping, flag::ack, 0, "12345678"));
  co_await server.frames();
  co_await server.send(frame(data, 0, 1));
  EXPECT_THAT(co_await server.frames(), ElementsAre("RESET 1 STREAM_CLOSED"));
}

ASYNC_TEST(Connection, GivesBackTheWindowOfPaddingAndOfWhatWasRead) {
  TestServer server({.initial_connection_window = default_window, .initial_stream_window = 600});
  co_await server.greet();
  auto sending = async::spawn("request", server.client->send(request()));
  co_await server.frames();
  co_await server.send(head(1) + frame(data, flag::padded, 1, "\xff" + std::string(255, 0)));
  EXPECT_THAT(co_await server.frames(), ElementsAre("WINDOW 1 256"));

  auto response = (co_await sending.wait()).value().value();
  co_await server.send(frame(data, 0, 1, std::string(600, 'x')));
  EXPECT_THAT(co_await server.frames(), IsEmpty());
  EXPECT_EQ((co_await response.body.next()).value().size(), 600u);
  EXPECT_THAT(co_await server.frames(), ElementsAre("WINDOW 1 600"));

  co_await server.send(times(2, frame(data, 0, 1, std::string(16000, 'x'))));
  EXPECT_THAT(co_await server.frames(),
              ElementsAre("RESET 1 FLOW_CONTROL_ERROR", "WINDOW 0 32856"));
}

ASYNC_TEST(Connection, HoldsNoMoreThanItsWindowForAReaderThatSleeps) {
  TestServer server({.initial_connection_window = default_window});
  auto sending = async::spawn("request", server.client->send(request()));
  co_await server.greet();
  co_await server.send(head(1) + times(4, frame(data, 0, 1, std::string(16384, 'x'))));
  EXPECT_THAT(co_await server.frames(), ElementsAre("GOAWAY FLOW_CONTROL_ERROR", "closed"));
}

ASYNC_TEST(Connection, StopsReadingAServerThatFloodsAndDoesNotRead) {
  for (const std::string& bytes : {frame(ping, 0, 0, "12345678"), frame(settings, 0, 0)}) {
    TestServer server;
    co_await server.greet();
    const std::string burst = times(1000, bytes);
    std::size_t sent = 0;
    while (sent < (2 << 20) && co_await async::timeout(1s, server.send(burst))) {
      sent += burst.size();
      co_await async::sleep(1s);  // or there would be too many at once
    }
    EXPECT_LT(sent, 2u << 20);
  }
}

ASYNC_TEST(Connection, EndsAFloodOfFramesThatBringNothing) {
  const std::string idle[] = {frame(ping, flag::ack, 0, "12345678"), frame(data, 0, 1),
                              head(1, field(":status", "102")), frame(FrameType{99}, 0, 0)};
  for (const std::string& bytes : idle) {
    TestServer server;
    auto fetching = server.fetch(request());
    co_await server.greet();
    co_await server.send((bytes == idle[1] ? head(1) : "") + times(10'001, bytes));
    EXPECT_THAT(co_await server.frames(), ElementsAre("GOAWAY ENHANCE_YOUR_CALM", "closed"));
  }
}

ASYNC_TEST(Connection, OutlastsWhatNeedsNoAnswer) {
  TestServer server;
  auto first = server.fetch(request());
  co_await server.greet();
  auto second = server.fetch(request());
  co_await server.frames();
  co_await server.send(times(
      3'000, reset_with(Reason::cancel) + frame(data, 0, 1) + head(3, field(":status", "100"))));
  co_await async::sleep(1s);
  co_await server.send(head(3) + times(9'000, frame(data, 0, 3)) +
                       frame(data, flag::end_stream, 3, "hi"));
  EXPECT_EQ((co_await second.wait()).value(), "200 hi");
  EXPECT_THAT(co_await server.frames(), ElementsAre("RESET 1 STREAM_CLOSED"));
}

ASYNC_TEST(Connection, GivesUpAfterTooManyStreamErrors) {
  TestServer server;
  co_await server.greet();
  for (StreamId id = 1; id <= 2049; id += 2) {
    auto fetching = server.fetch(request());
    co_await async::sleep(1s);
    co_await server.send(head(id, ""));
    const std::string outcome = (co_await fetching.wait()).value();
    EXPECT_EQ(outcome.contains("too_many_internal_resets"), id == 2049);
  }
}

ASYNC_TEST(Connection, ReadsAnUploadNoFasterThanItLeaves) {
  TestServer server;
  co_await server.greet({.initial_window_size = largest_window});
  co_await server.send(window(0, 1 << 30));
  std::size_t taken = 0;
  auto fetching = server.fetch(request(Method::post(), http::Body(std::make_unique<Zeros>(taken))));
  co_await async::sleep(1s);
  EXPECT_GT(taken, 1u << 20);
  EXPECT_LT(taken, 2u << 20);
  co_await server.send(head(1, field(":status", "413"), true));
  EXPECT_EQ((co_await fetching.wait()).value(), "413 ");
  EXPECT_EQ((co_await server.frames()).back(), "RESET 1 CANCEL");

  fetching = server.fetch(request(Method::post(), http::Body(std::make_unique<Zeros>(taken), 5)));
  EXPECT_EQ((co_await fetching.wait()).value(),
            "user body write aborted: body is longer than announced");
}

Task<http::Result<http::Response>> open_tunnel(TestServer* server, std::string block) {
  auto sending =
      async::spawn("request", server->client->send(request(Method::connect(), {}, "edge:443")));
  EXPECT_THAT(co_await server->frames(),
              ElementsAre("HEADERS 1 :method=CONNECT :authority=edge:443"));
  co_await server->send(head(1, block));
  co_return (co_await sending.wait()).value();
}

ASYNC_TEST(Tunnel, CarriesBytesBothWays) {
  TestServer server;
  co_await server.greet({.initial_window_size = 4000});
  auto response = co_await open_tunnel(&server, status_200 + field("content-length", "0"));
  CO_ASSERT(response && response->upgraded);
  async::ByteStream& tunnel = *response->upgraded;
  server.client.reset();

  const std::string packet(5000, 'x');
  auto writing = async::spawn("writer", tunnel.write_all(packet));
  EXPECT_THAT(co_await server.frames(), ElementsAre("DATA 1 4000"));
  EXPECT_FALSE(writing.ended());
  co_await server.send(window(1, 1000));
  EXPECT_TRUE((co_await writing.wait()).value());
  EXPECT_TRUE(co_await tunnel.shutdown());
  EXPECT_THAT((co_await server.frames()).back(), EndsWith("END"));

  co_await server.send(frame(data, 0, 1, "one") + frame(data, 0, 1) +
                       frame(data, flag::end_stream, 1, "two"));
  EXPECT_EQ(co_await tunnel.read_to_end(99), "onetwo");
  EXPECT_THAT(co_await server.frames(), ElementsAre("GOAWAY NO_ERROR", "closed"));
}

ASYNC_TEST(Tunnel, EndsWithAReset) {
  for (Reason reason : {Reason::cancel, Reason::connect_error}) {
    TestServer server;
    co_await server.greet();
    auto tunnel = (co_await open_tunnel(&server, status_200)).value().upgraded;
    co_await server.send(reset_with(reason));
    auto read = co_await tunnel->read_to_end(99);
    auto written = co_await tunnel->write_all("x");
    CO_ASSERT(!written);
    if (reason == Reason::cancel) {
      EXPECT_EQ(read, "");
      EXPECT_EQ(written.error(), error::IoKind::broken_pipe);
    } else {
      EXPECT_EQ(read, std::unexpected(written.error()));
      EXPECT_THAT(written.error().message(),
                  StartsWith("stream error received: connection established"));
    }
  }
}

ASYNC_TEST(Tunnel, NeedsA200WithoutABody) {
  TestServer created, with_body, extended;
  for (TestServer* server : {&created, &with_body, &extended}) co_await server->greet();
  EXPECT_FALSE((co_await open_tunnel(&created, field(":status", "201"))).value().upgraded);
  EXPECT_FALSE(co_await open_tunnel(&with_body, status_200 + field("content-length", "5")));
  EXPECT_THAT(co_await with_body.frames(), ElementsAre("RESET 1 INTERNAL_ERROR"));

  auto connect = request(Method::connect());
  connect.protocol = "connect-ip";
  auto fetching = extended.fetch(std::move(connect));
  EXPECT_THAT(
      co_await extended.frames(),
      ElementsAre(
          "HEADERS 1 :method=CONNECT :scheme=https :authority=host :path=/ :protocol=connect-ip"));
}

ASYNC_TEST(Pings, FindADeadServer) {
  TestServer server({.keep_alive_interval = 10s});
  co_await server.greet();
  co_await async::sleep(60s);
  EXPECT_THAT(co_await server.frames(), IsEmpty()) << "idle";
  auto fetching = server.fetch(request());
  EXPECT_THAT(co_await server.frames(), Contains("PING liveness"));
  co_await server.send(frame(ping, flag::ack, 0, "liveness"));
  const async::Instant answered_at = async::now();
  EXPECT_EQ((co_await fetching.wait()).value(), "http2 error: keep-alive timed out");
  EXPECT_EQ(async::now() - answered_at, 30s);
  EXPECT_THAT(co_await server.frames(), ElementsAre("PING liveness", "closed"));
}

ASYNC_TEST(Pings, AreAnsweredOnDemandOrEndTheConnection) {
  TestServer server;
  co_await server.greet();
  auto fetching = server.fetch(request());
  co_await server.frames();
  server.client->demand_answer(5s);
  EXPECT_THAT(co_await server.frames(), ElementsAre("PING liveness"));
  co_await server.send(frame(ping, flag::ack, 0, "liveness"));
  co_await async::sleep(1h);
  EXPECT_FALSE(fetching.ended());

  server.client->demand_answer(5s);
  const async::Instant demanded_at = async::now();
  EXPECT_EQ((co_await fetching.wait()).value(), "http2 error: keep-alive timed out");
  EXPECT_EQ(async::now() - demanded_at, 5s);
}

ASYNC_TEST(Pings, ThatWereNeverSentAreReportedOnce) {
  const events::Capture log;
  TestServer server;
  co_await server.greet();
  co_await server.send(times(3, frame(ping, flag::ack, 0, "12345678")));
  EXPECT_THAT(co_await server.frames(), IsEmpty());
  EXPECT_THAT(log.lines(), Contains(testing::ContainsRegex("WARN.*never sent")).Times(1));
}

ASYNC_TEST(Pings, GrowTheWindows) {
  TestServer server({.initial_stream_window = 15000, .adaptive_window = true});
  auto fetching = server.fetch(request());
  co_await server.greet();
  co_await server.send(head(1) + frame(data, 0, 1, std::string(0x3000, 'x')));
  EXPECT_THAT(co_await server.frames(), Contains("PING liveness"));
  co_await server.send(frame(ping, flag::ack, 0, "liveness"));
  EXPECT_THAT(co_await server.frames(), ElementsAre("SETTINGS 000400006000"));
}

}  // namespace
}  // namespace http2
