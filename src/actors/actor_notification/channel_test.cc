/*
 * Runs the channel against a service made of a queue and a log, and checks at which second it
 * connects and what it acknowledges. Tests push strings into the queue; the transport reads them
 * as text, as a pong or as the end of the connection. The queue belongs to the service, so what
 * one connection has not read is read by the next. Expected times follow from the waits in the
 * tests added up since the service was made.
 */
#include "actor_notification/channel.h"

#include <gmock/gmock.h>

#include <deque>

#include "async/channel.h"
#include "async/spawn.h"
#include "async/testing.h"
#include "events/capture.h"

namespace actor_notification {
namespace {

using namespace std::chrono_literals;
using async::Task;
using testing::ElementsAre;

std::string update(std::string_view id) {
  return R"({"type":"notification","data":{"action":"update-config"},"id":")" + std::string(id) +
         "\"}";
}

// The service, as far as one device sees it. Times are seconds since the start.
struct Service : NotificationConnector {
  struct Transport : NotificationTransport {
    Service& service;
    explicit Transport(Service& its) : service(its) {}

    Task<Transported<TransportData>> read_data() override {
      // Two strings have a meaning of their own: "end" closes the stream and "pong" answers a
      // ping. The rest goes to the channel as text.
      auto data = co_await service.pushed.receive();
      if (!data || *data == "end")
        co_return std::unexpected(TransportError{TransportError::EndOfStream});
      if (*data == "pong") co_return TransportData{.is_pong = true, .text = {}};
      co_return TransportData{.text = *std::move(data)};
    }
    Task<Transported<>> send_text(std::string text) override {
      // Pings are not noted, so the log holds just connects and acknowledgements.
      if (text != "ping") {
        service.note(text);
      } else if (service.answers_pings) {
        service.push.send("pong");
      }
      co_return {};
    }
    Task<Transported<>> close() override {
      ++service.closed;
      co_return {};
    }
  };

  Task<error::Result<std::unique_ptr<NotificationTransport>>> connect(
      api_session::GuildSessionContext) const override {
    // The interface makes connect const, yet the log must grow. Casting is allowed because the
    // tests create the service as a non-const object.
    const_cast<Service*>(this)->note("connect");
    if (!accepts) co_return std::unexpected("refused");
    co_return std::make_unique<Transport>(const_cast<Service&>(*this));
  }

  void note(std::string_view what) {
    // Whole seconds, rounded down: an event at 2.4 s is noted as 2.
    const auto seconds = std::chrono::duration_cast<std::chrono::seconds>(async::now() - start);
    log.push_back(std::to_string(seconds.count()) + " " + std::string(what));
  }
  // Empties the log, so each expectation sees only what came since the one before.
  std::vector<std::string> take_log() { return std::exchange(log, {}); }

  int closed = 0;
  bool accepts = true;
  bool answers_pings = true;
  const async::Instant start = async::now();
  std::vector<std::string> log;
  async::UnboundedSender<std::string> push;
  async::Receiver<std::string> pushed;

  Service() : Service(async::unbounded_channel<std::string>()) {}
  explicit Service(async::UnboundedChannel<std::string> channel)
      : push(std::move(channel.sender)), pushed(std::move(channel.receiver)) {}
};

Task<> listen(std::shared_ptr<const NotificationConnector> service,
              NotificationChannel::Handler handler,
              std::shared_ptr<async::Notify> doubts = std::make_shared<async::Notify>()) {
  // The channel lives in the coroutine's frame, so dropping the task destroys it and closes its
  // connection.
  NotificationChannel channel({}, std::move(service), std::move(doubts), std::move(handler));
  co_await channel.run();
}
Task<> ignore(notifications::Notification) { co_return; }

ASYNC_TEST(Channel, TriesLessAndLessOftenWhileItIsRefused) {
  events::Capture log("actor_notification");
  auto service = std::make_shared<Service>();
  service->accepts = false;
  auto doubts = std::make_shared<async::Notify>();
  auto channel = async::spawn("channel", listen(service, ignore, doubts));
  co_await async::sleep(59min);
  // The pauses grow from 15 s to 5 min with jitter, so only a range is certain. All failures have
  // the same text, which is why a single warning is expected within the hour.
  EXPECT_THAT(service->take_log(),
              testing::SizeIs(testing::AllOf(testing::Ge(8), testing::Le(16))));
  EXPECT_THAT(log.lines(), testing::Contains(testing::StartsWith("WARN")).Times(1));

  // The network may be another. That is no reason to ask in a circle, though.
  for (int i = 0; i < 10; ++i) {
    doubts->notify_one();
    co_await async::sleep(1s);
  }
  EXPECT_THAT(service->take_log(), testing::SizeIs(testing::Le(2)));
  co_await async::sleep(15s);
  // The doubts above leave an attempt waiting until 15 s after the last one, and it falls into
  // this span.
  EXPECT_THAT(service->take_log(), testing::SizeIs(1));
}

ASYNC_TEST(Channel, ThatIsHungUpOnConnectsAnewAtOnceButNotForEver) {
  auto service = std::make_shared<Service>();
  // The first end is answered at once and the second with a pause. The third meets the connection
  // after that pause, and the fourth connection lasts.
  for (int i = 0; i < 3; ++i) service->push.send("end");
  auto channel = async::spawn("channel", listen(service, ignore));
  co_await async::sleep(14s);
  EXPECT_THAT(service->take_log(), ElementsAre("0 connect", "0 connect"));
  co_await async::sleep(5min);
  EXPECT_THAT(service->take_log(), testing::SizeIs(2));
  service->push.send("end");
  co_await async::sleep(1s);
  // 14 s + 5 min = 314 s. The connection has lasted longer than 15 s by then, so it is again
  // replaced at once.
  EXPECT_THAT(service->take_log(), ElementsAre("314 connect"));
}

ASYNC_TEST(Channel, HangsUpOnAServiceThatIsSilent) {
  auto service = std::make_shared<Service>();
  auto channel = async::spawn("channel", listen(service, ignore));
  co_await async::sleep(1h);
  EXPECT_THAT(service->take_log(), ElementsAre("0 connect"));
  service->answers_pings = false;
  co_await async::sleep(61s);
  // The ping at 3600 s stays unanswered, so the connection is given up at 3630. The next one pings
  // as soon as it is made and ends at 3660; both lasted 30 s, so neither is followed by a pause.
  EXPECT_THAT(service->take_log(), ElementsAre("3630 connect", "3660 connect"));
  EXPECT_EQ(service->closed, 2);
  channel = {};
  // Closing runs in a task of its own, which needs a moment to get its turn.
  co_await async::sleep(1ms);
  EXPECT_EQ(service->closed, 3);
}

ASYNC_TEST(Channel, GivesNoMoreTimeForBeingDoubted) {
  auto service = std::make_shared<Service>();
  service->answers_pings = false;
  auto doubts = std::make_shared<async::Notify>();
  auto channel = async::spawn("channel", listen(service, ignore, doubts));
  for (int i = 0; i < 4; ++i) {
    co_await async::sleep(10s);
    doubts->notify_one();
  }
  // The first ping goes out at 0 s. The doubts at 10 and 20 s ping again, but the pong stays due
  // at 30.
  EXPECT_THAT(service->take_log(), ElementsAre("0 connect", "30 connect"));
}

ASYNC_TEST(Channel, AcknowledgesWhatWasHandledASecondAfterTheFirst) {
  std::vector<std::string> handled;
  auto service = std::make_shared<Service>();
  auto handle = [&handled](notifications::Notification notification) {
    handled.push_back(notification.id);
    return ignore(std::move(notification));
  };
  auto channel = async::spawn("channel", listen(service, handle));
  // Does not parse, so it is skipped: it appears neither among the handled nor in an
  // acknowledgement.
  service->push.send("no notification");
  for (const char* id : {"a", "b", "c", "d"}) {
    service->push.send(update(id));
    // The four arrive at 0, 0.6, 1.2 and 1.8 s. The first batch goes out at 1 s with a and b, the
    // second starts with c and goes out at 2.2 s.
    co_await async::sleep(600ms);
  }
  // Acknowledgements that a lost connection leaves unsent go out on the next one.
  service->push.send(update("e"));
  // The connection ends at 2.4 s, before e is acknowledged. Its time, 3.4 s, stays in force on the
  // new connection.
  service->push.send("end");
  co_await async::sleep(5s);
  EXPECT_THAT(handled, ElementsAre("a", "b", "c", "d", "e"));
  EXPECT_THAT(service->take_log(),
              ElementsAre("0 connect", R"(1 {"action":"checkpoint","params":["a","b"]})",
                          R"(2 {"action":"checkpoint","params":["c","d"]})", "2 connect",
                          R"(3 {"action":"checkpoint","params":["e"]})"));

  // The service sends again what a lost connection has kept it from knowing.
  service->push.send(update("e"));
  service->push.send(update("f"));
  co_await async::sleep(5s);
  EXPECT_THAT(handled, ElementsAre("a", "b", "c", "d", "e", "f"));
  // Both arrive at 7.4 s and are acknowledged at 8.4. The id of e is known, so it is acknowledged
  // again without reaching the handler.
  EXPECT_THAT(service->take_log(), ElementsAre(R"(8 {"action":"checkpoint","params":["e","f"]})"));
}

}  // namespace
}  // namespace actor_notification
