/*
 * Plays the device API for a whole test device: the tests take the requests that wait, answer or
 * fail them, and look at what is sent next. They cover retries after an outage, reports in which a
 * new result takes the place of an old one, and a slow run that must not hold up the actor.
 */
#include "actor_configuration/posture.h"

#include <filesystem>

#include "actor_configuration/test_device.h"
#include "platform/paths.h"
#include "platform/private_files.h"

namespace actor_configuration {
namespace {

using namespace api_endpoints;
using Rules = GetPostureRulesRequest;
using Report = PatchPostureRulesRequest;

// Answers with two rules of one kind. The second is scheduled every hour, the first keeps its
// default schedule.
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
    // One of each and no more: the pauses grow from a minute, and the third still has to end
    // within ten.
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
  // The failed report would be due again later, but the run measures both rules anew and so brings
  // a report at once.
  std::ignore =
      co_await bus::ask(ConfigRequest<request::RunDevicePosture>{{vayl_ipc::OutputFormat::Json}});
  co_await settle();
  CO_ASSERT(device.waiting<Report>() == 1);
  auto latest = device.take<Report>();
  const auto results = latest.request.as<Report>()->results;
  EXPECT_EQ(results.size(), 2u);
  // Results measured when the rules arrived are a minute old by now and would not pass.
  for (const auto& [id, result] : results)
    EXPECT_GT(result.timestamp, timing::DateTime(async::wall_now() - 30s));
  latest.reply.send({AnyAnswer::of(Done())});
  // Stays below the hour of the second rule, so that a report here would be a repeated old one.
  co_await async::sleep(50min);
  EXPECT_EQ(device.waiting<Report>(), 0u);
}

ASYNC_TEST(PostureRun, HoldsUpNobodyElse) {
  TestDevice device;
  const std::string tool = platform::resolve("/usr/sbin/system_profiler");
  std::filesystem::create_directories(std::filesystem::path(tool).parent_path());
  // Takes a minute and prints nothing: the run is still going when the registration state is asked
  // for, and the check ends without a result, hence the null below.
  EXPECT_TRUE(platform::write_private_file(tool, "#!/bin/sh\nexec sleep 60\n"));
  std::filesystem::permissions(tool, std::filesystem::perms(0700));
  co_await device.start_with(registration_with("acme"));
  device.take<GetPostureRulesRequest>().reply.send({AnyAnswer::of(
      GetPostureRulesRequest::Answer{{.ty = device_posture::rule::DiskEncryption{}}})});
  co_await settle();

  auto run = async::spawn(
      "client",
      bus::ask(ConfigRequest<request::RunDevicePosture>{{vayl_ipc::OutputFormat::Json}}, 1h));
  co_await settle();
  EXPECT_TRUE(co_await bus::ask(registration::GetRegistrationState{}));
  const auto report = (co_await run.wait()).value();
  EXPECT_THAT(*report.value().get_if<std::string>(),
              testing::HasSubstr(R"("type":"disk_encryption","result":null)"));
}

}  // namespace
}  // namespace actor_configuration
