/*
 * Runs Jobs in a temporary root and talks to it through the client that the platform library
 * offers. The jobs share one small script that appends the job's label to a file, so the file's
 * text shows which programs were started and in what order. The test then takes job b through its
 * commands and compares the exit statuses.
 */
#include "launchd/jobs.h"

#include <gmock/gmock.h>

#include <csignal>
#include <filesystem>
#include <fstream>

#include "async/blocking.h"
#include "async/spawn.h"
#include "async/testing.h"
#include "async/time.h"
#include "fs/file.h"
#include "platform/launchd.h"
#include "platform/paths.h"
#include "platform/temporary_root.h"

namespace launchd {
namespace {

using namespace std::chrono_literals;

async::Task<int> launchctl(std::vector<std::string> words) {
  // Asking blocks its thread, and the jobs are served on this one, so it is done elsewhere;
  // otherwise no answer could come. A failed exchange gives -1, which differs from the statuses
  // expected below.
  auto answer = co_await async::blocking([words] { return platform::ask_launchd(words); });
  co_return answer ? answer->status : -1;
}

// Polls until there are at least count letters and has no time limit of its own. A file that does
// not exist yet reads as empty.
async::Task<std::string> starts(std::size_t count) {
  std::string all;
  while (all.size() < count) {
    all = fs::read_to_string_nofollow(platform::resolve("/starts")).value_or("");
    co_await async::sleep(5ms);
  }
  co_return all;
}

void install(const std::string& label, const std::string& keys) {
  const std::string folder = platform::resolve("/Library/LaunchDaemons");
  std::filesystem::create_directories(folder);
  std::ofstream(folder + "/" + label + ".plist")
      << "<dict><key>Label</key><string>" << label
      << "</string><key>ProgramArguments</key><array><string>/program</string><string>" << label
      << "</string></array>" << keys << "</dict>";
}

ASYNC_TEST_ON_THREADS(Jobs, RunAtLoadOrWhenTheyAreKicked) {
  platform::TemporaryRoot root;
  // The script gets its label as the first argument. exec puts sleep in the shell's place, so a
  // signal to the job's process reaches the program that is waiting.
  std::ofstream(platform::resolve("/program")) << R"(#!/bin/sh
printf $1 >>"$PLATFORM_ROOT/starts"
exec sleep 100)";
  std::filesystem::permissions(platform::resolve("/program"), std::filesystem::perms(0755));
  install("a", "<key>RunAtLoad</key><true/>");
  install("b", "");

  Jobs jobs;
  auto serving = async::spawn_local("jobs", jobs.run());
  EXPECT_EQ(co_await starts(1), "a");
  EXPECT_EQ(co_await launchctl({"kickstart", "system/b"}), 0);
  // Also shows that b stayed down until it was kicked, and that a was started only once.
  EXPECT_EQ(co_await starts(2), "ab");
  EXPECT_EQ(co_await launchctl({"bootout", "system/b"}), 0);
  // The job has left the map, for which bootout answers 3 and kickstart 113.
  EXPECT_EQ(co_await launchctl({"bootout", "system/b"}), 3);
  EXPECT_EQ(co_await launchctl({"kickstart", "system/b"}), 113);
  EXPECT_EQ(co_await launchctl({"bootstrap", "system", "/Library/LaunchDaemons/b.plist"}), 0);
  EXPECT_EQ(co_await launchctl({"bootstrap", "system", "/Library/LaunchDaemons/b.plist"}), 5);
  // b is loaded again but has no RunAtLoad, so there is no process to signal.
  EXPECT_EQ(co_await launchctl({"kill", "SIGKILL", "system/b"}), 3);
  EXPECT_EQ(co_await launchctl({"kill", "SIGKILL", "system/a"}), 0);
  // Ends run() first, so that nobody is served while the jobs stop.
  serving = {};
  // Less than the 20 seconds after which a program is killed, so the test fails if one ignores
  // SIGTERM.
  EXPECT_TRUE(co_await async::timeout(15s, jobs.stop()));
}

}  // namespace
}  // namespace launchd
