/*
 * Runs the cleanup against a temporary root, with files whose ages lie just on either side of each
 * limit, and then looks at which names are left. The helpers make files and set their times back,
 * since a file is as old as its modification time says. The first test follows the endless task
 * through two rounds, the second calls the buffer pass alone, and the last checks the names that
 * captures get in an archive.
 */
#include "captures/cleanup.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>

#include "async/spawn.h"
#include "async/testing.h"
#include "async/time.h"
#include "captures/capture_file.h"
#include "events/capture.h"
#include "paths/paths.h"
#include "platform/temporary_root.h"

namespace captures {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

void set_age(const std::string& path, std::chrono::seconds age) {
  auto time = std::chrono::floor<std::chrono::seconds>(async::wall_now() - age);
  timespec modified = {.tv_sec = time.time_since_epoch().count(), .tv_nsec = 0};
  const timespec times[] = {modified, modified};
  // Without AT_SYMLINK_NOFOLLOW the age meant for a link would land on the file it points to.
  ASSERT_EQ(::utimensat(AT_FDCWD, path.c_str(), times, AT_SYMLINK_NOFOLLOW), 0);
}

// Makes a file with its directories.
void write(const std::string& path, std::chrono::seconds age) {
  std::filesystem::create_directories(std::filesystem::path(path).parent_path());
  std::ofstream(path) << "capture";
  set_age(path, age);
}

std::vector<std::string> names_in(const std::string& directory) {
  std::vector<std::string> names;
  for (const auto& entry : std::filesystem::directory_iterator(directory)) {
    names.push_back(entry.path().filename());
  }
  return names;
}

ASYNC_TEST(CaptureCleanup, RemovesFilesPastTheLimitOfTheirKind) {
  platform::TemporaryRoot root;
  std::string qlogs = paths::qlog_path();
  write(qlogs + "/old", 4h);
  write(qlogs + "/new", 2h);
  std::string packets = paths::packet_capture_path();
  write(packets + "/old", 73h);
  write(packets + "/new", 71h);
  // The link is given 100 hours, past the limit that removes the 73-hour file, and still has to
  // stay.
  std::filesystem::create_symlink("new", packets + "/link");
  set_age(packets + "/link", 100h);
  write(paths::connectivity_checks_path() + "/old", 73h);
  const std::string traces = paths::traceroutes_path();
  for (const char* name : {"/first", "/second"}) {
    write(traces + name, 2h);
    // Two files of 10 MiB make 20 MiB, more than the 16 MiB that reports may take, so one must go
    // although neither is expired.
    std::filesystem::resize_file(traces + name, 10 << 20);
  }
  // Resizing has set both modification times to the present, so this line is what makes "first"
  // the older of the two.
  set_age(traces + "/first", 3h);

  events::Capture log("captures");
  auto task = async::spawn("cleanup", capture_cleanup_task(qlogs));
  co_await async::sleep(1s);
  EXPECT_THAT(names_in(qlogs), ElementsAre("new"));
  EXPECT_THAT(names_in(packets), UnorderedElementsAre("new", "link"));
  EXPECT_THAT(names_in(paths::connectivity_checks_path()), IsEmpty());
  EXPECT_THAT(names_in(traces), ElementsAre("second"));
  EXPECT_THAT(log.lines(), testing::Contains(HasSubstr("Removing expired capture file capture_file="
                                                       "CaptureFile { modification_time: ")));

  write(packets + "/late", 73h);
  // The file is old enough to go at once, so only the pause between rounds keeps it. After 1 + 298
  // = 299 seconds the pause of 300 still lasts, and two seconds later the second round has run.
  co_await async::sleep(298s);
  EXPECT_TRUE(std::filesystem::exists(packets + "/late"));
  co_await async::sleep(2s);
  EXPECT_FALSE(std::filesystem::exists(packets + "/late"));
}

ASYNC_TEST(CaptureCleanup, TakesABufferToBeAsOldAsItsNewestFile) {
  platform::TemporaryRoot root;
  std::string buffers = paths::always_on_qlog_buffer_path();
  // Making files in a directory renews the directory's own time, so "old" can only expire by the 4
  // hours of its newest file, while "new" is held by its file of 2 hours.
  write(buffers + "/new/1", 10h);
  write(buffers + "/new/2", 2h);
  write(buffers + "/old/1", 10h);
  write(buffers + "/old/2", 4h);
  for (auto [name, age] : {std::pair("/empty-new", 1h), std::pair("/empty-old", 5h)}) {
    std::filesystem::create_directory(buffers + name);
    // With no files inside, the directory's own time decides: 1 hour is kept and 5 hours is past
    // the cutoff of 3.
    set_age(buffers + name, age);
  }
  // Old enough, but not a directory, so the buffer pass must not touch it.
  write(buffers + "/file", 10h);
  events::Capture log;
  co_await cleanup_always_on_qlog_buffers();
  EXPECT_THAT(names_in(buffers), UnorderedElementsAre("new", "empty-new", "file"));
  EXPECT_THAT(log.lines(),
              UnorderedElementsAre(HasSubstr("Removing expired always-on qlog buffer buffer_dir="),
                                   HasSubstr("Removing empty expired always-on qlog buffer")));
}

TEST(CaptureFormat, NamesCapturesForArchives) {
  platform::TemporaryRoot root;
  timing::WallTime created = timing::DateTime::from_text("2024-05-01T13:45:09Z")->time();
  EXPECT_EQ(CaptureFormat::pcap().format_display_filename(created, "/a/b.pcap"), "b.pcap");
  EXPECT_EQ(CaptureFormat::qlog("/q").format_display_filename(created, "/a/b.qlog"),
            "20240501-134509-b.qlog");
  EXPECT_EQ(CaptureFormat::qlog("/q").to_debug(), "Qlog(\"/q\")");
}

}  // namespace
}  // namespace captures
