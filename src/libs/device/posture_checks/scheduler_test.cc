/*
 * Drives a Scheduler with made-up evaluations and reads its batches back as short strings of rule
 * ids. check_of() makes the rules, slowly() or measured_after() measures them, and next_ids()
 * waits for a batch. The tests depend on order: each next_ids() takes one batch off the queue, so
 * a batch left unread would turn up in the next expectation.
 */
#include "posture_checks/scheduler.h"

#include <gmock/gmock.h>

#include "async/testing.h"
#include "async/time.h"

namespace posture_checks {
namespace {

using namespace device_posture;
using namespace std::chrono_literals;

// Without an interval the schedule stays unset, which puts the rule in the cluster that is not
// repeated.
PostureCheck check_of(std::uint8_t id, std::optional<std::chrono::seconds> every = {}) {
  PostureCheck check{.id = {{id}}, .ty = rule::Firewall{}};
  if (every) check.schedule = Schedule{*every};
  return check;
}

// Takes four seconds; the rule 9 throws.
async::Task<Measurement> slowly(PostureCheck check) {
  co_await async::sleep(4s);
  // A rule that throws is left out of its batch and does not hold back the others: rules 1 and 9
  // together give "1".
  if (check.id.bytes[0] == 9) throw std::runtime_error("broken");
  co_return measured::Firewall{true};
}

// "none" means that no batch came within 24 hours; an empty string is a batch without results. Ids
// are joined without a separator, so they must stay below 10 to be told apart.
async::Task<std::string> next_ids(Scheduler* scheduler) {
  auto batch = co_await async::timeout(24h, scheduler->next_results());
  if (!batch) co_return "none";
  std::string ids;
  for (const auto& [id, result] : **batch) ids += std::to_string(id.bytes[0]);
  co_return ids;
}

ASYNC_TEST(Scheduler, RepeatsAClusterAfterItsIntervalAndKeepsUnchangedRules) {
  auto elsewhere = check_of(7, 300s);
  // The condition names another platform, so rule 7 is dropped and must not show up in any batch
  // or list.
  elsewhere.conditions = {PostureMatch{"windows"}};
  Scheduler scheduler({check_of(1, 300s), check_of(9, 300s), elsewhere}, slowly);
  EXPECT_EQ(co_await next_ids(&scheduler), "1");
  auto sent = async::now();

  // Rule 1 stays, 2 joins its cluster, 3 opens a new one that runs at once, 4 has to wait and 9
  // goes.
  scheduler.update({check_of(2, 300s), check_of(1, 300s), check_of(3, 1000h), check_of(4)});
  std::string results;
  for (const auto& rule : scheduler.get_reportable_posture_results()) {
    results += std::to_string(rule.id.bytes[0]) + (rule.result ? "+" : "-");
  }
  // The unset schedule sorts first, then 300 s, then 1000 h. Only rule 1 has a result to keep.
  EXPECT_EQ(results, "4-1+2-3-");
  EXPECT_EQ(co_await next_ids(&scheduler), "3");
  EXPECT_EQ(co_await next_ids(&scheduler), "12");
  // The wait of 300 s plus one evaluation of 4 s makes 304 s. Evaluating rules 1 and 2 one after
  // the other would take 308 s and miss the upper bound.
  EXPECT_GE(async::now() - sent, 304s);
  EXPECT_LT(async::now() - sent, 306s);

  scheduler.update({check_of(3, 1000h), check_of(4)});
  EXPECT_EQ(co_await next_ids(&scheduler), "none");
  co_await scheduler.run_all();
  EXPECT_EQ(co_await next_ids(&scheduler), "34");
}

// Each batch is an upload in the device's name, and any user can ask for one.
ASYNC_TEST(Scheduler, RunsAllRulesOnceForThoseWhoAskInQuickSuccession) {
  Scheduler scheduler({check_of(1)}, slowly);
  EXPECT_EQ(co_await next_ids(&scheduler), "1");
  // The first call evaluates for four seconds; the other 99 follow within ten seconds of it and
  // add no batch.
  for (int i = 0; i < 100; ++i) co_await scheduler.run_all();
  EXPECT_EQ(co_await next_ids(&scheduler), "1");
  EXPECT_EQ(co_await next_ids(&scheduler), "none");

  co_await scheduler.run_all();
  scheduler.update({check_of(1), check_of(2, 1000h)});
  // This run follows the last one at once, yet it must give a batch, "12", now that rule 2 has
  // been added.
  co_await scheduler.run_all();
  EXPECT_EQ(co_await next_ids(&scheduler), "1");
  // The first pass of rule 2's cluster and the run of all rules both end after four seconds, so
  // either batch may come first.
  EXPECT_THAT((std::vector{co_await next_ids(&scheduler), co_await next_ids(&scheduler)}),
              testing::UnorderedElementsAre("2", "12"));
}

// As a user's certificate can be.
async::Task<Measurement> measured_after(async::Instant login) {
  if (async::now() < login) co_return std::nullopt;
  co_return measured::Firewall{true};
}

ASYNC_TEST(Scheduler, ARuleWithoutAScheduleIsRepeatedUntilItIsMeasured) {
  const auto login = async::after(5min);
  Scheduler scheduler({check_of(1), check_of(2)}, [=](const PostureCheck& check) {
    // Rule 1 counts as logged in from the start, rule 2 only after five minutes. The coroutine
    // gets the time by value, so its task holds no reference to the lambda or to check.
    return measured_after(check.id.bytes[0] == 1 ? async::now() : login);
  });
  EXPECT_EQ(co_await next_ids(&scheduler), "1");
  // Passes that measure nothing may send empty batches, which are skipped; "none" would end the
  // loop and fail below.
  std::string ids;
  while (ids.empty()) ids = co_await next_ids(&scheduler);
  EXPECT_EQ(ids, "2");
  EXPECT_LT(async::now(), login + 10min);
  EXPECT_EQ(co_await next_ids(&scheduler), "none");
}

ASYNC_TEST(Scheduler, ARuleWithoutAScheduleRunsOnceForEachStart) {
  Scheduler scheduler({check_of(1)}, slowly);
  scheduler.update({check_of(1)});  // does not cut the pass short
  EXPECT_EQ(co_await next_ids(&scheduler), "1");
  EXPECT_EQ(co_await next_ids(&scheduler), "none");
  scheduler.restart();
  EXPECT_EQ(co_await next_ids(&scheduler), "1");
}

}  // namespace
}  // namespace posture_checks
