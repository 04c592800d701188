/*
 * Installs CrashReportLayer as the subscriber, logs or panics, and inspects the crash files that
 * result. The fixture holds a guard for the updater, without which capture() would write nothing,
 * and creates the crash-report directory, which the code under test does not do itself. What the
 * code logs under "no-filter" never reaches the files, so the tests read it through
 * events::Capture.
 */
#include "panic_logger/crash_reporter.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "events/capture.h"
#include "events/log.h"
#include "fs/file.h"
#include "paths/paths.h"
#include "platform/temporary_root.h"

namespace panic_logger {
namespace {

using testing::Contains;
using testing::HasSubstr;
using testing::MatchesRegex;

class CrashReports : public testing::Test {
 protected:
  // root_ and guard_ are members and thus exist before this body runs, so the directory is created
  // under the temporary root.
  CrashReports() {
    std::filesystem::create_directories(directory());
    events::install(std::make_shared<CrashReportLayer>());
  }
  // Uninstalls the layer while the guard and the root still exist, as members are destroyed after
  // this body.
  ~CrashReports() override { events::install(nullptr); }

  static std::filesystem::path directory() { return paths::crash_reports_path(); }
  static std::vector<std::filesystem::path> files() {
    std::vector<std::filesystem::path> found;
    for (const auto& entry : std::filesystem::directory_iterator(directory())) {
      found.push_back(entry.path());
    }
    return found;
  }
  static SentryEventDiskFormat read(const std::filesystem::path& path) {
    auto text = fs::read_to_string_nofollow(path).value();
    return record::from_json<SentryEventDiskFormat>(text).value();
  }

  platform::TemporaryRoot root_;
  CrashReporterGuard guard_ = setup_crash_reporting(EventSource::Updater);
};

TEST_F(CrashReports, MessagesForTheServiceAreWritten) {
  // More than the ring's 100 slots, so that the oldest are overwritten, as are those of an earlier
  // test in this process.
  for (int i = 0; i < 150; ++i) LOG_DEBUG_TO("here", "Step {}", i).with("to", "a").with("n", i);
  LOG_DEBUG_TO("no-filter", "of this code");
  LOG_WARN_TO("here", "Nearly");
  // Ordinary events, warnings included, are only remembered.
  EXPECT_THAT(files(), testing::IsEmpty());

  LOG_ERROR_TO("sentry-message", "Lost {}", 3).with("id", 7);
  ASSERT_EQ(files().size(), 1);
  auto path = files()[0];
  // The time is in nanoseconds since 1970, which has had 19 digits since 2001.
  EXPECT_THAT(path.filename(), MatchesRegex("updater_[0-9]{19}\\.json"));
  EXPECT_EQ(std::filesystem::status(path).permissions(), std::filesystem::perms(0600));

  auto written = read(path);
  EXPECT_EQ(written.daemon_instance_id, DaemonRunId::get());
  EXPECT_EQ(written.event_type, EventType::Message);
  EXPECT_EQ(*written.event.find("message"), json::Value("Lost 3"));
  EXPECT_EQ(*written.event.find("level"), json::Value("error"));
  EXPECT_EQ(*written.event.find("extra"), json::Value(json::Object{{"id", 7}}));
  auto& crumbs = *written.event.find("breadcrumbs")->find("values")->as_array();
  ASSERT_EQ(crumbs.size(), 100);
  // 150 steps and "Nearly" make 151 breadcrumbs, of which the first 51, steps 0 to 50, are gone.
  // The "no-filter" line takes no slot.
  EXPECT_EQ(*crumbs[0].find("message"), json::Value("Step 51"));
  EXPECT_EQ(*crumbs[0].find("data"), json::Value(json::Object{{"to", "a"}, {"n", 51}}));
  EXPECT_EQ(*crumbs[99].find("message"), json::Value("Nearly"));
  EXPECT_EQ(*crumbs[99].find("level"), json::Value("warning"));
}

TEST_F(CrashReports, StopWhenTheDirectoryIsFull) {
  // Makes 256 entries together with the 255 files below, which would be the limit if directories
  // counted.
  std::filesystem::create_directory(directory() / "does not count");
  for (int i = 0; i < 255; ++i) std::ofstream(directory() / std::to_string(i)) << "";
  auto event = SentryEventDiskFormat::from_event(json::Object{{"event_id", "e"}}, EventSource::Gui);
  events::Capture log("no-filter");
  // The first call writes the 256th file and the second drops the event, which is a success all
  // the same.
  for (int i = 0; i < 2; ++i) EXPECT_TRUE(write_event_to_disk(event));
  // 256 files and the directory.
  EXPECT_EQ(files().size(), 257);
  EXPECT_THAT(log.lines(),
              testing::ElementsAre("DEBUG no-filter: Processed crash report id=e outcome=Written",
                                   "DEBUG no-filter: Processed crash report id=e outcome=Dropped"));
}

TEST_F(CrashReports, AreLostWithoutTheirDirectory) {
  std::filesystem::remove_all(directory());
  events::Capture log("no-filter");
  // The guard lets capture() go as far as the write, whose failure is logged and not passed on;
  // the empty backtrace is accepted.
  report_panic("It broke", {});
  EXPECT_THAT(log.lines(), Contains(HasSubstr("Failed to serialize sentry event err=")));
  EXPECT_FALSE(std::filesystem::exists(directory()));
}

// One nanosecond before 1970 gives -1, which shows both the unit and that the sign is kept.
TEST(SentryEventFilename, CountsNanoseconds) {
  SentryEventFilename name = {timing::DateTime::from_text("1969-12-31T23:59:59.999999999Z").value(),
                              EventSource::PacketTunnel};
  EXPECT_EQ(name.name(), "packet_tunnel_-1.json");
}

}  // namespace
}  // namespace panic_logger
