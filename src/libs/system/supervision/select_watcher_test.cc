/*
 * Sends a quick and a slow handler through one watcher and compares its whole log, from the first
 * entry to the end of its task.
 */
#include "supervision/select_watcher.h"

#include <gmock/gmock.h>

#include <optional>

#include "async/testing.h"
#include "events/capture.h"

using namespace std::chrono_literals;

ASYNC_TEST(SelectArmWatcher, ReportsArmsThatTakeLong) {
  events::Capture log("supervision::select_watcher");
  // Optional, so that the test can destroy the watcher before it reads the log.
  std::optional watcher = supervision::SelectArmWatcher::start("loop", 15s);
  {
    auto guard = watcher->in_branch("quick");
    co_await async::sleep(1s);
  }
  {
    auto guard = watcher->in_branch("slow");
    // Passes the deadlines at 15 s and 30 s and ends before the one at 45 s, hence two lines about
    // it.
    co_await async::sleep(40s);
  }
  watcher.reset();
  // Gives the detached task time to notice the closed channel and write its last line.
  co_await async::sleep(1s);
  EXPECT_THAT(log.lines(),
              testing::ElementsAre(
                  "TRACE supervision::select_watcher: Entering: [loop] arm=quick",
                  "DEBUG supervision::select_watcher: Exiting: [loop] arm=quick elapsed=1s",
                  "TRACE supervision::select_watcher: Entering: [loop] arm=slow",
                  "DEBUG supervision::select_watcher: Running past deadline: [loop] arm=slow "
                  "deadline=15s "
                  "elapsed=15s",
                  "DEBUG supervision::select_watcher: Running past deadline: [loop] arm=slow "
                  "deadline=15s "
                  "elapsed=30s",
                  "DEBUG supervision::select_watcher: Exiting: [loop] arm=slow elapsed=40s",
                  "DEBUG supervision::select_watcher: Stopping arm watcher for [loop]"));
}
