/*
 * Checks that the oldest part with a readable time decides, and that missing, unreadable and
 * linked parts are skipped.
 */
#include "actor_ipc/log_reach.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "platform/paths.h"
#include "platform/temporary_root.h"

namespace actor_ipc {
namespace {

TEST(OldestLogTime, IsThatOfTheOldestPartThatHasOne) {
  platform::TemporaryRoot root;
  const std::string log = platform::root() + "/log";
  EXPECT_EQ(oldest_log_time(log), std::nullopt);
  // 3.0019 seconds are 3001.9 milliseconds, cut to 3001.
  std::ofstream(log) << "1970-01-01T00:00:03.0019Z now\nfurther";
  EXPECT_EQ(oldest_log_time(log), 3001);
  // Two hours ahead of UTC, so this is 00:00:02 there, or 2000.
  std::ofstream(log + ".1") << "1970-01-01T02:00:02+02:00 earlier\n";
  std::ofstream(log + ".2") << "no time";
  // If the link were followed, the answer would be 3001 again.
  std::filesystem::create_symlink(log, log + ".3");
  EXPECT_EQ(oldest_log_time(log), 2000);
}

}  // namespace
}  // namespace actor_ipc
