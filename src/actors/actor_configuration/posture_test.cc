#include "actor_configuration/posture.h"

#include "actor_configuration/test_device.h"

namespace actor_configuration {
namespace {

using namespace api_endpoints;
using Rules = GetPostureRulesRequest;
using Report = PatchPostureRulesRequest;

void give_rules(TestDevice* device) {
  device_posture::PostureCheck once{.id = {{1}}, .ty = device_posture::rule::DomainJoined{}};
  device_posture::PostureCheck hourly{.id = {{2}}, .ty = device_posture::rule::DomainJoined{}};
  hourly.schedule = device_posture::Schedule{1h};
  device->take<Rules>().reply.send({AnyAnswer::of(Rules::Answer{once, hourly})});
}

ASYNC_TEST(Posture, IsReportedAlsoWhenTheServiceWasDownAtTheStart) {
  TestDevice device;
  CO_ASSERT(co_await device.storage.write_active(registration_with("acme")));
  co_await device.start();
  for (int attempt = 0; attempt < 3; ++attempt) {
    device.take<Fetch>().fail(api_request::ApiError{503, {}});
    device.take<Rules>().fail(api_request::ApiError{503, {}});
    co_await async::sleep(10min);
    CO_ASSERT(device.waiting<Fetch>() == 1 && device.waiting<Rules>() == 1);
  }
  give_rules(&device);
  co_await async::sleep(1min);
  EXPECT_GT(device.waiting<Report>(), 0u);
}

// The last report to arrive is the one that the organisation believes.
ASYNC_TEST(Posture, ReportsNoOldResultAfterANewerOne) {
  TestDevice device;
  co_await device.start_with(registration_with("acme"));
  give_rules(&device);
  co_await async::sleep(1min);
  while (device.waiting<Report>() > 0) device.take<Report>().fail(api_request::ApiError{503, {}});
  std::ignore =
      co_await bus::ask(ConfigRequest<request::RunDevicePosture>{{vayl_ipc::OutputFormat::Json}});
  co_await settle();
  CO_ASSERT(device.waiting<Report>() == 1);
  auto latest = device.take<Report>();
  const auto results = latest.request.as<Report>()->results;
  EXPECT_EQ(results.size(), 2u);
  for (const auto& [id, result] : results)
    EXPECT_GT(result.timestamp, timing::DateTime(async::wall_now() - 30s));
  latest.reply.send({AnyAnswer::of(Done())});
  co_await async::sleep(50min);
  EXPECT_EQ(device.waiting<Report>(), 0u);
}

}  // namespace
}  // namespace actor_configuration
