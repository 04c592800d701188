#include "child_process/command.h"

#include <gtest/gtest.h>

#include "async/testing.h"

namespace child_process {
namespace {

using namespace std::chrono_literals;
using Outcome = CommandResult::Outcome;

TEST(CommandLine, ShowsTheCommandAsReportsDo) {
  EXPECT_EQ(CommandLine({.program = "/bin/sh", .arguments = {"-c", "echo \"a b\""}}).display,
            R"(Command { std: "/bin/sh" "-c" "echo \"a b\"", kill_on_drop: false })");
}

ASYNC_TEST_ON_THREADS(Command, KeepsWhatWasWrittenByTheLimit) {
  auto run = [](std::string script, async::Duration limit) {
    return run_command_with_timeout(
        CommandLine({.program = "/bin/sh", .arguments = {"-c", std::move(script)}}), limit);
  };
  auto done = co_await run("echo out; echo err >&2; exit 4", 10s);
  EXPECT_EQ(done.outcome, Outcome::completed);
  EXPECT_EQ(done.status.code(), 4);
  EXPECT_EQ(done.output, "out\n");
  EXPECT_EQ(done.error, "err\n");

  auto late = co_await run("echo out; echo err >&2; exec /bin/sleep 1000", 500ms);
  EXPECT_EQ(late.outcome, Outcome::timed_out);
  EXPECT_EQ(late.output, "out\n");
  EXPECT_EQ(late.error, "err\nCommand timed out: deadline has elapsed");
  EXPECT_GE(late.elapsed, 500ms);

  auto none = co_await run_command_with_timeout(CommandLine({.program = "/nowhere"}), 1s);
  EXPECT_EQ(none.outcome, Outcome::no_exit_status);
  EXPECT_EQ(none.error, "Command failed with error: No such file or directory (os error 2)");
}

}  // namespace
}  // namespace child_process
