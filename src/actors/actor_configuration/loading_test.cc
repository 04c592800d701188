// A device whose stored registration cannot be used yet, because the keychain does not answer or
// the registration's config is lost.

#include <filesystem>

#include "actor_configuration/test_device.h"
#include "network_info/messages.h"
#include "settings_manager/mutators.h"

namespace actor_configuration {
namespace {

using namespace api_endpoints;
using registration::Missing;
using registration::NewInProgress;

// The policy's two flags are kept opposite: whoever may leave has an unlocked switch, and
// may_leave = false gives a locked one.
registration::Registration member_of(const std::string& organization, bool may_leave = true) {
  auto made = registration_with(organization);
  made.config.policy->allowed_to_leave = may_leave;
  made.config.policy->switch_locked = !may_leave;
  return made;
}

// The app asks the same before it offers a new beginning.
Task<bool> has_client_wait() {
  // Only StorageError means that the client has to wait. Another status, or an answer that is no
  // IpcStatus, gives false.
  auto info = co_await bus::ask(ConfigRequest<request::GetRegistrationInfo>{}, 1h);
  const auto* status = info.value().get_if<IpcStatus>();
  co_return status && *status == IpcStatus::StorageError;
}

Task<std::string> delete_as_root() {
  auto deleted = co_await bus::ask(ConfigRequest<request::DeleteRegistration>{{}, false}, 1h);
  // The answer has to hold an IpcStatus, as the pointer is dereferenced unchecked. The variant's
  // name is returned, so the tests compare plain words as they do with status_of.
  co_return std::string(deleted.value().get_if<IpcStatus>()->variant_name());
}

// Runs once for a member who may leave and once for one who may not. Being overdue does not end
// the loading: it only changes what clients are told, and the stored registration still becomes
// active when the keychain answers again.
ASYNC_TEST(Loading, IsOverdueAfterFiveMinutesWhateverHappensMeanwhile) {
  for (bool may_leave : {true, false}) {
    TestDevice device;
    const auto stored = member_of("acme", may_leave);
    CO_ASSERT(co_await device.storage.write_active(stored));
    // The silence begins after the registration is written and before the device starts. The
    // optional lets the test end it with reset() while the device is still running.
    std::optional<SilentKeychain> silence(std::in_place);
    co_await device.start();
    // The stored policy stays in force.
    const auto settings = device.output->settings.configuration().value();
    EXPECT_EQ(settings->organization, settings::Organization{"acme"});
    EXPECT_EQ(settings->switch_locked, !may_leave);
    // 29 rounds of 10 s make 290 s, just under the 300 s of patience. Each round also sends a
    // network change and a refused request for a registration, to show that neither of them
    // shortens or restarts the count.
    for (int i = 0; i < 29; ++i) {
      co_await bus::send_update(network_info::NetworkInfoChanged{});
      EXPECT_EQ(co_await device.status_of(request::NewRegistration{}), "StorageError");
      EXPECT_TRUE(device.state().is_loading() && !device.state().is_overdue());
      EXPECT_TRUE(co_await has_client_wait());
      co_await async::sleep(10s);
    }
    // 290 s and 11 s make 301 s, so the patience has just run out.
    co_await async::sleep(11s);
    EXPECT_TRUE(device.state().is_loading() && device.state().is_overdue());
    // A member who may leave is no longer told to wait, so the app can offer a new beginning. With
    // a locked switch the answer remains StorageError.
    EXPECT_EQ(co_await has_client_wait(), !may_leave);

    silence.reset();
    co_await async::sleep(1min);
    CO_ASSERT(device.active());
    EXPECT_EQ(device.active()->secrets.registration_id, stored.secrets.registration_id);
    EXPECT_FALSE(device.state().is_loading());
  }
}

// An app offers private use when the keychain has been silent for long.
ASYNC_TEST(Loading, KeepsTheSwitchWhenAnEnrolmentIsRefused) {
  // The preferences name the same organisation as the stored registration and have always_on set.
  // Both refusals have to leave them as they are, which the last expectation checks once the
  // registration is back.
  TestDevice device;
  CO_ASSERT(co_await device.storage.write_active(member_of("acme")));
  CO_ASSERT(co_await fs::async_::write(
      paths::app_settings_path(), R"({"version": 1, "organization": "acme", "always_on": true})"));
  std::optional<SilentKeychain> silence(std::in_place);
  co_await device.start();
  // Six minutes are past the five of the patience, so the refusals below come from a device that
  // is overdue and not merely starting.
  co_await async::sleep(6min);
  EXPECT_EQ(co_await device.status_of(request::NewRegistration{}), "StorageError");
  EXPECT_EQ(co_await device.status_of(signed_in_to("globex")), "StorageError");
  // Nothing waits at the API, so the requests were turned down before a registration was made that
  // would have to be deleted again.
  EXPECT_EQ(device.waiting<NewRegistrationRequest>(), 0u);
  EXPECT_TRUE(std::holds_alternative<Missing>(device.state()));
  silence.reset();
  co_await async::sleep(1min);
  EXPECT_TRUE(device.active());
  EXPECT_TRUE(device.output->settings.configuration().value()->always_on);
}

// The keychain can answer again just before the sign-in, so the stored registration and the new
// one meet. The new one has to win, and the stored one has to be deleted at the API. Both belong
// to acme, so the expectations go by the registration's id.
ASYNC_TEST(Loading, LeavesNoDeviceBehindWhenItsUserSignsInMeanwhile) {
  TestDevice device;
  const auto stored = member_of("acme"), made = member_of("acme");
  CO_ASSERT(co_await device.storage.write_active(stored));
  std::optional<SilentKeychain> silence(std::in_place);
  co_await device.start();
  silence.reset();
  auto enrolled = device.client_asks(signed_in_to("acme"));
  co_await settle();
  CO_ASSERT(std::holds_alternative<NewInProgress>(device.state()));
  // Enrolling and loading go on at the same time: the state is NewInProgress while the stored
  // registration has still not been read.
  EXPECT_TRUE(device.state().is_loading());
  accept(device.take<NewRegistrationRequest>(), made);
  EXPECT_EQ(co_await enrolled.wait(), "Success");
  co_await settle();
  const auto deletion = device.take<DeleteRegistrationRequest>();
  EXPECT_EQ(deletion.request.session_ctx().reg_id(), stored.secrets.registration_id);
  EXPECT_EQ(device.active()->secrets.registration_id, made.secrets.registration_id);
}

ASYNC_TEST(Loading, EndsWhenRootDeletesWhatNobodyCanRead) {
  // The root and the silence are declared outside the block because both have to outlive the first
  // device. The second one then starts on the same files while the keychain is still silent.
  std::shared_ptr<platform::TemporaryRoot> mac;
  const auto stored = member_of("acme", false);
  std::optional<SilentKeychain> silence;
  {
    TestDevice device;
    mac = device.root;
    CO_ASSERT(co_await device.storage.write_active(stored));
    silence.emplace();
    co_await device.start();
    // The policy in force is a locked one, so an ordinary client may not delete the registration,
    // and its attempt must not end the loading either.
    EXPECT_EQ(co_await device.status_of(request::DeleteRegistration{}), "NotAuthorized");
    EXPECT_TRUE(device.state().is_loading());
    EXPECT_EQ(co_await delete_as_root(), "Success");
    EXPECT_FALSE(device.state().is_loading());
    EXPECT_FALSE(co_await has_client_wait());
    EXPECT_FALSE(device.output->settings.configuration().value()->organization);
  }
  // After the restart the device must not load the deleted registration again, although its
  // secrets are still in the keychain that does not answer.
  TestDevice device(mac);
  co_await device.start();
  EXPECT_FALSE(device.state().is_loading());
  silence.reset();
  co_await async::sleep(2min);
  EXPECT_FALSE(device.active());
  // The API can be told of the deletion only when the secrets can be read. The request carries the
  // stored token, which shows that the deletion was remembered across the restart.
  const auto deletion = device.take<DeleteRegistrationRequest>();
  EXPECT_EQ(std::get<api_session::AnySessionContext>(deletion.request.session_ctx()).api_token,
            stored.secrets.api_token);
}

// As after a restore onto another Mac, whose daemon the keychain's item does not admit.
ASYNC_TEST(Loading, OfSecretsThatNobodyCanReadAgainEndsWithANewRegistration) {
  // Each way out is taken after the patience has run out. The first member is locked in and can
  // only sign in to acme again; the second may leave for private use; the third is locked in too,
  // but root's deletion frees the device for private use.
  struct Way {
    std::string_view name;
    bool may_leave, is_deleted, is_private;
  };
  for (const Way& way : {Way{"a member signs in again", false, false, false},
                         Way{"somebody leaves who may", true, false, true},
                         Way{"root has deleted it", false, true, true}}) {
    SCOPED_TRACE(way.name);
    std::shared_ptr<platform::TemporaryRoot> mac;
    const auto made = way.is_private ? registration_with("") : member_of("acme");
    {
      TestDevice device;
      mac = device.root;
      CO_ASSERT(co_await device.storage.write_active(member_of("acme", way.may_leave)));
      damage_secrets();
      co_await device.start();
      EXPECT_TRUE(co_await has_client_wait());
      // Unlike a silent keychain, which leaves the device loading and overdue, damaged secrets end
      // the loading altogether after the five minutes.
      co_await async::sleep(6min);
      // The firewall would keep the page for the sign-in out of reach.
      EXPECT_FALSE(device.state().is_loading());
      EXPECT_FALSE(co_await has_client_wait());
      if (way.is_deleted) EXPECT_EQ(co_await delete_as_root(), "Success");
      // While acme's policy holds, a registration without an organisation is refused. The two
      // private ways are left out, as they go on to make just such a registration.
      if (!way.is_private)
        EXPECT_EQ(co_await device.status_of(request::NewRegistration{}), "NotAuthorized");
      auto enrolled = way.is_private ? device.client_asks(request::NewRegistration{})
                                     : device.client_asks(signed_in_to("acme"));
      co_await settle();
      accept(device.take<NewRegistrationRequest>(), made);
      EXPECT_EQ(co_await enrolled.wait(), "Success");
    }
    // A second device on the same root finds the new registration, so it was stored and has
    // replaced the damaged one.
    TestDevice device(mac);
    co_await device.start();
    CO_ASSERT(device.active());
    EXPECT_EQ(device.active()->secrets.registration_id, made.secrets.registration_id);
  }
}

ASYNC_TEST(Loading, OfSecretsThatNobodyCanReadAgainEndsUnattendedWithAServiceToken) {
  for (bool is_deleted : {false, true}) {
    TestDevice device;
    co_await prescribe("acme", service_token);
    CO_ASSERT(co_await device.storage.write_active(registration_by_token("acme")));
    damage_secrets();
    co_await device.start();
    // Four minutes are within the patience, so no new registration may have been requested yet.
    // Root's deletion ends the wait at once; otherwise two more minutes bring the total to six,
    // past the limit of five.
    co_await async::sleep(4min);
    EXPECT_EQ(device.waiting<ServiceTokenRegistrationRequest>(), 0u);
    if (is_deleted) {
      EXPECT_EQ(co_await delete_as_root(), "Success");
      co_await settle();
    } else {
      co_await async::sleep(2min);
    }
    accept(co_await sign_in(&device), registration_by_token("acme"));
    co_await settle();
    EXPECT_TRUE(device.active());
  }
}

// Starts with only the secrets of that registration. The API refuses connections, so that the start
// itself cannot fetch the config.
Task<> start_without_config(TestDevice* device, registration::Registration stored) {
  EXPECT_TRUE(co_await fs::async_::write(
      paths::mdm_path_override(),
      "<dict><key>override_api_endpoint</key><string>127.0.0.1</string></dict>"));
  EXPECT_TRUE(co_await device->storage.write_active(stored));
  // remove() returns true only if the file was there, so this also checks that write_active has
  // stored the config next to the secrets.
  EXPECT_TRUE(std::filesystem::remove(paths::system_reg_config_path()));
  co_await device->start();
}

// A consumer would be without protection after the next change of any setting.
ASYNC_TEST(Loading, OutlastsASignInToAnOrganisationThatHasFailedMeanwhile) {
  TestDevice device;
  const auto stored = registration_with("");
  co_await start_without_config(&device, stored);
  co_await async::sleep(6min);
  // The sign-in starts and fails while the request for the lost config is still waiting. That
  // request is answered only afterwards, and its answer must still be accepted.
  auto enrolled = device.client_asks(signed_in_to("acme"));
  co_await settle();
  device.take<NewRegistrationRequest>().fail(api_request::ApiError{403, {}});
  EXPECT_EQ(co_await enrolled.wait(), "ApiError");
  co_await settle();
  answer(device.take<GetConfigToSwitchRegistrationRequest>(), response_for(stored));
  co_await settle();
  CO_ASSERT(device.active());
  // Changing a setting is the probe here: the stored registration has no organisation, and it must
  // still fit the settings after the failed sign-in to acme.
  EXPECT_TRUE(co_await device.output->settings.update_user_prefs_with(
      settings_manager::set_always_on(true)));
  co_await settle();
  EXPECT_TRUE(device.active());
}

// The organisation in the preferences is that of the registration. Without it, the registration
// would not fit the settings when the keychain answers.
ASYNC_TEST(Loading, OutlastsARefusedSignInAndAPressOfTheSwitch) {
  // The sign-in is refused once within the five minutes and once after them. In both cases the
  // registration has to return when its secrets become readable.
  for (bool is_late : {false, true}) {
    TestDevice device;
    CO_ASSERT(co_await device.storage.write_active(member_of("acme")));
    const std::string secrets = keychain_item("VAYL") + "/VAYLSecret";
    // The good secrets are moved aside before damage_secrets runs, as otherwise the kept copy
    // would be the damaged one. Renaming it back later stands for a keychain that recovers.
    std::filesystem::rename(secrets, secrets + ".kept");
    damage_secrets();
    co_await device.start();
    if (is_late) co_await async::sleep(6min);
    auto enrolled = device.client_asks(signed_in_to("acme"));
    co_await settle();
    device.take<NewRegistrationRequest>().fail(api_request::ApiError{403, {}});
    EXPECT_EQ(co_await enrolled.wait(), "ApiError");
    EXPECT_TRUE(co_await device.output->settings.update_user_prefs_with(
        settings_manager::set_always_on(true)));
    co_await settle();
    std::filesystem::rename(secrets + ".kept", secrets);
    co_await async::sleep(2min);
    EXPECT_TRUE(device.active());
    // No deletion may be waiting either: the returning registration must not be taken for one that
    // the settings no longer want.
    EXPECT_EQ(device.waiting<DeleteRegistrationRequest>(), 0u);
  }
}

// The daemon gives up after five minutes, and asks the keychain once a minute by then.
ASYNC_TEST(Loading, EndsAlsoWhenTheKeychainRecoversAroundTheEndOfThePatience) {
  for (bool is_damaged : {false, true}) {
    SCOPED_TRACE(is_damaged);
    TestDevice device;
    co_await prescribe("acme", service_token);
    CO_ASSERT(co_await device.storage.write_active(registration_by_token("acme")));
    if (is_damaged) damage_secrets();
    std::optional<SilentKeychain> silence(std::in_place);
    co_await device.start();
    // Sound secrets become readable at 4 min 50 s, ten seconds before the patience ends, and the
    // registration is used. Damaged ones are reached at 5 min 10 s, ten seconds after it, and have
    // to give way to a new registration. With a check each minute, the two minutes that follow are
    // enough for both.
    co_await async::sleep(is_damaged ? 5min + 10s : 4min + 50s);
    silence.reset();
    co_await async::sleep(2min);
    EXPECT_FALSE(device.state().is_loading());
    EXPECT_EQ(device.active() != nullptr, !is_damaged);
    EXPECT_EQ(device.waiting<ServiceTokenRegistrationRequest>(), is_damaged ? 1u : 0u);
  }
}

// An administrator's policy arrives while a consumer's config is fetched again.
ASYNC_TEST(Loading, EndsWithTheRegistrationThatThePolicyWantsByNow) {
  TestDevice device;
  const auto stored = registration_with("");
  co_await start_without_config(&device, stored);
  // The policy has to change before the config arrives. The consumer's registration can then be
  // completed, but it no longer fits, so it is deleted and one for acme is requested with the
  // service token.
  co_await prescribe("acme", service_token);
  co_await async::sleep(1min);
  answer(device.take<GetConfigToSwitchRegistrationRequest>(), response_for(stored));
  co_await settle();
  EXPECT_EQ(device.waiting<DeleteRegistrationRequest>(), 1u);
  EXPECT_EQ(device.waiting<ServiceTokenRegistrationRequest>(), 1u);
}

// The lost config had the organisation's policy, which may have forbidden to leave.
ASYNC_TEST(Loading, LetsNobodyLeaveAnOrganisationWhosePolicyIsLost) {
  // The empty name stands for a consumer, who has no policy to lose and may delete the
  // registration while it is still loading.
  for (std::string organization : {"acme", ""}) {
    TestDevice device;
    co_await start_without_config(&device, registration_with(organization));
    CO_ASSERT(device.state().is_loading());
    EXPECT_EQ(co_await device.status_of(request::DeleteRegistration{}),
              organization.empty() ? "Success" : "NotAuthorized");
  }
}

}  // namespace
}  // namespace actor_configuration
