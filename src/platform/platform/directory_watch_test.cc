#include "platform/directory_watch.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <poll.h>

#include <filesystem>
#include <fstream>
#include <functional>

#include "platform/paths.h"
#include "platform/temporary_root.h"

namespace platform {

void PrintTo(const FileEvent& event, std::ostream* out) {
  constexpr const char* kinds[] = {"created", "modified", "removed", "unknown"};
  *out << kinds[event.kind] << ' ' << event.name;
}

namespace {

namespace fs = std::filesystem;
using enum FileEvent::Kind;
using testing::AllOf;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;

class DirectoryWatchTest : public testing::Test {
 protected:
  static DirectoryWatch make(const fs::path& directory) {
    fs::create_directories(directory);
    return *DirectoryWatch::start(directory);
  }

  void write(const std::string& name) { std::ofstream(directory_ / name) << "text"; }

  // Linux has queued an event before the call that caused it returns.
  std::vector<FileEvent> events() { return *watch_.read_events(); }

  TemporaryRoot root_;
  fs::path directory_ = resolve("/above/directory");
  DirectoryWatch watch_ = make(directory_);
};

TEST_F(DirectoryWatchTest, TellsWhatHappensToItsEntries) {
  pollfd readable = {.fd = watch_.descriptor(), .events = POLLIN};
  EXPECT_EQ(poll(&readable, 1, 0), 0);
  write("a");
  EXPECT_EQ(poll(&readable, 1, 0), 1);
  EXPECT_THAT(events(), ElementsAre(FileEvent(created, "a"), FileEvent(modified, "a")));
  EXPECT_EQ(poll(&readable, 1, 0), 0);

  fs::last_write_time(directory_ / "a", {});
  EXPECT_THAT(events(), ElementsAre(FileEvent(modified, "a")));
  write("b");
  events();
  fs::rename(directory_ / "b", directory_ / "a");
  EXPECT_THAT(events(), ElementsAre(FileEvent(removed, "b"), FileEvent(created, "a")));
  std::ifstream(directory_ / "a").get();
  fs::create_directory(directory_ / "../beside");
  EXPECT_THAT(events(), IsEmpty());
  fs::remove(directory_ / "a");
  EXPECT_THAT(events(), ElementsAre(FileEvent(removed, "a")));
}

TEST_F(DirectoryWatchTest, ReportsThatEventsWereLost) {
  int capacity = 0;
  std::ifstream("/proc/sys/fs/inotify/max_queued_events") >> capacity;
  ASSERT_GT(capacity, 0);
  write("a");
  write("b");
  for (int i = 0; i <= capacity; ++i) fs::last_write_time(directory_ / (i % 2 ? "a" : "b"), {});
  EXPECT_THAT(events(), Contains(FileEvent(unknown, "")));
  write("c");
  EXPECT_THAT(events(), Contains(FileEvent(created, "c")));
}

TEST_F(DirectoryWatchTest, FollowsThePathWhenTheDirectoryIsReplaced) {
  auto elsewhere = [&, count = 0]() mutable {
    return resolve(fmt::format("/elsewhere{}", ++count));
  };
  const std::pair<const char*, std::function<void()>> removals[] = {
      {"removed", [&] { fs::remove_all(directory_); }},
      {"removed with what is above", [&] { fs::remove_all(directory_.parent_path()); }},
      {"renamed", [&] { fs::rename(directory_, elsewhere()); }},
      {"renamed above", [&] { fs::rename(directory_.parent_path(), elsewhere()); }},
  };
  for (const auto& [name, remove] : removals) {
    SCOPED_TRACE(name);
    remove();
    EXPECT_THAT(events(), Contains(FileEvent(unknown, "")));
    fs::create_directories(directory_);
    EXPECT_THAT(events(), Contains(FileEvent(unknown, "")));
    write("a");
    EXPECT_THAT(events(), Contains(FileEvent(created, "a")));

    // All at once, before anyone looks.
    remove();
    fs::create_directories(directory_);
    write("a");
    EXPECT_THAT(events(), Contains(FileEvent(unknown, "")));
    fs::remove(directory_ / "a");
    EXPECT_THAT(events(), Contains(FileEvent(removed, "a")));
  }
}

}  // namespace
}  // namespace platform
