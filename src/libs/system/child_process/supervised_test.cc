/*
 * Drives real shells and perl through supervise() and spawn_supervised(), and judges them by the
 * report and by the end of a pipe. Tests that ask whether the processes are gone first move the
 * read end out of the child, because it ends only once the last holder of the write end has
 * exited.
 */
#include "child_process/supervised.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <csignal>

#include "async/testing.h"
#include "async/time.h"

namespace child_process {
namespace {

using namespace std::chrono_literals;
using async::Child;
using Kind = SupervisionError::Kind;

Child::Command shell(std::string script) {
  return {.program = "/bin/sh",
          .arguments = {"-c", std::move(script)},
          .environment = {"PATH=/usr/bin:/bin"},
          .input = Child::Stream::pipe,
          .output = Child::Stream::pipe,
          .error = Child::Stream::pipe};
}

ASYNC_TEST_ON_THREADS(Supervised, ReportsOnce) {
  auto child = spawn_supervised(shell("head -c 1000000 /dev/zero; echo failed >&2; exit 3"));
  CO_ASSERT(child);
  // The wait is given up at once, and the report must stay for the next call.
  EXPECT_FALSE(co_await async::timeout(0s, child->wait()));  // takes nothing
  auto report = co_await child->wait();
  CO_ASSERT(report);
  // A raw wait status keeps the exit code in its second byte: exit 3 is 3 << 8, or 0x300.
  EXPECT_EQ(report->status.raw, 0x300);
  EXPECT_EQ(report->output.size(), 1'000'000u);
  EXPECT_EQ(report->error, "failed\n");
  EXPECT_EQ((co_await child->wait()).error().kind, Kind::driver_stopped);
}

ASYNC_TEST_ON_THREADS(Supervised, AChildThatLosesItsInputMayEndByItself) {
  // More than a pipe holds: nobody may stop reading before the child has ended.
  auto child = spawn_supervised(shell("read line; head -c 1000000 /dev/zero; exit 5"));
  CO_ASSERT(child);
  auto report = co_await child->cancel_and_wait();
  CO_ASSERT(report);
  EXPECT_EQ(report->status.code(), 5);
  EXPECT_EQ(report->output, "");
}

// Ignored signals stay ignored in the sleeps that the shell starts, and none of them reads the
// input, so neither a closed input nor SIGTERM ends this group.
ASYNC_TEST_ON_THREADS(Supervised, TheWholeGroupIsStoppedWithAStubbornChild) {
  // The pipe tells when the last of the group has gone: nobody else holds its other end.
  auto started = Child::start(shell("trap '' TERM; sleep 1000 & sleep 1000; sleep 1000"));
  CO_ASSERT(started);
  auto output = std::move(started->output);
  auto child = supervise(std::move(*started));

  auto start = async::now();
  auto report = co_await child.cancel_and_wait();
  CO_ASSERT(report);
  EXPECT_EQ(report->status.signal(), SIGKILL);
  EXPECT_GE(async::now() - start, 2s);
  EXPECT_TRUE(co_await async::timeout(10s, output.read_to_end(0)));
}

ASYNC_TEST_ON_THREADS(Supervised, AChildCannotEscapeByLeavingItsGroup) {
  // Perl moves into the test's own process group and then writes one byte, so the read below
  // returns only after the move. A signal to the child's current group would now hit the test
  // itself.
  auto script = "setpgrp(0, " + std::to_string(::getpgrp()) + "); syswrite(STDOUT, 1); sleep 1000";
  auto started = Child::start({.program = "/usr/bin/perl",
                               .arguments = {"-e", std::move(script)},
                               .output = Child::Stream::pipe});
  CO_ASSERT(started);
  std::array<std::uint8_t, 1> left;
  EXPECT_TRUE(co_await started->output.read_exact(left));
  EXPECT_EQ(::getpgid(started->process()), ::getpgrp());
  auto child = supervise(std::move(*started));
  auto report = co_await async::timeout(10s, child.cancel_and_wait());
  CO_ASSERT(report && *report);
  EXPECT_EQ((*report)->status.signal(), SIGKILL);
}

ASYNC_TEST_ON_THREADS(Supervised, IsStoppedWhenNobodyWantsItAnyMore) {
  auto started = Child::start(shell("sleep 1000"));
  CO_ASSERT(started);
  auto output = std::move(started->output);
  {
    // Destroyed at the end of this block without a wait, which is all that tells the supervisor to
    // stop.
    auto dropped = supervise(std::move(*started));
  }
  EXPECT_TRUE(co_await async::timeout(10s, output.read_to_end(0)));
}

TEST(Supervised, TellsWhatFailed) {
  auto child = spawn_supervised({.program = "/nowhere"});
  ASSERT_FALSE(child);
  EXPECT_EQ(child.error().to_text(),
            "failed to spawn supervised child: No such file or directory (os error 2)");
}

}  // namespace
}  // namespace child_process
