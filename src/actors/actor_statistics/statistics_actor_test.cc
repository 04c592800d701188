#include "actor_statistics/statistics_actor.h"

#include <gmock/gmock.h>

#include "api_client/testing.h"
#include "api_uploads/aggregate_stats.h"
#include "async/testing.h"
#include "registration/test_registered.h"

namespace actor_statistics {
namespace {

using namespace std::chrono_literals;
using api_client::FakeApi;
using api_uploads::ReportAggregateStats;
using registration::registered;
using registration::RegistrationChanged;
using registration::RegistrationState;

struct World {
  explicit World(const RegistrationState& state) : registration(state) {
    bus.add<StatisticsActor>(registration.subscribe(), recorder);
    bus.start();
  }

  std::shared_ptr<stats::StatisticsRecorder> recorder =
      std::make_shared<stats::StatisticsRecorder>();
  async::WatchSender<RegistrationState> registration;
  bus::TestBus bus;
  FakeApi api{bus};
};

ASYNC_TEST(Statistics, AreReportedEveryHourAndOnRequestInChunksOfOneBatch) {
  World world(registered(1));
  for (int i = 0; i < 30; ++i)
    world.recorder->register_counter({"requests " + std::to_string(i), {}}).increment();
  co_await async::sleep(59min);
  co_await bus::send(vayl_stats::UploadStatistics{});
  std::vector<uuid::Uuid> batches;
  for (std::size_t expected : {25, 5, 25, 5}) {
    auto call = co_await world.api.next();
    auto report = call.request.as<ReportAggregateStats>();
    EXPECT_EQ(report->stats.counters.size(), expected);
    batches.push_back(report->batch_id);
    call.answer("null");
  }
  EXPECT_EQ(batches[0], batches[1]);
  EXPECT_NE(batches[1], batches[2]);
  EXPECT_EQ(batches[2], batches[3]);
}

ASYNC_TEST(Statistics, GoToTheRegistrationUnderWhichTheyWereRecorded) {
  World world(registered(1));
  world.recorder->register_counter({"first", {}}).increment();
  co_await bus::send_update(RegistrationChanged{registered(1)});
  co_await async::sleep(1s);
  world.registration.send(registered(2));
  co_await bus::send(vayl_stats::UploadStatistics{});  // overtakes the update
  auto last = co_await world.api.next();
  auto report = last.request.as<ReportAggregateStats>();
  EXPECT_EQ(report->gf_session_ctx.reg_id.value.bytes[0], 1);
  EXPECT_EQ(report->stats.counters.size(), 1u);
  last.answer("null");
  auto next = co_await world.api.next();
  report = next.request.as<ReportAggregateStats>();
  EXPECT_EQ(report->gf_session_ctx.reg_id.value.bytes[0], 2);
  EXPECT_TRUE(report->stats.counters.empty());
  next.answer("null");
}

ASYNC_TEST(Statistics, OfADeletedDeviceAreNotReported) {
  const registration::Invalidated deletion{
      registration::RegistrationInvalidatedReason::ManualDeletion};
  const std::pair<RegistrationState, bool> cases[] = {
      {registration::Missing{deletion}, false},
      {registration::NewInProgress(), true}};  // with another organisation
  for (const auto& [next, is_reported] : cases) {
    World world(registered(1));
    world.recorder->register_counter({"last", {}}).increment();
    world.registration.send(next);
    co_await bus::send_update(RegistrationChanged{next});
    EXPECT_EQ((co_await async::timeout(10min, world.api.next())).has_value(), is_reported);
  }
}

ASYNC_TEST(Statistics, OfAGaugeCanBecomeSamples) {
  World world(registration::Missing{});
  const vayl_stats::RecordIntoHistogramInfo order{"now", "all", "edge"};
  co_await bus::send(order);  // there is no such gauge yet
  co_await async::sleep(1s);
  world.recorder->register_gauge(stats::key_from_name_and_component("now", "edge")).set(3);
  co_await bus::send(order);
  co_await bus::send(order);
  co_await async::sleep(1s);
  auto histograms = world.recorder->export_histograms().histograms;
  CO_ASSERT(histograms.size() == 1);
  EXPECT_EQ(histograms[0].name, "all");
  EXPECT_EQ(histograms[0].distribution.count, 2u);
}

}  // namespace
}  // namespace actor_statistics
