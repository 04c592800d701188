/*
 * Plays both ends of an enrolment. A test starts a TestDevice, lets a client's request or a
 * service token in the managed policy set off an enrolment, takes the waiting API request from the
 * device, and accepts or fails it by hand. What counts afterwards is the registration state, the
 * client's answer and the requests still waiting. Because the run loop works on its own, a
 * settle() or a sleep stands between a cause and its check. The order of the answers matters as
 * much as their content, since several tests let a deletion, a policy or a newer enrolment come in
 * between.
 */
#include "actor_configuration/enrolment.h"

#include <filesystem>

#include "actor_configuration/test_device.h"
#include "network_info/messages.h"
#include "settings_manager/mutators.h"

namespace actor_configuration {
namespace {

using namespace api_endpoints;
using namespace registration;
using Reason = RegistrationInvalidatedReason;

// Three enrolments end without a registration, at different points: before an answer, when the
// answer is checked, and when it is stored. After each, the state has to be Missing again, or the
// next request would be refused as the second one here is.
ASYNC_TEST(Enrolment, NeverStaysInProgress) {
  TestDevice device;
  co_await device.start();
  auto cancelled = device.client_asks(request::NewRegistration{});
  co_await settle();
  // The second request is refused while the first is in progress and sends nothing, so the take
  // below gets the request of the first.
  EXPECT_EQ(co_await device.status_of(request::NewRegistration{}), "RegistrationExists");
  // A cancelled request says nothing about the registration, so the reason from before the
  // enrolment, DaemonStartup, has to come back.
  device.take<NewRegistrationRequest>().fail(api_request::Cancelled());
  EXPECT_NE((co_await cancelled.wait()).value(), "Success");
  EXPECT_TRUE(is_missing(device, DaemonStartup()));

  auto with_another_key = device.client_asks(request::NewRegistration{});
  co_await settle();
  // This answer arrives but fails the check, so the state gets a reason of its own instead of the
  // earlier one.
  accept(device.take<NewRegistrationRequest>(), registration_with(""), false);
  EXPECT_EQ(co_await with_another_key.wait(), "CriticalError");
  EXPECT_TRUE(is_missing(device, Invalidated{Reason::ApiMismatch}));

  // From here on the secrets cannot be stored, though the service accepts the device. It must be
  // deleted there, or it would remain without anyone holding its token.
  break_keychain("VAYL");
  auto not_stored = device.client_asks(request::NewRegistration{});
  co_await settle();
  accept(device.take<NewRegistrationRequest>(), registration_with(""));
  EXPECT_EQ(co_await not_stored.wait(), "StorageError");
  // The client has its answer before this. The pause lets the run loop send the deletion that is
  // counted below.
  co_await settle();
  EXPECT_TRUE(is<Missing>(device));
  EXPECT_EQ(device.waiting<DeleteRegistrationRequest>(), 1u);
}

ASYNC_TEST(Enrolment, ThatWasOvertakenFailsWithoutATrace) {
  TestDevice device;
  co_await device.start();
  auto first = device.client_asks(request::NewRegistration{});
  co_await settle();
  // The reset overtakes the first enrolment but leaves its request unanswered, so that two
  // requests wait at the same time from here on.
  EXPECT_EQ(co_await device.status_of(request::ResetSettings{}), "Success");
  auto second = device.client_asks(request::NewRegistration{});
  co_await settle();
  // Requests are taken oldest first: this one belongs to `first`, and the next take gets that of
  // `second`.
  auto overtaken = device.take<NewRegistrationRequest>();
  accept(device.take<NewRegistrationRequest>(), registration_with(""));
  EXPECT_EQ(co_await second.wait(), "Success");
  // The old failure arrives when the newer registration is already in force. Its client still
  // hears of the timeout, but the state must not fall back to Missing.
  overtaken.fail(api_request::Timeout());
  EXPECT_EQ(co_await first.wait(), "Timeout");
  EXPECT_TRUE(is<Registered>(device));
}

ASYNC_TEST(Enrolment, OfAConsumerOutlastsWhatAFailedSignInHasLeft) {
  TestDevice device;
  co_await device.start();
  const auto& settings = device.output->settings;
  // Leaves an organisation in the settings without a registration for it, as after a sign-in that
  // was begun and not finished.
  EXPECT_TRUE(co_await settings.reset_settings_from_consumer(settings::Organization{"acme"}));
  auto enrolled = device.client_asks(request::NewRegistration{});
  co_await settle();
  accept(device.take<NewRegistrationRequest>(), registration_with(""));
  EXPECT_EQ(co_await enrolled.wait(), "Success");
  // An unrelated change makes the settings be compared with the registration again. Had the
  // enrolment left "acme" in them, the consumer's registration would no longer fit and would be
  // dropped here.
  EXPECT_TRUE(co_await settings.update_user_prefs_with(settings_manager::set_always_on(true)));
  co_await settle();
  EXPECT_TRUE(is<Registered>(device));
}

ASYNC_TEST(Enrolment, WithAHardwareKeyWantsACertificateForThatKey) {
  TestDevice device;
  co_await prescribe("acme", service_token + "<key>hardware_backed_registration</key><true/>");
  co_await device.start();
  // Another network is another chance.
  device.take<ServiceTokenRegistrationRequest>().fail(api_request::Timeout());
  co_await settle();
  EXPECT_TRUE(is<Missing>(device));
  // The failed attempt has put off the next one. The news of a network ends that pause; without
  // it, sign_in() would have no request to answer.
  co_await bus::send_update(network_info::NetworkInfoChanged{});
  co_await settle();

  auto call = co_await sign_in(&device);
  EXPECT_TRUE(call.request.as<NewRegistrationRequest>()->setup.persistence);
  // The answer brings no certificate for the key that the request has offered. The registration
  // must be refused, not stored without its hardware key.
  accept(std::move(call), registration_with("acme"));
  co_await settle();
  EXPECT_TRUE(is_missing(device, Invalidated{Reason::ApiMismatch}));
}

// The device is deleted twice within an hour, so that the service token has to wait.
Task<> use_up_service_token(TestDevice* device) {
  // One short-lived registration is not enough: after the first, the device enrols again at once,
  // and the second sign_in() takes that request. The second loss within the hour starts the long
  // pause.
  for (int i = 0; i < 2; ++i) {
    auto enrolled = registration_with("acme");
    accept(co_await sign_in(device), enrolled);
    co_await settle();
    EXPECT_TRUE(device->active());
    co_await bus::send(DetectedInvalidatedRegistration{enrolled.config.registration_id});
    co_await settle();
  }
  // A change of network ends the pause after a failure, but not this one. That no request follows
  // shows which of the two pauses is in force.
  co_await bus::send_update(network_info::NetworkInfoChanged{});
  co_await settle();
  EXPECT_EQ(device->waiting<ServiceTokenRegistrationRequest>(), 0u);
}

ASYNC_TEST(FutileEnrolment, IsRepeatedAtOnceWhenSomebodyMayHaveRemovedTheCause) {
  for (bool by_user : {true, false}) {
    TestDevice device;
    co_await offer(configuration("work", "acme", service_token));
    co_await device.start();
    co_await use_up_service_token(&device);
    if (by_user) {
      // The answer does not matter here, only that somebody has asked, which frees the service
      // token for another try.
      device.client_asks(request::NewRegistration{}).detach();
      co_await settle();
    } else {
      // The token is the same as before. A new support address alone makes it another policy, and
      // that is enough to end the pause, as any setting might have been the cause.
      co_await offer(configuration(
          "work", "acme",
          service_token + "<key>support_url</key><string>https://help.acme.example</string>"));
      device.output->settings.refresh_mdm();
      co_await async::sleep(30s);
    }
    EXPECT_EQ(device.waiting<ServiceTokenRegistrationRequest>(), 1u) << by_user;
  }
}

ASYNC_TEST(FutileEnrolment, KeepsNoServiceTokenFromReplacingWhatAUserHasMadeMeanwhile) {
  TestDevice device;
  co_await offer(configuration("work", "acme", service_token));
  co_await device.start();
  co_await use_up_service_token(&device);
  // With the policy gone, nothing ties the device to the organisation, and a user can make a
  // consumer registration.
  std::filesystem::remove(paths::mdm_path_override());
  device.output->settings.refresh_mdm();
  co_await async::sleep(30s);
  auto enrolled = device.client_asks(request::NewRegistration{});
  co_await settle();
  accept(device.take<NewRegistrationRequest>(), registration_with(""));
  EXPECT_EQ(co_await enrolled.wait(), "Success");

  // The very same policy and token return. If the token still had to wait, sign_in() would find no
  // request, and the consumer registration would stay in place of the organisation's.
  co_await offer(configuration("work", "acme", service_token));
  device.output->settings.refresh_mdm();
  co_await async::sleep(30s);
  accept(co_await sign_in(&device), registration_with("acme"));
  co_await settle();
  EXPECT_TRUE(device.state().matches_org({"acme"}));
}

// The policy has another name for the organisation than the service, for example.
ASYNC_TEST(FutileEnrolment, LeavesTheDeviceConnectedUntilTheNext) {
  TestDevice device;
  co_await offer(configuration("work", "acme", service_token));
  co_await device.start();
  for (int i = 0; i < 2; ++i) {
    // Holds in both rounds: at first there is no registration, and the one from the first round
    // has been given up at once because "acme-inc" does not match "acme".
    EXPECT_FALSE(device.active());
    accept(co_await sign_in(&device), registration_with("acme-inc"));
    co_await settle();
  }
  // The second registration does not match either, but its replacement has to wait now. Until then
  // it stays in use, so that the device is not cut off meanwhile.
  EXPECT_TRUE(device.active());
  EXPECT_EQ(device.waiting<ServiceTokenRegistrationRequest>(), 0u);
  co_await freeze(true);  // the next is due while an update is being installed
  co_await async::sleep(3min);
  EXPECT_EQ(device.waiting<ServiceTokenRegistrationRequest>(), 0u);
  co_await freeze(false);
  // The time passed during the freeze, so the enrolment follows the thaw without another pause.
  EXPECT_EQ(device.waiting<ServiceTokenRegistrationRequest>(), 1u);
}

// The command line would go on to sign in there, and to refuse what organisations forbid.
ASYNC_TEST(Enrolment, ThatHasEndedTiesNobodyToItsOrganisationOnceThePolicyIsGone) {
  TestDevice device;
  // The policy has no service token, so that no new enrolment follows the lost registration and
  // hides what is left in the settings.
  co_await offer(configuration("work", "acme"));
  auto stored = registration_with("acme");
  co_await device.start_with(stored);
  // The organisation now stands in the user's settings as well as in the policy. Removing the
  // policy file alone would leave this copy.
  EXPECT_TRUE(co_await device.output->settings.update_user_prefs_with(
      settings_manager::set_organization({"acme"})));
  co_await bus::send(
      DetectedInvalidatedRegistration{stored.config.registration_id, Reason::ApiMismatch});
  co_await settle();
  std::filesystem::remove(paths::mdm_path_override());
  device.output->settings.refresh_mdm();
  co_await async::sleep(30s);
  EXPECT_FALSE(device.output->settings.configuration().value()->organization);
}

// Settings that change during an enrolment are compared with its registration afterwards.
ASYNC_TEST(Enrolment, OfAConsumerGivesWayToAPolicyThatHasComeMeanwhile) {
  TestDevice device;
  co_await device.start();
  auto enrolled = device.client_asks(request::NewRegistration{});
  co_await settle();
  co_await offer(configuration("work", "acme", service_token));
  device.output->settings.refresh_mdm();
  co_await async::sleep(30s);
  // The success still counts, though the policy now wants an organisation. Only the comparison
  // afterwards finds the mismatch and starts the enrolment with the service token.
  accept(device.take<NewRegistrationRequest>(), registration_with(""));
  co_await settle();
  EXPECT_EQ(device.waiting<ServiceTokenRegistrationRequest>(), 1u);
}

// Nobody else could delete a device that the organisation has got by an answer of no use.
ASYNC_TEST(Enrolment, WhoseAnswerCannotBeReadLeavesNoDeviceBehind) {
  TestDevice device;
  co_await device.start();
  const std::string id = registration_with("acme").secrets.registration_id.to_text();
  const identifiers::ApiToken token{uuid::Uuid::random()};
  auto enrolled = device.client_asks(request::NewRegistration{});
  co_await settle();
  // The unknown operation mode makes the answer unusable as a whole, while its id and token can
  // still be read. These two are all that a deletion needs.
  device.take<NewRegistrationRequest>().answer(
      R"({"id": ")" + id + R"(", "token": ")" + std::string(token.to_form().reveal()) +
      R"(", "policy": {"operation_mode": "something_new"}})");
  EXPECT_EQ(co_await enrolled.wait(), "InvalidApiResponse");
  co_await settle();
  auto deletion = device.take<DeleteRegistrationRequest>();
  // Nothing of this registration was stored, so the deletion has to carry the id and token from
  // the refused answer itself.
  const auto& session = std::get<api_session::AnySessionContext>(deletion.request.session_ctx());
  EXPECT_EQ(session.reg_id.to_text(), id);
  EXPECT_EQ(session.api_token, token);
}

}  // namespace
}  // namespace actor_configuration
