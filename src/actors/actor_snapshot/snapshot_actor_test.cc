#include "actor_snapshot/snapshot_actor.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "actor_snapshot/snapshot.h"
#include "async/testing.h"
#include "bus/testing.h"
#include "events/capture.h"
#include "fs/file.h"
#include "paths/paths.h"
#include "platform/paths.h"
#include "platform/temporary_root.h"

namespace actor_snapshot {
namespace {

using namespace std::chrono_literals;
using async::Task;
using testing::AllOf;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::StartsWith;

std::vector<std::string> files() {
  std::vector<std::string> files;
  for (const auto& file : std::filesystem::directory_iterator(paths::snapshots_dir()))
    if (file.path().extension() == ".log") files.push_back(file.path());
  return files;
}

Task<> wait_for_line(const events::Capture* log, std::string part) {
  auto has_part = [&](const std::string& line) { return line.contains(part); };
  for (int i = 0; i < 6000 && !std::ranges::any_of(log->lines(), has_part); ++i)
    co_await async::sleep(10ms);
}

ASYNC_TEST_ON_THREADS(SnapshotActor, RecordsTheWayToTheEdge) {
  platform::TemporaryRoot root;
  events::Capture log("snapshots-collection");
  bus::TestBus bus;
  bus.add<SnapshotActor>(paths::snapshots_dir());
  bus.start();
  co_await bus::send(snapshots::PathEvidence{{ip::Address(127, 0, 0, 1)},
                                             daemon_status::ConnectionRuntimeFailure::Dns});
  co_await wait_for_line(&log, "Snapshot completed");
  auto all = files();
  CO_ASSERT(all.size() == 1);
  EXPECT_THAT(all[0], MatchesRegex(".*/snapshots/[0-9]+-[0-9]+-[A-Za-z0-9]+\\.log"));
  std::string report = fs::read_to_string_nofollow(all[0]).value();
  EXPECT_THAT(report, AllOf(HasSubstr("|            Path Evidence >  trigger            |\n"),
                            HasSubstr("\nRuntimeFailure(Dns)"), HasSubstr("\n127.0.0.1\nOk("),
                            HasSubstr("\n127.0.0.1\nErr("), HasSubstr(">  network_info   ")));
}

ASYNC_TEST_ON_THREADS(SnapshotActor, MakesTenAtATime) {
  platform::TemporaryRoot root;
  std::string filter = platform::resolve("/sbin/pfctl");
  std::filesystem::create_directories(std::filesystem::path(filter).parent_path());
  std::ofstream(filter) << "#!/bin/sh\nsleep 100\n";
  std::filesystem::permissions(filter, std::filesystem::perms(0755));
  events::Capture log("snapshots-collection");
  bus::TestBus bus;
  bus.add<SnapshotActor>(paths::snapshots_dir());
  bus.start();
  for (int i = 0; i < 11; ++i) co_await bus::send(snapshots::FailedDnsTcp{});
  co_await wait_for_line(&log, "Snapshot completed");
  EXPECT_THAT(log.lines(),
              testing::Contains(HasSubstr("at concurrent capacity in_flight=10 cap=10")));
  EXPECT_EQ(files().size(), 10u);
}

ASYNC_TEST(SnapshotActor, RecordsAFailedRaceEveryTwelveMinutes) {
  platform::TemporaryRoot root;
  events::Capture log("snapshots-collection");
  bus::TestBus bus;
  bus.add<SnapshotActor>(paths::snapshots_dir());
  bus.start();
  for (async::Instant end = async::after(1h); async::now() < end;) {
    co_await bus::send(snapshots::HappyEyeballs{});
    co_await async::sleep(11s);
  }
  auto is_start = [](const std::string& line) { return line.contains("Started snapshot"); };
  EXPECT_EQ(std::ranges::count_if(log.lines(), is_start), 5);
}

Task<Sections> never_ends() {
  co_await async::sleep_until(async::never);
  co_return Sections();
}

ASYNC_TEST(Snapshot, SaysWhereItStands) {
  platform::TemporaryRoot root;
  Snapshot snapshot{"id", "Path Evidence", platform::root() + "/id.log"};
  auto running = async::spawn("snapshot", run_for_a_minute(snapshot, never_ends()));
  co_await async::sleep(59s);
  EXPECT_THAT(fs::read_to_string_nofollow(snapshot.path).value(),
              AllOf(StartsWith("Snapshot currently in-progress...\n\nId: id\nStarted at: 20"),
                    testing::EndsWith("Z\nTask: Path Evidence")));
  auto ended = co_await running.wait();
  EXPECT_EQ(ended->error().to_text(), "snapshot timed out after 60s");
  EXPECT_EQ(fs::read_to_string_nofollow(snapshot.path).value(), "Snapshot timed out after 60s\n");
}

TEST(Snapshot, HasABoxForEachSection) {
  EXPECT_EQ(format_snapshot_reports("Kind", {{"b", "\n two\n\nlines \n"}, {"a", "one"}}),
            "+---------------------------------+\n"
            "|            Kind >  a            |\n"
            "+---------------------------------+\none\n\n\n"
            "+---------------------------------+\n"
            "|            Kind >  b            |\n"
            "+---------------------------------+\ntwo\n\nlines");
  EXPECT_EQ(format_snapshot_reports("Kind", {}), "");
}

TEST(Snapshot, LooksAtEachAddressOnce) {
  auto pair = [](std::uint8_t last) {
    return registration::VaylSocketAddrPair{
        .v4 = {ip::Address(192, 0, 2, last), 443},
        .v6 = {ip::Address(0x2001, 0xdb8, 0, 0, 0, 0, 0, 1), 443}};
  };
  EXPECT_THAT(get_ips({pair(9), pair(1), pair(9)}),
              testing::ElementsAre(ip::Address(192, 0, 2, 1), ip::Address(192, 0, 2, 9),
                                   ip::Address(0x2001, 0xdb8, 0, 0, 0, 0, 0, 1)));
}

}  // namespace
}  // namespace actor_snapshot
