// How a device comes to an organisation, stays with it and gets away from it.

#include <filesystem>

#include "actor_configuration/test_device.h"
#include "settings_manager/mutators.h"

namespace actor_configuration {
namespace {

using namespace api_endpoints;
using registration::DetectedInvalidatedRegistration;
using registration::Missing;
using registration::Registered;

// An empty string means that no organisation is chosen. A configuration has to be there, as
// value() relies on it.
std::string organization_of(const TestDevice& device) {
  const auto& organization = device.output->settings.configuration().value()->organization;
  return organization ? organization->name : "";
}

// A refusal takes back what the user has chosen, so that another organisation can be entered. What
// the policy prescribes is not the user's choice and stays.
ASYNC_TEST(Organization, ThatRefusesTheUserLeavesAnotherChoice) {
  for (bool is_prescribed : {false, true}) {
    TestDevice device;
    if (is_prescribed) co_await offer(configuration("work", "acme"));
    co_await device.start();
    auto enrolled = device.client_asks(signed_in_to("acme"));
    co_await settle();
    // The request is still unanswered here: the choice counts from the moment of signing in, which
    // is why a refusal has to undo it.
    EXPECT_EQ(organization_of(device), "acme");
    device.take<NewRegistrationRequest>().fail(api_request::ApiError{403, {}});
    EXPECT_EQ(co_await enrolled.wait(), "ApiError");
    EXPECT_EQ(organization_of(device), is_prescribed ? "acme" : "");
  }
}

// No policy prescribes acme here, so the choice has to go together with the registration. If it
// stayed, the user could sign in to nothing but the organisation that has just revoked the device.
ASYNC_TEST(Organization, ThatHasDeletedTheDeviceLeavesAnotherChoice) {
  TestDevice device;
  auto stored = registration_with("acme");
  co_await device.start_with(stored);
  EXPECT_EQ(organization_of(device), "acme");
  // The message carries the id of the stored registration, which ties it to the one in force.
  co_await bus::send(DetectedInvalidatedRegistration{
      stored.config.registration_id, registration::RegistrationInvalidatedReason::Revoked});
  co_await settle();
  EXPECT_TRUE(is<Missing>(device));
  EXPECT_EQ(organization_of(device), "");
}

// The app cannot know of a registration whose config is lost, so it offers to sign in.
ASYNC_TEST(Organization, WithoutItsConfigIsFoundAgainUnlessTheUserHasEnrolledMeanwhile) {
  // The secrets are still there, so the device asks the service for the config, and the user signs
  // in while that is unsettled. If the new enrolment succeeds, it wins: the old registration is
  // deleted and no longer asked about. If it times out, the old one must not have been given up,
  // and the next answer brings it back.
  for (bool is_enrolled : {false, true}) {
    TestDevice device;
    const auto stored = registration_with("acme"), made = registration_with("acme");
    co_await offer(configuration("work", "acme",
                                 "<key>override_api_endpoint</key><string>127.0.0.1</string>"));
    // Stored by hand and not through start_with(), because the config has to be gone before the
    // device starts and reads it.
    CO_ASSERT(co_await device.storage.write_active(stored));
    CO_ASSERT(std::filesystem::remove(paths::system_reg_config_path()));
    co_await device.start();
    device.take<GetConfigToSwitchRegistrationRequest>().fail(api_request::Timeout());

    auto enrolled = device.client_asks(signed_in_to("acme"));
    co_await settle();
    if (is_enrolled) {
      accept(device.take<NewRegistrationRequest>(), made);
    } else {
      device.take<NewRegistrationRequest>().fail(api_request::Timeout());
    }
    EXPECT_EQ(co_await enrolled.wait(), is_enrolled ? "Success" : "Timeout");
    co_await settle();
    // Still loading, not Missing: the stored secrets may yet turn out to be usable.
    EXPECT_EQ(device.state().is_loading(), !is_enrolled);
    EXPECT_EQ(device.waiting<DeleteRegistrationRequest>(), is_enrolled ? 1u : 0u);
    EXPECT_EQ(device.waiting<GetConfigToSwitchRegistrationRequest>(), is_enrolled ? 0u : 1u);
    if (!is_enrolled)
      answer(device.take<GetConfigToSwitchRegistrationRequest>(), response_for(stored));
    co_await settle();
    CO_ASSERT(device.active());
    // Both registrations are of acme, so the organisation would not tell which one has won; the id
    // does.
    EXPECT_EQ(device.active()->secrets.registration_id,
              (is_enrolled ? made : stored).secrets.registration_id);
  }
}

// As on a Mac that starts before anybody has logged in, where the hardware refuses every key.
ASYNC_TEST(Organization, WithoutItsConfigIsAskedForItUntilItAnswers) {
  // No failure may be taken as final, even one that arises before the service has answered. Each
  // round takes a new request, so the question must have been repeated within the two minutes
  // before.
  TestDevice device;
  const auto stored = registration_with("acme");
  CO_ASSERT(co_await device.storage.write_active(stored));
  CO_ASSERT(std::filesystem::remove(paths::system_reg_config_path()));
  co_await device.start();
  for (int i = 0; i < 3; ++i) {
    device.take<GetConfigToSwitchRegistrationRequest>().fail(
        api_request::ApiClientError{"corrupt key"});
    co_await async::sleep(2min);
  }
  answer(device.take<GetConfigToSwitchRegistrationRequest>(), response_for(stored));
  // Long enough for another repetition, as the rounds above show. None may come once the config is
  // there.
  co_await async::sleep(2min);
  EXPECT_TRUE(device.active());
  EXPECT_EQ(device.waiting<GetConfigToSwitchRegistrationRequest>(), 0u);
}

// Device management removes a profile and installs it again. The user has not joined the first of
// the organisations that it names, or has returned to another.
ASYNC_TEST(Organization, IsKeptWhileItsProfileIsAwayForHalfAMinute) {
  // In both cases globex is in force although the policy names acme first. A device that forgot
  // the choice while the profile was away would fall back to acme when it returns.
  for (bool has_returned : {false, true}) {
    TestDevice device;
    const auto profile = configuration("work", "acme") + configuration("client", "globex");
    const auto globex = registration_with("globex");
    co_await offer(profile);
    if (has_returned) {
      // Parks globex: written as the active registration first, then saved to the slot of its
      // organisation.
      EXPECT_TRUE(co_await device.storage.write_active(globex));
      EXPECT_TRUE(co_await device.storage.save_reg_secrets_to_org(
          {"globex"}, vayl_storage::RegistrationKind::System));
    }
    co_await device.start();
    auto chosen = device.client_asks(
        request::SetMDMConfiguration{settings::Config(settings::NamedConfig{"client"})});
    co_await settle();
    if (has_returned) {
      answer(device.take<GetConfigToSwitchRegistrationRequest>(), response_for(globex));
    } else {
      // Nobody needs the client's answer here, as the checks below look at the device itself;
      // detached, the request runs on without its handle.
      device.client_asks(signed_in_to("globex")).detach();
      co_await settle();
      accept(device.take<NewRegistrationRequest>(), globex);
    }
    EXPECT_EQ(co_await chosen.wait(), "Success");
    co_await settle();
    CO_ASSERT(device.active());

    // The absence lasts 40 seconds, and the return is followed by a full minute, so that a
    // deletion that was merely delayed would show as well.
    std::filesystem::remove(paths::mdm_path_override());
    co_await async::sleep(40s);
    co_await offer(profile);
    co_await async::sleep(1min);
    EXPECT_TRUE(device.state().matches_org({"globex"}));
    EXPECT_EQ(organization_of(device), "globex");
    EXPECT_EQ(device.waiting<DeleteRegistrationRequest>(), 0u);
  }
}

// Every Mac of a fleet may have such a file.
ASYNC_TEST(Organization, IsKeptWhileItsPolicyFileHasATypo) {
  // A bare ampersand is not well-formed XML, so this one value makes the whole file unreadable,
  // the correct organisation and token included.
  const std::string typo = "<key>support_url</key><string>https://a.example/?b&c</string>";
  for (std::string_view next :
       {"the same policy", "another policy", "a list without names", "no policy"}) {
    SCOPED_TRACE(next);
    const bool is_same = next == "the same policy";
    // The registration was made with a token for acme. It stays if the repaired file still has
    // that token, or is a list whose configuration has no name. It goes if the policy is removed
    // or, as in "another policy", still names acme but no longer has the token.
    const bool is_kept = is_same || next == "a list without names";
    TestDevice device;
    auto stored = registration_by_token("acme");
    co_await prescribe("acme", service_token);
    co_await device.start_with(stored);
    co_await prescribe("acme", service_token + typo);
    co_await async::sleep(1min);
    // Confirms that the device has seen the damaged file. Otherwise the 24 hours below would prove
    // nothing.
    EXPECT_FALSE(device.output->settings.configuration().value()->config_name);
    co_await bus::send_update(registration::PullNewRegistrationConfig{});
    co_await settle();
    answer(device.take<Fetch>(), response_for(stored));
    // However long the file stays damaged, that alone must not count as the end of the policy.
    co_await async::sleep(24h);
    EXPECT_TRUE(device.active());

    if (next == "no policy") {
      std::filesystem::remove(paths::mdm_path_override());
    } else if (next == "a list without names") {
      co_await offer("<dict><key>organization</key><string>acme</string></dict>");
    } else {
      co_await prescribe("acme", is_same ? service_token : "");
    }
    co_await async::sleep(1min);
    // One minute after the file has become clear, the decision must have been made either way.
    EXPECT_EQ(device.active() != nullptr, is_kept);
    EXPECT_EQ(device.waiting<DeleteRegistrationRequest>(), is_kept ? 0u : 1u);
  }
}

// Each look at the file may come just then, also because somebody presses the switch.
ASYNC_TEST(Organization, IsKeptWhileAPolicyFileWithATypoIsReplaced) {
  // Each round leaves the file away for two waits of 2.5 seconds, that is 5 seconds, between
  // minutes in which it is there but unreadable. Over 13 rounds this makes 65 seconds, longer than
  // the minute within which a policy that is really gone costs the registration. So the gaps must
  // not be added up.
  const std::string typo = service_token + "<key>support_url</key><string>a&b</string>";
  TestDevice device;
  co_await prescribe("acme", service_token);
  co_await device.start_with(registration_by_token("acme"));
  co_await prescribe("acme", typo);
  for (int i = 0; i < 13; ++i) {
    co_await async::sleep(1min);
    std::filesystem::remove(paths::mdm_path_override());
    for (bool is_on : {true, false}) {
      // Changing a preference makes the settings look at the file during the gap. Both values are
      // used so that each call is a real change.
      EXPECT_TRUE(co_await device.output->settings.update_user_prefs_with(
          settings_manager::set_always_on(is_on)));
      co_await async::sleep(2500ms);
    }
    co_await prescribe("acme", typo);
  }
  EXPECT_TRUE(device.active());
  EXPECT_EQ(device.waiting<DeleteRegistrationRequest>(), 0u);
}

// The system writes the file anew after a restart.
ASYNC_TEST(Organization, IsKeptWhenAPolicyFileWithATypoAppearsAfterTheStart) {
  // The first device has already been living with the damaged file when it ends. The second finds
  // no file at first and then the damaged one, and neither may pass for a policy that has been
  // withdrawn.
  const std::string typo = service_token + "<key>support_url</key><string>a&b</string>";
  const auto stored = registration_by_token("acme");
  std::shared_ptr<platform::TemporaryRoot> mac;
  {
    TestDevice device;
    mac = device.root;
    co_await prescribe("acme", service_token);
    co_await device.start_with(stored);
    co_await prescribe("acme", typo);
    co_await async::sleep(1min);
    co_await bus::send_update(registration::PullNewRegistrationConfig{});
    co_await settle();
    answer(device.take<Fetch>(), response_for(stored));
    co_await settle();
  }
  TestDevice device(mac);
  std::filesystem::remove(paths::mdm_path_override());
  // Spawned and not awaited, because the file has to appear while the start is still under way, 3
  // seconds into it.
  auto starting = async::spawn("start", device.start());
  co_await async::sleep(3s);
  co_await prescribe("acme", typo);
  EXPECT_TRUE(co_await starting.wait());
  co_await async::sleep(1h);
  EXPECT_TRUE(device.active());
  EXPECT_EQ(device.waiting<DeleteRegistrationRequest>(), 0u);
}

// The user has signed in before there was a policy.
ASYNC_TEST(Organization, IsKeptAfterAPolicyThatWasOnlyTried) {
  // The policy is in force for 15 seconds and then removed. With 0 seconds the device ends at
  // once, and the next start has to cope with the removal; with 60 the first device still sees it.
  // The registration is older than the policy and must not go with it.
  for (auto until_restart : {0s, 60s}) {
    std::shared_ptr<platform::TemporaryRoot> mac;
    {
      TestDevice device;
      mac = device.root;
      co_await device.start_with(registration_with("acme"));
      co_await prescribe("acme");
      co_await async::sleep(15s);
      // Makes sure that the policy was really applied; one that had not been noticed yet would
      // make the test pass for nothing.
      EXPECT_TRUE(device.output->settings.configuration().value()->config_name);
      std::filesystem::remove(paths::mdm_path_override());
      co_await async::sleep(until_restart);
    }
    TestDevice device(mac);
    co_await device.start();
    EXPECT_TRUE(device.active());
    EXPECT_EQ(device.waiting<DeleteRegistrationRequest>(), 0u);
  }
}

// As earlier versions left it.
ASYNC_TEST(Organization, WithoutARegistrationIsForgottenByTheNextStart) {
  // Only the preferences name acme and nothing is stored for it, so the start drops the name and
  // the user is free to choose.
  TestDevice device;
  CO_ASSERT(co_await fs::async_::write(paths::app_settings_path(),
                                       R"({"version": 1, "organization": "acme"})"));
  co_await device.start();
  EXPECT_EQ(organization_of(device), "");
}

// The preferences say "acne" and the registration says "acme". The registration decides: it is
// kept, and the organisation is set right from it, not the other way round.
ASYNC_TEST(Organization, DamagedInThePreferencesCostsNoRegistration) {
  TestDevice device;
  CO_ASSERT(co_await fs::async_::write(paths::app_settings_path(),
                                       R"({"version": 1, "organization": "acne"})"));
  auto stored = registration_with("acme");
  co_await device.start_with(stored);
  EXPECT_EQ(device.active()->secrets.registration_id, stored.secrets.registration_id);
  EXPECT_EQ(organization_of(device), "acme");
}

// ---- Unattended ----

ASYNC_TEST(Unattended, EnrolmentIsRepeatedInASteadyNetworkAndWhenAClientAsks) {
  // The first repetition comes by itself within a minute, with no change in the network to set it
  // off. After the second failure a client asks, and its wait ends with the success of the
  // enrolment that is accepted next.
  TestDevice device;
  co_await offer(configuration("work", "acme", service_token));
  co_await device.start();
  device.take<ServiceTokenRegistrationRequest>().fail(api_request::Timeout());
  co_await async::sleep(1min);
  device.take<ServiceTokenRegistrationRequest>().fail(api_request::Timeout());
  co_await settle();

  auto asked = device.client_asks(request::NewRegistration{});
  co_await settle();
  accept(co_await sign_in(&device), registration_with("acme"));
  EXPECT_EQ(co_await asked.wait(), "Success");
}

// The switch is turned on between the two enrolments. The service then deletes the first
// registration, and the policy's token brings a second without anybody at the Mac, so nobody would
// be there to turn the switch on again.
ASYNC_TEST(Unattended, EnrolmentAfterADeletionKeepsTheSwitch) {
  TestDevice device;
  co_await offer(configuration("work", "acme", service_token));
  co_await device.start();
  auto first = registration_with("acme");
  accept(co_await sign_in(&device), first);
  co_await settle();
  const auto& settings = device.output->settings;
  EXPECT_TRUE(co_await settings.update_user_prefs_with(settings_manager::set_always_on(true)));

  co_await bus::send(DetectedInvalidatedRegistration{first.config.registration_id});
  co_await settle();
  accept(co_await sign_in(&device), registration_with("acme"));
  co_await settle();
  EXPECT_TRUE(is<Registered>(device));
  EXPECT_TRUE(settings.configuration().value()->always_on);
}

// ---- Deleting ----

ASYNC_TEST(Deletion, AlsoEndsAnEnrolmentThatIsUnderWay) {
  // All three requests must reach an enrolment that has no registration yet. Its answer comes
  // after the deletion, so the client hears of a mismatch and the device stays Missing. Each round
  // ends as it began, which lets one device serve for all three.
  TestDevice device;
  co_await device.start();
  auto delete_by = [&](int way) {
    return way == 0   ? device.client_asks(request::DeleteRegistration{})
           : way == 1 ? device.client_asks(request::DeleteAllRegistrations{})
                      : device.client_asks(request::ResetSettings{});
  };
  for (int way : {0, 1, 2}) {
    auto enrolling = device.client_asks(request::NewRegistration{});
    // Gives the enrolment time to send its request, so that the deletion meets it under way.
    co_await settle();
    EXPECT_EQ(co_await delete_by(way).wait(), "Success");
    accept(device.take<NewRegistrationRequest>(), registration_with(""));
    EXPECT_EQ(co_await enrolling.wait(), "RegistrationMismatch");
    co_await settle();
    EXPECT_TRUE(is<Missing>(device));
    device.take<DeleteRegistrationRequest>();  // the service has made it all the same
  }
}

}  // namespace
}  // namespace actor_configuration
