/*
 * Runs the watcher on real files below a temporary root. The first test checks which events end a
 * wait and that many end it once; the second breaks the watched directory and has a spawned task
 * repair it while waits are repeatedly dropped. Both depend on real time, so their delays must fit
 * the one-second pause in next_event.
 */
#include "fs/file_watcher.h"

#include <gmock/gmock.h>

#include <filesystem>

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

async::Task<> write_later(std::string path) {
  co_await async::sleep(50ms);
  std::ignore = atomic_write_with(path, "x");
}

// True means that the watcher reported something, false that a whole second went by without a
// report.
auto next_event(FileWatcher& watcher) { return async::timeout(1s, watcher.next_event()); }

ASYNC_TEST(FileWatcher, CollapsesWhatHappensToItsFile) {
  platform::TemporaryRoot root;
  std::string directory = platform::resolve("/data/updater");
  auto watcher = fs::FileWatcher::start(directory + "/sentinel");
  CO_ASSERT(watcher);
  std::ignore = atomic_write_with(directory + "/other", "x");
  EXPECT_FALSE(co_await next_event(*watcher));

  // Ten writes before the first wait must end one wait only, so the second one times out.
  for (int i = 0; i < 10; ++i) std::ignore = atomic_write_with(directory + "/sentinel", "x");
  EXPECT_TRUE(co_await next_event(*watcher));
  EXPECT_FALSE(co_await next_event(*watcher));
  std::ignore = remove_file_nofollow(directory + "/sentinel");
  EXPECT_TRUE(co_await next_event(*watcher));

  // The write comes 50 ms later, when the wait is already pending, and the capitals check that
  // letter case is ignored.
  auto later = async::spawn("writer", write_later(directory + "/SENTINEL"));
  EXPECT_TRUE(co_await next_event(*watcher));
}

async::Task<> make_directory_later(std::string path) {
  // Longer than the pause of 1 s: the attempt after about 1 s still finds the broken directory,
  // the one after about 2 s finds the new one.
  co_await async::sleep(1500ms);
  std::filesystem::remove(path);
  std::filesystem::create_directory(path);
}

ASYNC_TEST(FileWatcher, BeginsAnewAfterAFailure) {
  platform::TemporaryRoot root;
  events::Capture log("fs");
  std::string directory = platform::resolve("/data");
  auto watcher = fs::FileWatcher::start(directory + "/sentinel");
  CO_ASSERT(watcher);

  std::filesystem::remove(directory);
  // A link to itself never resolves, so no watch can start here until the repair.
  std::filesystem::create_symlink(directory, directory);  // to itself
  // The loop below allows fewer than 30 timeouts of 100 ms, about 3 s, while recovery takes about
  // 2 s. If each dropped wait began the pause anew, it would never succeed.
  auto repair = async::spawn("repair", make_directory_later(directory));
  // As by an owner that has other things to do meanwhile.
  int dropped = 0;
  while (!co_await async::timeout(100ms, watcher->next_event())) CO_ASSERT(++dropped < 30);
  // One warning only, since the failed attempts to restart are not logged.
  EXPECT_THAT(log.lines(), ElementsAre(HasSubstr("Watching file for create, modify, and remove"),
                                       StartsWith("WARN fs::file_watcher: File watcher error")));
  std::ignore = atomic_write_with(directory + "/sentinel", "x");
  EXPECT_TRUE(co_await next_event(*watcher));
  EXPECT_FALSE(co_await next_event(*watcher));
}

TEST(FileWatcher, NeedsAName) {
  auto watcher = FileWatcher::start("/");
  ASSERT_FALSE(watcher);
  EXPECT_EQ(watcher.error().to_text(), "path has no file name");
}

}  // namespace
}  // namespace fs
