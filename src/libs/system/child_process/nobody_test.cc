#include "child_process/nobody.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include "async/testing.h"
#include "events/capture.h"

namespace child_process {
namespace {

using testing::Contains;
using testing::ElementsAre;

// The launcher starts this very program again. The C library hands its arguments to constructors,
// which run before the main function of the tests.
[[gnu::constructor]] void begin(int count, char** arguments) {
  exec_as_nobody_if_requested({arguments, static_cast<std::size_t>(count)});
}

class NobodyTest : public testing::Test {
 protected:
  void SetUp() override {
    if (::geteuid() != 0) GTEST_SKIP() << "only root can become another user";
  }
  static ChildOutput launch(std::string program, std::vector<std::string> arguments = {}) {
    async::Runtime runtime({.threads = 1});
    auto ended = runtime.block_on(launch_command_as_nobody(program, arguments));
    EXPECT_TRUE(ended);
    return ended.value_or(ChildOutput{});
  }
};

TEST_F(NobodyTest, NothingIsLeftOfTheDaemon) {
  EXPECT_EQ(launch("/usr/bin/id", {"-un"}).output, "nobody\n");
  EXPECT_EQ(launch("/usr/bin/id", {"-Gn"}).output, launch("/usr/bin/id", {"-gn"}).output);
  EXPECT_EQ(launch("/usr/bin/env").output, "");
}

TEST_F(NobodyTest, TellsWhyNothingRuns) {
  auto ended = launch("/no where");
  EXPECT_EQ(ended.status.code(), 126);
  EXPECT_EQ(ended.error,
            "--internal-exec-as-nobody: Unable to execute \"/no where\": No such file or directory "
            "(os error 2)\n");
}

TEST_F(NobodyTest, FollowsStandardErrorAndHidesCredentials) {
  events::Capture log("child_process");
  std::vector<std::string> lines;
  const secret::Text input("three");
  async::Runtime runtime({.threads = 1});
  auto ended = runtime.block_on(launch_command_as_nobody_following_stderr(
      "/bin/sh", {"-e", "-c", "cat; printf 'one\\r\\n\\n\\377two' >&2"},
      [&](std::string_view line) { lines.emplace_back(line); }, input));
  ASSERT_TRUE(ended);
  EXPECT_THAT(lines, ElementsAre("one", "", "\uFFFDtwo"));
  EXPECT_EQ(ended->output, "three");
  EXPECT_EQ(ended->error, "one\r\n\n\xfftwo");
  EXPECT_THAT(log.lines(), Contains("DEBUG child_process::nobody: Launching process "
                                    "cmd_name=/bin/sh cmd_args=[\"-e\", \"-c\"]"));
}

}  // namespace
}  // namespace child_process
