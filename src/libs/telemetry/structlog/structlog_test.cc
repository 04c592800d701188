/*
 * Checks the layer through the real logging macros. The fixture installs a subscriber that wraps
 * the layer, passes it the events it wants and collects the other messages as text, so a test can
 * see both the records in the channel and what the layer logs about itself. The last test installs
 * the layer alone, from within a task.
 */
#include "structlog/structlog.h"

#include <gmock/gmock.h>

#include "async/testing.h"
#include "events/log.h"

namespace structlog {
namespace {

using testing::ElementsAre;

async::Task<std::optional<std::string>> version() { co_return "15.1.0"; }
// Suspends before it answers, so the look-up needs a runtime that can run timers.
async::Task<std::optional<std::string>> giving_up() {
  co_await async::sleep(std::chrono::milliseconds(1));
  co_return std::nullopt;
}

// The layer in the place of the whole log, and what it logs itself.
class StructLog : public testing::Test {
 protected:
  // The log is global to the process, so a subscriber left in place would receive the events of
  // later tests.
  ~StructLog() override { events::install(nullptr); }

  void install(StructLogLayer::OsVersion os_version = version) {
    log_ = std::make_shared<Log>(channel_.sender, std::move(os_version));
    events::install(log_);
  }

  struct Log final : events::Subscriber {
    Log(async::Sender<json::Value> uploader, StructLogLayer::OsVersion os_version)
        : layer(std::move(uploader), std::move(os_version)) {}
    // Leaves the decision to wants(), which sees each event's site.
    events::Interest interest(const events::CallSite&) override { return events::Interest::ask; }
    bool wants(const events::CallSite& site, const events::OpenSpan*) override {
      // Drops only events that have a structlog target but are too fine for the layer. Those of
      // other targets go on to be collected.
      return layer.interest(site) == events::Interest::always ||
             !site.target().starts_with("structlog");
    }
    void on_event(const events::Event& event) override {
      if (layer.interest(event.site) == events::Interest::always) {
        layer.on_event(event);
      } else {
        auto* error = event.fields.find("error");
        // The layer's own failures arrive here, with the error appended: "Failed to send
        // structured log to uploader Full(..)".
        others.push_back(std::string(event.message) + (error ? " " + error->to_text() : ""));
      }
    }
    StructLogLayer layer;
    std::vector<std::string> others;
  };

  // Room for two records, so that a third one without a reader overflows.
  async::Channel<json::Value> channel_ = async::channel<json::Value>(2);
  std::shared_ptr<Log> log_;
};

TEST_F(StructLog, MakesRecords) {
  install();
  std::uint8_t bytes[] = {1, 171, 255};
  LOG_INFO_TO("structlog::vpn", "Changed")
      .with("action", "start")
      .with("version", "replaced")
      .with("count", 3)
      .with("bytes", std::vector(bytes, bytes + 3));
  auto record = channel_.receiver.try_receive();
  ASSERT_TRUE(record);
  std::vector<std::string> keys;
  for (const auto& member : *record->as_object()) keys.push_back(member.key);
  // "version" keeps the place of the event's field although its value is replaced, so it comes
  // before "count".
  EXPECT_THAT(keys,
              ElementsAre("message", "action", "version", "count", "bytes", "client_sample_rate",
                          "app_version", "os", "os_version", "timestamp", "session_id"));
  EXPECT_EQ(*record->find("version"), json::Value(0));
  EXPECT_EQ(*record->find("count"), json::Value(3));
  EXPECT_EQ(*record->find("bytes"), json::Value("[01 ab ff]"));
  EXPECT_EQ(*record->find("os_version"), json::Value("15.1.0"));
  // In microseconds since 1970 this is in November 2023. A time in milliseconds would be a
  // thousand times smaller and fail.
  EXPECT_GT(record->find("timestamp")->as_i64(), 1'700'000'000'000'000);

  LOG_TRACE_TO("structlog", "too fine");
  LOG_INFO_TO("struct", "another target");
  EXPECT_FALSE(channel_.receiver.try_receive());
}

TEST_F(StructLog, SaysWhatIsLost) {
  install();
  // Records 0 and 1 fill the channel, and 2 is lost.
  for (int i = 0; i < 3; ++i) LOG_INFO_TO("structlog", "{}", i);
  EXPECT_THAT(log_->others, ElementsAre("Failed to send structured log to uploader Full(..)"));
  {
    // Moving the receiver into a scope destroys it at the brace, which closes the channel.
    auto gone = std::move(channel_.receiver);
  }
  LOG_INFO_TO("structlog", "3");
  EXPECT_EQ(log_->others.back(), "Failed to send structured log to uploader Closed(..)");
}

// From a task, which cannot wait for the one that reads the version.
ASYNC_TEST_ON_THREADS(StructLogVersion, IsUnknownWhenTheLookUpGivesUp) {
  auto [sender, receiver] = async::channel<json::Value>(2);
  events::install(std::make_shared<StructLogLayer>(sender, giving_up));
  for (int i = 0; i < 2; ++i) LOG_INFO_TO("structlog", "record");
  events::install(nullptr);
  // Both records carry the fallback: the second reuses the stored result.
  for (int i = 0; i < 2; ++i) {
    auto record = receiver.try_receive();
    CO_ASSERT(record);
    EXPECT_EQ(*record->find("os_version"), json::Value("unknown"));
  }
}

}  // namespace
}  // namespace structlog
