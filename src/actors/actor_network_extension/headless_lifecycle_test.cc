/*
 * Tests how the end of an app run becomes a lifecycle result, without starting a real app. The
 * first two tests give supervise a child made of a cancellation token and a report channel, which
 * they fill themselves; the third calls run_installed where no app exists. Results are compared as
 * the text that describe makes of them.
 */
#include "actor_network_extension/headless_lifecycle.h"

#include "async/spawn.h"
#include "async/testing.h"
#include "async/time.h"
#include "platform/temporary_root.h"

namespace actor_network_extension {
namespace {

using namespace std::chrono_literals;
using child_process::SupervisedChild;

constexpr LifecycleOperation start{LifecycleOperation::startAndArmOnDemand};
constexpr LifecycleOperation stop{LifecycleOperation::stopAndDisarmOnDemand};

ASYNC_TEST(HeadlessLifecycle, BelievesOnlyAStatusAndALineThatAgree) {
  struct Case {
    LifecycleOperation operation;
    // Raw wait status: the exit code sits in the second byte, so 15 << 8 is an exit with 15, while
    // a bare 9 is death by signal 9.
    int wait_status;
    // Only the beginning of the description is compared, since UnexpectedResult goes on with
    // status and output.
    std::string output, expected;
  };
  const std::string line = "quorvane-packet-tunnel-lifecycle-outcome:v6:";
  const std::vector<Case> cases = {
      {start, 0, line + "0\n", "Completed"},
      {start, 15 << 8, line + "15\n", "BlockedBySystemPolicy"},
      {stop, 15 << 8, line + "15\n", "UnexpectedResult"},
      {stop, 11 << 8, line + "11\n", "DisarmPersistedButDisconnectUnconfirmed"},
      {start, 11 << 8, line + "11\n", "UnexpectedResult"},
      {start, 12 << 8, line + "0\n", "UnexpectedResult"},
      {start, 0, line + "0", "UnexpectedResult"},
      {start, 9, line + "0\n", "UnexpectedResult(signal: 9"},
      {start, 2 << 8, "", "ArgumentsRejected"},
      {start, 2 << 8, "usage", "UnexpectedResult"}};
  for (const Case& run : cases) {
    auto report = async::oneshot<SupervisedChild::Report>();
    // Sent before supervise runs, so the report is already there and the time limit plays no part.
    report.sender.send(child_process::ChildOutput{{run.wait_status}, run.output, ""});
    std::string result = describe(co_await supervise(
        SupervisedChild(async::CancellationToken(), std::move(report.receiver)), run.operation));
    EXPECT_TRUE(result.starts_with(run.expected)) << result << " for " << run.output;
  }
}

// Plays an app that ends only once it is cancelled, and then reports signal 9.
async::Task<> hang(async::CancellationToken ended,
                   async::OneshotSender<SupervisedChild::Report> report) {
  co_await ended.cancelled();
  report.send(child_process::ChildOutput{{9}, "", ""});
}

ASYNC_TEST(HeadlessLifecycle, EndsAnAppThatHangsAfterAMinute) {
  async::CancellationToken ended;
  auto report = async::oneshot<SupervisedChild::Report>();
  auto app = async::spawn("app", hang(ended, std::move(report.sender)));
  async::Instant began = async::now();
  auto result = co_await supervise(SupervisedChild(ended, std::move(report.receiver)), start);
  EXPECT_EQ(describe(result), "TimedOut(60s)");
  // The exact match needs a clock that the test controls.
  EXPECT_EQ(async::now() - began, 60s);
}

ASYNC_TEST(HeadlessLifecycle, KnowsThatTheAppIsNotInstalled) {
  platform::TemporaryRoot root;
  EXPECT_EQ(describe(co_await run_installed(stop)), "NotInstalled");
}

}  // namespace
}  // namespace actor_network_extension
