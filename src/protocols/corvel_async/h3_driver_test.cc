// The driver on a simulated network, whose time passes only as the test says.

#include "corvel_async/h3_controller.h"

#include <gtest/gtest.h>

#include "async/spawn.h"
#include "async/testing.h"
#include "async/yield.h"
#include "corvel/test_link.h"
#include "corvel_async/application.h"
#include "corvel_h3/connection.h"

namespace corvel_async {
namespace {

using namespace std::chrono_literals;
using corvel_h3::Event;
using corvel_h3::Headers;

// The tests here give only the pseudo-headers they need; both sides of the link are this program's
// own libraries, so nothing asks for a path or an authority.
const Headers post = {{":method", "POST"}};
const Headers ok = {{":status", "200"}};

// Joins a client's driver to a server's HTTP/3 connection over a simulated link. No IoWorker runs
// here: advance() takes its place and keeps its order of reads, writes and on_sent().
class Scene {
 public:
  explicit Scene(std::uint64_t most_streams = 100)
      : link(corvel::test_config(false), server_config(most_streams)),
        client_(H3Controller::create()) {
    // Both HTTP/3 layers are attached after the transport's handshake. That is why server_ is an
    // optional, filled here and not among the initializers.
    EXPECT_TRUE(link.handshake());
    EXPECT_TRUE(client_.driver->on_conn_established(link.client()));
    server_.emplace(corvel_h3::Connection::with_transport(link.server(), {}).value());
  }

  // Does what the connection's worker does, and lets the test's tasks run.
  async::Task<> run_for(corvel::Duration duration) {
    // Time moves in steps of a millisecond, with a yield after each, so that tasks which wait for
    // the driver take turns with the network. The predicate does one turn and then gives false, so
    // it never asks for an early stop.
    for (const corvel::Instant end = link.now() + duration; link.now() < end;) {
      link.run_until([this] { return advance(), false; }, 1ms);
      co_await async::yield();
    }
  }

  RequestStream request(const Headers& headers, bool has_body) {
    return client_.controller.send_request(headers, has_body).value();
  }
  void respond(std::uint64_t id, bool fin) {
    server_->send_response_with_priority(link.server(), id, ok, {}, fin).value();
  }
  void send_body(std::uint64_t id, bool fin) {
    server_->send_body(link.server(), id, std::vector<std::uint8_t>(9), fin).value();
  }
  void stop_body(std::uint64_t id) {
    server_->shutdown_stream(link.server(), id, corvel::Shutdown::Read, corvel_h3::h3_no_error);
  }

  corvel::TestLink link;
  std::size_t requests_received = 0;
  std::size_t resets_received = 0;
  bool server_reads_bodies = true;

 private:
  static corvel::Config server_config(std::uint64_t most_streams) {
    corvel::Config config = corvel::test_config(true);
    config.set_initial_max_streams_bidi(most_streams);
    return config;
  }

  void advance() {
    EXPECT_TRUE(client_.driver->process_reads() && client_.driver->process_writes());
    client_.driver->on_sent();
    std::array<std::uint8_t, 65536> piece;
    // Polls until no event is left, so that the counters are up to date when run_for() returns.
    while (auto event = server_->poll(link.server())) {
      requests_received += event->kind == Event::Headers;
      resets_received += event->kind == Event::Reset;
      // The body is read and thrown away, which opens the flow control window again. With
      // server_reads_bodies off it stays unread, and an upload soon comes to a halt.
      while (event->kind == Event::Data && server_reads_bodies &&
             server_->recv_body(link.server(), event->id, piece)) {
      }
    }
  }

  H3Controller::WithDriver client_;
  std::optional<corvel_h3::Connection> server_;
};

async::Task<> upload_without_end(BodyWriter writer) {
  // Ends only when a write fails, so a test can tell from the ended task that the writer was told.
  // The writer belongs to the coroutine and goes with it.
  const std::vector<std::uint8_t> piece(BodyChunk::max_size);
  while (co_await writer.write(piece)) {
  }
}

ASYNC_TEST(H3Driver, ARequestGoesBeforeUploadsThatAreUnderWay) {
  Scene scene;
  scene.link.conditions.bits_per_second = 10'000'000;
  std::vector<RequestStream> requests;
  std::vector<async::TaskHandle<>> uploads;
  for (int i = 0; i < 4; ++i) {
    requests.push_back(scene.request(post, true));
    uploads.push_back(async::spawn("upload", upload_without_end(*std::move(requests[i].body))));
  }
  co_await scene.run_for(2s);
  // Counting starts at 5 because the four uploads are requests too. In 200 ms the link carries
  // about 250,000 bytes, so a request queued behind much upload data would come too late.
  for (std::size_t count = 5; count < 15; ++count) {
    requests.push_back(scene.request(post, false));
    co_await scene.run_for(200ms);
    EXPECT_EQ(scene.requests_received, count);
  }
}

ASYNC_TEST(H3Driver, HundredsOfRequestsAtOnceWaitForTheirTurnBesideAnUpload) {
  // The limit of 1000 streams is above the 601 requests, so the peer's stream limit is not what
  // holds them back.
  Scene scene(1000);
  scene.link.conditions.bits_per_second = 10'000'000;
  RequestStream upload = scene.request(post, true);
  auto uploading = async::spawn("upload", upload_without_end(*std::move(upload.body)));
  co_await scene.run_for(2s);
  std::vector<RequestStream> requests;
  for (int i = 0; i < 600; ++i) requests.push_back(scene.request(post, false));
  co_await scene.run_for(5s);
  EXPECT_EQ(scene.requests_received, 601u);
}

ASYNC_TEST(H3Driver, AWriterIsToldWhenTheResponseEndsAndItsBodyIsNotWanted) {
  Scene scene;
  scene.server_reads_bodies = false;
  RequestStream request = scene.request(post, true);
  auto upload = async::spawn("upload", upload_without_end(*std::move(request.body)));
  co_await scene.run_for(1s);
  scene.respond(0, true);
  // The response is complete by now, and a server may then refuse the rest of the body without
  // calling it an error. The unread upload is blocked at this point, so its writer has to be woken
  // to learn of it.
  scene.stop_body(0);
  co_await scene.run_for(1s);
  EXPECT_TRUE(upload.ended());
}

ASYNC_TEST(H3Driver, ARequestThatIsGivenUpSendsNoMoreOfItsBody) {
  Scene scene;
  scene.link.conditions.bits_per_second = 1'000'000;
  std::optional request = scene.request(post, true);
  // The driver does not run before run_for(), so all of this has to fit in the exchange's queue or
  // the write would never complete. At 1 Mbit/s it takes four seconds to send, so most of it is
  // still unsent when the request is dropped.
  CO_ASSERT(co_await request->body->write(std::vector<std::uint8_t>(500'000)));
  request->body->finish();
  co_await scene.run_for(500ms);
  EXPECT_EQ(scene.requests_received, 1u);
  request.reset();
  co_await scene.run_for(500ms);
  EXPECT_EQ(scene.resets_received, 1u);
}

ASYNC_TEST(H3Driver, AFlowEndsWithItsStreamHoweverManyCapsulesCame) {
  Scene scene;
  std::optional request = scene.request({{":method", "CONNECT"}, {":protocol", "p"}}, true);
  const DatagramFlow flow = *std::move(request->flow);
  // Drops the remaining ends, so that the flow alone holds the exchange and nobody is left to read
  // the body.
  request.reset();
  co_await scene.run_for(100ms);
  scene.respond(0, false);
  // Sends 21 pieces, the last with the fin. The driver has to get through them all to see the fin,
  // though no reader takes any.
  for (int i = 0; i <= 20; ++i) {
    scene.send_body(0, i == 20);
    co_await scene.run_for(100ms);
  }
  EXPECT_TRUE(flow.audit_stats().recvd_fin);
}

}  // namespace
}  // namespace corvel_async
