/*
 * Checks `FileWatcher` against real files below a temporary root. The tests cover which changes
 * are reported, how a burst is merged, how the watch recovers when its directory breaks, and a
 * path without a file name. `event_now` polls once to show whether an event is already waiting;
 * changes that must arrive during a wait come from spawned tasks.
 */
#include "fs/file_watcher.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "async/join.h"
#include "async/spawn.h"
#include "async/testing.h"
#include "async/time.h"
#include "events/capture.h"
#include "fs/atomic_write.h"
#include "fs/remove.h"
#include "platform/paths.h"
#include "platform/temporary_root.h"

namespace fs {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

// The delay lets the test begin waiting before the file is written.
async::Task<> write_later(std::string path) {
  co_await async::sleep(50ms);
  std::ignore = atomic_write_with(path, "x");
}

// Linux has queued an event before the call that caused it returns.
auto event_now(FileWatcher& watcher) { return async::poll_once(watcher.next_event()); }

ASYNC_TEST_ON_THREADS(FileWatcher, CollapsesWhatHappensToItsFile) {
  platform::TemporaryRoot root;
  std::string directory = platform::resolve("/data/updater");
  auto watcher = fs::FileWatcher::start(directory + "/sentinel");
  CO_ASSERT(watcher);
  // A neighbour in the same directory must not cause an event.
  std::ignore = atomic_write_with(directory + "/other", "x");
  EXPECT_FALSE(co_await event_now(*watcher));

  for (int i = 0; i < 10; ++i) std::ignore = atomic_write_with(directory + "/sentinel", "x");
  EXPECT_TRUE(co_await event_now(*watcher));
  // The single event above has used up all ten writes.
  EXPECT_FALSE(co_await event_now(*watcher));
  std::ignore = remove_file_nofollow(directory + "/sentinel");
  EXPECT_TRUE(co_await event_now(*watcher));

  // The name differs from the watched one only in case, and must still be reported.
  auto later = async::spawn("writer", write_later(directory + "/SENTINEL"));
  EXPECT_TRUE(co_await async::timeout(10s, watcher->next_event()));
}

async::Task<> make_directory_later(std::string path) {
  co_await async::sleep(100ms);
  // The link has to go first, since a directory cannot be created where it stands.
  std::filesystem::remove(path);
  std::filesystem::create_directory(path);
}

ASYNC_TEST_ON_THREADS(FileWatcher, BeginsAnewAfterAFailure) {
  platform::TemporaryRoot root;
  events::Capture log("fs");
  std::string directory = platform::resolve("/data");
  auto watcher = fs::FileWatcher::start(directory + "/sentinel");
  CO_ASSERT(watcher);

  // This call removes only an empty directory, so nothing may be written there earlier in the
  // test.
  std::filesystem::remove(directory);
  // Looking up such a path fails with `ELOOP`, so the directory cannot be watched until the
  // repair.
  std::filesystem::create_symlink(directory, directory);  // to itself
  auto repair = async::spawn("repair", make_directory_later(directory));
  // The sentinel has not been written yet, so this event comes from the watcher's recovery.
  EXPECT_TRUE(co_await async::timeout(10s, watcher->next_event()));
  // Exactly two lines: the failure is logged once, however long the repair takes.
  EXPECT_THAT(log.lines(), ElementsAre(HasSubstr("Watching file for create, modify, and remove"),
                                       StartsWith("WARN fs::file_watcher: File watcher error")));
  std::ignore = atomic_write_with(directory + "/sentinel", "x");
  EXPECT_TRUE(co_await event_now(*watcher));
  EXPECT_FALSE(co_await event_now(*watcher));
}

TEST(FileWatcher, NeedsAName) {
  auto watcher = FileWatcher::start("/");
  ASSERT_FALSE(watcher);
  EXPECT_EQ(watcher.error().to_text(), "path has no file name");
}

}  // namespace
}  // namespace fs
