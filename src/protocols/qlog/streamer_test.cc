/*
 * Tests the streamer against a sink that notes its calls, then together with the file sink. The
 * first two tests check which calls arrive, in what order and with what times. The last two read
 * the file back and look at whole records, buffering and the size limit. Inner scopes matter here,
 * because dropping the streamer is what finishes the log.
 */
#include "qlog/streamer.h"

#include <gmock/gmock.h>

#include "events/capture.h"
#include "platform/paths.h"
#include "platform/temporary_root.h"
#include "qlog/quic_connection_events.h"
#include "qlog/writer.h"

namespace qlog {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

// Lives outside the sink, which holds a reference to it, so a test can read the calls after the
// streamer and its sink are gone.
struct Calls {
  std::vector<std::string> made;
  bool broken = false;
};

// Wants no key updates.
class RecordingSink : public QlogSink {
 public:
  explicit RecordingSink(Calls& calls) : calls_(calls) {}

  Result start_log(const QlogSeq&) override { return note("start"); }
  Result add_event(const Event& event, json::Layout) override {
    return note(std::to_string(event.time));
  }
  Result add_json_event(const JsonEvent&, json::Layout) override { return note("json"); }
  Result finish_log() override { return note("finish"); }
  bool should_log(EventType type) const override { return type != EventType::KeyUpdated; }

 private:
  Result note(std::string call) {
    // A call that fails is not noted, so the broken start leaves no trace in `made`.
    if (calls_.broken) return std::unexpected(Error{Error::Io});
    calls_.made.push_back(std::move(call));
    return {};
  }

  Calls& calls_;
};

constexpr Instant start(10s);

// The streamer cannot be moved, so the braces build it directly in the caller's variable.
QlogStreamer streamer_for(std::unique_ptr<QlogSink> sink) {
  return {{}, {}, start, {}, Importance::base, TimePrecision::microseconds, std::move(sink)};
}

TEST(Streamer, FiltersAndStampsBetweenStartAndDrop) {
  Calls calls;
  {
    auto streamer = streamer_for(std::make_unique<RecordingSink>(calls));
    auto add = [&](EventData data, Instant at = start) {
      return streamer.add_event_data_with_instant(data, at);
    };
    calls.broken = true;
    EXPECT_EQ(streamer.start_log().error().kind, Error::Io);
    EXPECT_EQ(add(quic::ConnectionStarted{}).error().kind, Error::NotReady);
    calls.broken = false;
    EXPECT_TRUE(streamer.start_log());
    EXPECT_EQ(streamer.start_log().error().kind, Error::Skipped);

    // The first event is stopped by the level, Importance::base; the next is of the type that
    // RecordingSink refuses.
    EXPECT_EQ(add(quic::MtuUpdated{}).error().kind, Error::Skipped);
    EXPECT_EQ(add(quic::KeyUpdated{}).error().kind, Error::Skipped);
    EXPECT_TRUE(add(quic::ConnectionStarted{}, start - 1s));
    // Cut to microseconds this is 2.345 ms, and std::to_string() prints six decimals: 2.345000.
    EXPECT_TRUE(add(quic::ParametersSet{}, start + 2'345'678ns));
  }
  EXPECT_THAT(calls.made, ElementsAre("start", "0.000000", "2.345000", "finish"));
}

TEST(Streamer, ALogThatNeverStartedIsNotFinished) {
  Calls calls;
  // The temporary is destroyed at the end of this statement, without a start.
  streamer_for(std::make_unique<RecordingSink>(calls));
  EXPECT_THAT(calls.made, ElementsAre());
}

TEST(WriterSink, WritesWholeRecordsAndTheRestAtTheEnd) {
  platform::TemporaryRoot root;
  std::string path = platform::resolve("/" + qlog_file_name("abc"));
  auto records = [&] {
    std::string content = fs::read_to_string_nofollow(path).value();
    EXPECT_TRUE(content.ends_with('\n'));
    // JSON escapes control characters inside strings, so each 0x1E byte begins one record.
    return std::ranges::count(content, '\x1e');
  };
  {
    auto streamer = streamer_for(make_qlog_writer_from_path(path, 1000).value());
    ASSERT_TRUE(streamer.start_log());
    for (int i = 0; i < 20; ++i)
      ASSERT_TRUE(streamer.add_event_data_with_instant(quic::ConnectionStarted{}, start));
    // The header and 20 events make 21 records; the last ones still wait in the buffer until the
    // drop.
    EXPECT_LT(records(), 21);
  }
  EXPECT_EQ(records(), 21);
  EXPECT_EQ(make_qlog_writer_from_path(path + ".d/x").error().kind(), error::IoKind::not_found);
}

TEST(WriterSink, EndsATraceThatHasReachedItsLargestSize) {
  platform::TemporaryRoot root;
  const std::string path = platform::resolve("/" + qlog_file_name("abc"));
  events::Capture log("qlog");
  {
    auto streamer = streamer_for(make_qlog_writer_from_path(path, 100, 5000).value());
    ASSERT_TRUE(streamer.start_log());
    for (int i = 0; i < 1000; ++i)
      std::ignore = streamer.add_event_data_with_instant(quic::ConnectionStarted{}, start);
    // Once the limit is hit the sink wants nothing more, so callers can skip building events.
    EXPECT_FALSE(streamer.should_log(EventType::ConnectionStarted));
  }
  const std::string content = fs::read_to_string_nofollow(path).value();
  EXPECT_TRUE(content.size() > 4000 && content.size() <= 5000 && content.ends_with('\n'));
  EXPECT_EQ(log.lines().size(), 1u);
}

}  // namespace
}  // namespace qlog
