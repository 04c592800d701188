/*
 * Runs the postcheck with scripted checks in place of the real one, and with tasks that end or
 * throw at chosen moments. The tests cover the retries, the time limit, the choice of the reported
 * reason and the early end through a task. The last one covers the shutdown of the task set.
 */
#include "connection_config/postcheck.h"

#include <gmock/gmock.h>

#include "async/testing.h"
#include "events/capture.h"
#include "tls/handshake_error.h"

namespace connection_config {
namespace {

using namespace std::chrono_literals;
using connection_errors::VaylRuntimeError;
using connection_errors::VaylStartupError;
using connectivity_check::TraceFailed;
using testing::Contains;
using testing::HasSubstr;
using Checked = connectivity_check::Checked<edge::TraceResult>;

async::Task<Checked> at_once(Checked outcome) { co_return outcome; }

// The returned check counts down its own copy of `times`: with 2, the first two calls fail and the
// third passes. The default is far more rounds than the budget allows, so such a check never
// passes.
Check failing(TraceFailed::Kind kind, int times = 1000) {
  return [=](auto) mutable {
    return at_once(times-- > 0 ? Checked(std::unexpect, kind)
                               : edge::TraceResult{"1f1", "SJC", {}});
  };
}

// As a startup error, the DnsServeError becomes FailedToConnectDns.
async::Task<VaylRuntimeError> end_after(async::Duration delay) {
  co_await async::sleep(delay);
  co_return VaylRuntimeError{VaylRuntimeError::DnsServeError, error::Error("no sockets")};
}

// The unreachable co_return makes this a coroutine, so the exception ends up in the task's outcome
// and is not thrown at the caller of crash().
async::Task<VaylRuntimeError> crash() {
  throw std::runtime_error("broken");
  co_return {};
}

ASYNC_TEST(Postcheck, PassesLateAndReportsTheFailureBefore) {
  events::Capture log("structlog");
  ComponentTasks tasks;
  auto checked = co_await run_connectivity_postcheck({}, &tasks, failing(TraceFailed::Dns, 2));
  CO_ASSERT(checked && *checked);
  // One event for the whole run: the result is Ok, the error that of the second failure.
  EXPECT_THAT(log.lines(), testing::ElementsAre(testing::ContainsRegex("Ok.*DnsLookup")));
}

ASYNC_TEST(Postcheck, GivesUpWithinTenSecondsAndFailsOnlyWithAReason) {
  ComponentTasks tasks;
  async::Instant start = async::now();
  auto checked = co_await run_connectivity_postcheck({}, &tasks, failing(TraceFailed::Dns));
  CO_ASSERT(!checked);
  EXPECT_EQ(checked.error().kind, VaylStartupError::FailedConnectivityCheck);
  // The pauses are random, so only a range can be expected. A pause that would overrun the budget
  // is not begun, which keeps the total below the limit.
  EXPECT_THAT(async::now() - start, testing::AllOf(testing::Gt(3s), testing::Le(10s)));

  checked = co_await run_connectivity_postcheck({}, &tasks,
                                                failing(TraceFailed::NetworkTraceOutsideTunnel));
  // The outer result is a success, the trace inside it is empty.
  EXPECT_TRUE(checked && !*checked);
}

// Names are asked for over TLS too, so with a wrong date any of the checks may be the first to
// fail.
ASYNC_TEST(Postcheck, TellsAWrongDateWhicheverCheckFailsLast) {
  // The last value marks the certificate as refused because of its dates, which is what separates
  // WrongDate from TLSInterceptionDetected.
  const tls::HandshakeError too_early{tls::HandshakeError::Kind::certificate, "not yet valid",
                                      true};
  const http_client::Error refused(http_client::Error::Kind::connect, url::Url(), too_early);
  const TraceFailed trace{TraceFailed::NetworkTraceInsideTunnel,
                          connectivity_check::TraceError{refused}};
  ComponentTasks tasks;
  // Only the second round meets the wrong date. The rounds after it fail with Dns again and must
  // not replace it.
  auto checked = co_await run_connectivity_postcheck({}, &tasks, [&, count = 0](auto) mutable {
    return at_once(++count == 2 ? Checked(std::unexpect, trace)
                                : Checked(std::unexpect, TraceFailed::Dns));
  });
  CO_ASSERT(!checked);
  EXPECT_EQ(checked.error().to_debug(), "FailedConnectivityCheck(WrongDate)");
}

ASYNC_TEST(Postcheck, EndsWithATaskOfTheComponent) {
  ComponentTasks tasks;
  tasks.spawn("serving", end_after(1s));
  async::Instant start = async::now();
  auto checked = co_await run_connectivity_postcheck({}, &tasks, failing(TraceFailed::Dns));
  CO_ASSERT(!checked);
  EXPECT_EQ(checked.error().kind, VaylStartupError::FailedToConnectDns);
  // The task ends during a pause or between two checks, and the wait stops at that moment, not at
  // the end of the pause.
  EXPECT_EQ(async::now() - start, 1s);
  // The postcheck has taken the ended task out of the set, so its error is reported only once.
  EXPECT_EQ((co_await tasks.get_next_error()).kind, VaylRuntimeError::EmptyTaskMap);
}

ASYNC_TEST(ComponentTasks, ShutDownHoweverEachHasEnded) {
  events::Capture log;
  ComponentTasks tasks;
  tasks.spawn("running", end_after(1h));
  tasks.spawn("failed", end_after(0s));
  tasks.spawn("crashed", crash());
  // Gives the second and third tasks time to end by themselves, while the first is still asleep
  // when the abort comes.
  co_await async::sleep(1s);
  co_await tasks.logging_shutdown("Test");
  EXPECT_TRUE(tasks.empty());
  for (auto line : {"Task completed successfully", "Cancelled Test task experienced error",
                    "Cancelled Test task experienced panic"})
    EXPECT_THAT(log.lines(), Contains(HasSubstr(line)).Times(1));
}

}  // namespace
}  // namespace connection_config
