/*
 * Drives a user switch through its failures, with the test answering for the device API, and
 * checks the retry, the missing registration and the use of the stale config.
 */
#include "actor_configuration/user_switch.h"

#include "actor_configuration/subjects.h"
#include "actor_configuration/test_device.h"

namespace actor_configuration {
namespace {

using namespace registration;

ASYNC_TEST(Switch, OfUsersTriesHarderAndThenMakesDoWithWhatWasStored) {
  TestDevice device;
  device.bus.start();
  State state(co_await settings_manager::VaylSettingsManager::start(std::nullopt));
  bus::Inbox inbox;
  Subjects subjects{state, inbox};
  UserSwitch user_switch(state, subjects.api, subjects.active, subjects.sync);
  auto theirs = registration_with("acme");

  user_switch.begin({.secrets = theirs.secrets}, std::nullopt);
  // The first switch has no stale config: its Standard call times out, then its Critical one,
  // which leaves the registration missing. The second switch begins there with a config, so the
  // third call is Standard again and its failure activates that config without a Critical attempt.
  for (bool is_critical : {false, true, false}) {
    subjects.api.send_all();
    co_await settle();
    auto call = device.take<UserSwitch::Request>();
    EXPECT_EQ(std::holds_alternative<api_request::Critical>(call.request.config().retry_policy),
              is_critical);
    call.fail(api_request::Timeout());
    co_await async::select(subjects.api.next());
    if (!is_critical) continue;
    EXPECT_EQ(std::get<Missing>(state.registration.value()).reason,
              RegistrationMissingReason(SwitchingRegistration()));
    user_switch.begin({.secrets = theirs.secrets}, theirs.config);
  }
  co_await settle();
  CO_ASSERT(state.is_active(theirs.config.registration_id));
  // The stale config is in force, but still marked for a refresh.
  EXPECT_TRUE(state.any_registration()->config.needs_refresh());
}

}  // namespace
}  // namespace actor_configuration
