// Counts the requests that a resting device makes to the device API. Each lasting state is a row.

#include "actor_configuration/connect_switch.h"
#include "actor_configuration/test_device.h"
#include "daemon_status/messages.h"
#include "settings_manager/mutators.h"

namespace actor_configuration {
namespace {

using namespace api_endpoints;
using daemon_status::DaemonStatus;

struct Rest {
  std::string_view name;
  // The last one lasts. More than one follow each other again and again, as attempts to connect do.
  std::vector<DaemonStatus> statuses;
  bool is_service_up = true;
  int most_fetches = 0;  // in a day
};

const DaemonStatus connecting = daemon_status::Connecting();
const DaemonStatus failed = daemon_status::Unable{daemon_status::HappyEyeballsFailed()};
const DaemonStatus between = daemon_status::Disconnected{daemon_status::Manual()};

const Rest rests[] = {
    {"connected", {connecting, daemon_status::Connected()}},
    {"trusted network", {daemon_status::Disconnected{daemon_status::DisabledForWiFi()}}},
    {"extension denied",
     {connecting, daemon_status::Unable{daemon_status::PacketTunnelSetupRequired()}}},
    {"edge down", {between, connecting, failed}, true, 40},
    {"no internet", {between, connecting, failed}, false, 40},
};

// Answers the fetches that wait, and gives their number.
int answer_fetches(TestDevice* device, const registration::Registration& stored, bool is_up) {
  int count = 0;
  for (; device->waiting<Fetch>() > 0; ++count) {
    auto call = device->take<Fetch>();
    is_up ? answer(std::move(call), response_for(stored)) : call.fail(api_request::Timeout());
  }
  device->calls.clear();
  return count;
}

ASYNC_TEST(Resting, AsksNextToNothingInADay) {
  for (const Rest& rest : rests) {
    SCOPED_TRACE(rest.name);
    TestDevice device;
    auto stored = registration_with("acme");
    co_await device.start_with(stored);
    EXPECT_TRUE(co_await device.output->settings.update_user_prefs_with(
        settings_manager::set_always_on(true)));
    const bool is_trying = rest.statuses.back() == failed;
    const auto end = async::after(24h);
    int fetches = 0;
    do {
      co_await bus::send_update(daemon_status::ConnectionInProgress());
      for (const DaemonStatus& status : rest.statuses) {
        co_await bus::send_update(daemon_status::StatusChanged{status});
        co_await async::sleep(is_trying || status != rest.statuses.back() ? 5500ms : 24h);
        fetches += answer_fetches(&device, stored, rest.is_service_up);
      }
    } while (async::now() < end);
    EXPECT_LE(fetches, rest.most_fetches);
    EXPECT_EQ(fetches > 0, rest.most_fetches > 0);
  }
}

ASYNC_TEST(Resting, EndsForSomebodyWhoAsksForTheConnection) {
  TestDevice device;
  auto stored = registration_with("acme");
  co_await device.start_with(stored);
  co_await bus::send_update(daemon_status::StatusChanged{connecting});
  // Until the pauses are long.
  for (const auto end = async::after(12h); async::now() < end; co_await async::sleep(1min))
    answer_fetches(&device, stored, false);
  answer_fetches(&device, stored, false);

  // Again and again, as an impatient user does.
  for (int i = 0; i < 11; ++i) {
    EXPECT_TRUE(co_await bus::ask(SetAlwaysOn{true}));
    co_await async::sleep(1s);
  }
  EXPECT_EQ(answer_fetches(&device, stored, true), 1);
}

// An edge that hangs up again and again must not cost the device API a request each time.
ASYNC_TEST(Resting, TellsTheSameOfItselfOnlyOnceAnHour) {
  TestDevice device;
  auto stored = registration_with("acme");
  co_await device.start_with(stored);
  answer(device.take<PatchRegistrationRequest>(), response_for(stored));
  for (auto pause : {1s, 1s, 3600s}) {
    co_await async::sleep(pause);
    for (const DaemonStatus& status : {connecting, DaemonStatus(daemon_status::Connected())})
      co_await bus::send_update(daemon_status::StatusChanged{status});
    co_await settle();
    EXPECT_EQ(device.waiting<PatchRegistrationRequest>(), pause > 1s ? 1u : 0u);
  }
}

ASYNC_TEST(Resting, WithAServiceTokenThatIsRefusedTriesAFewTimesAnHour) {
  TestDevice device;
  co_await offer(configuration("work", "acme", service_token));
  co_await device.start();
  int attempts = 0;
  for (const auto end = async::after(24h); async::now() < end; co_await async::sleep(10s)) {
    if (device.waiting<ServiceTokenRegistrationRequest>() == 0) continue;
    device.take<ServiceTokenRegistrationRequest>().fail(api_request::Timeout());
    ++attempts;
  }
  EXPECT_GE(attempts, 45);
  EXPECT_LE(attempts, 110);
}

ASYNC_TEST(Resting, WithAServiceTokenThatBringsNothingEnrolsAFewTimesADay) {
  // The device API refuses each new device, or has another name for the organisation than the
  // policy.
  for (std::string enrolled_in : {"acme", "acme-inc"}) {
    SCOPED_TRACE(enrolled_in);
    TestDevice device;
    co_await offer(configuration("work", "acme", service_token));
    co_await device.start();
    int enrolments = 0;
    for (const auto end = async::after(24h); async::now() < end; co_await async::sleep(10s)) {
      if (device.waiting<ServiceTokenRegistrationRequest>() == 0) continue;
      auto enrolled = registration_with(enrolled_in);
      enrolled.config.policy->support_url = "https://help.acme.example";
      accept(co_await sign_in(&device), enrolled);
      co_await settle();
      co_await bus::send(
          registration::DetectedInvalidatedRegistration{enrolled.config.registration_id});
      ++enrolments;
    }
    EXPECT_GE(enrolments, 5);
    EXPECT_LE(enrolments, 15);
  }
}

}  // namespace
}  // namespace actor_configuration
