/*
 * Plays a policy, a client and the service against a TestDevice to see which registration is in
 * force after a switch and which are parked or deleted. A test writes the policy with offer(),
 * fills the storage and starts the device; the requests that follow stay waiting until the test
 * takes them and answers or fails them. That lets a test hold one answer back while something else
 * overtakes it. settle() lets the device act on what came before, so it stands between a cause and
 * the check of its effect. A second TestDevice on the same root is a restart with the files of the
 * first.
 */
#include "actor_configuration/managed_configurations.h"

#include <filesystem>

#include "actor_configuration/test_device.h"

namespace actor_configuration {
namespace {

using namespace api_endpoints;
using namespace registration;
using vayl_storage::RegistrationKind;

// The save is given no secrets, just the organisation, so the registration has to be written as
// the active one first. Afterwards it is no longer active: a device that is started next finds
// itself Missing. The organisation must be set, as value() relies on it.
Task<> park(const TestDevice* device, Registration registration) {
  EXPECT_TRUE(co_await device->storage.write_active(registration));
  EXPECT_TRUE(co_await device->storage.save_reg_secrets_to_org(
      registration.config.organization().value(), RegistrationKind::System));
}

// Switches to a configuration whose registration is parked.
Task<> switch_over(TestDevice* device, std::string name, VaylRegistrationResponse response) {
  // The client's wait can end only after the request below is answered, so the test must not await
  // it before that.
  auto switched = device->client_asks(switch_to(name));
  co_await settle();
  answer(device->take<GetConfigToSwitchRegistrationRequest>(), response);
  EXPECT_EQ(co_await switched.wait(), "Success");
}

// The count comes first because take() removes the request. After a true result nothing is waiting
// any more, so a second call would return false.
bool deletes_only(TestDevice& device, const Registration& registration) {
  return device.waiting<DeleteRegistrationRequest>() == 1 &&
         device.take<DeleteRegistrationRequest>().request.session_ctx().reg_id() ==
             registration.secrets.registration_id;
}

// The switch has to stop before it gives up acme, whose secrets would be lost without a slot to go
// to. The last check looks at the storage too, since the state in memory could be right while the
// stored registration is gone.
ASYNC_TEST(Switch, IsRefusedWhenTheOldRegistrationCannotBeParked) {
  TestDevice device;
  co_await offer(configuration("work", "acme") + configuration("client", "globex"));
  co_await device.start_with(registration_with("acme"));
  break_keychain("VAYL_acme");
  EXPECT_EQ(co_await device.status_of(switch_to("client")), "StorageError");
  co_await settle();
  EXPECT_TRUE(device.state().matches_org({"acme"}));
  EXPECT_TRUE(co_await device.storage.load({}, {}, RegistrationKind::System));
}

// The edit gives the name "work" to globex while acme is in force, and acme moves to "lab". Nobody
// has asked for a switch here, yet acme must be parked on the way out. Its old api_token at the
// end shows that it came back from there and was not enrolled anew.
ASYNC_TEST(Switch, FindsTheRegistrationThatAnEditOfThePolicyHasPushedOut) {
  TestDevice device;
  co_await offer(configuration("work", "acme"));
  auto acme = registration_with("acme");
  co_await device.start_with(acme);

  co_await offer(configuration("work", "globex", service_token) + configuration("lab", "acme"));
  device.output->settings.refresh_mdm();
  co_await async::sleep(1min);
  accept(co_await sign_in(&device), registration_with("globex"));
  co_await settle();
  CO_ASSERT(device.state().matches_org({"globex"}));

  co_await switch_over(&device, "lab", response_for(acme));
  EXPECT_EQ(device.active()->secrets.api_token, acme.secrets.api_token);
}

// The 7200 seconds are put into the answer after globex was parked, so they cannot come from the
// parked secrets.
ASYNC_TEST(Switch, TakesTheAdministratorsCodesFromTheAnswer) {
  TestDevice device;
  co_await offer(configuration("work", "acme") + configuration("client", "globex"));
  auto globex = registration_with("globex");
  co_await park(&device, globex);
  co_await device.start();
  auto response = response_for(globex);
  response.override_codes.emplace().disable_for_time.seconds = 7200;
  co_await switch_over(&device, "client", response);
  EXPECT_EQ(device.active()->secrets.override_codes.value().disable_for_time.seconds, 7200u);
}

// The enrolment for acme is held open until globex is in force. Its late success must not replace
// globex, and as the service has made that registration by then, it has to be deleted there.
ASYNC_TEST(Switch, IsNotUndoneByTheEnrolmentThatItHasOvertaken) {
  TestDevice device;
  co_await offer(configuration("work", "acme", service_token) + configuration("client", "globex"));
  auto globex = registration_with("globex");
  co_await park(&device, globex);
  co_await device.start();
  auto slow = co_await sign_in(&device);

  co_await switch_over(&device, "client", response_for(globex));
  auto late = registration_with("acme");
  accept(std::move(slow), late);
  co_await settle();
  EXPECT_TRUE(device.state().matches_org({"globex"}));
  EXPECT_TRUE(deletes_only(device, late));
}

// Nothing is parked for globex, so the switch succeeds at once, without a fetch, while the
// enrolment for acme is still open. When that one fails, the next has to be for the organisation
// chosen meanwhile, not a repetition for acme.
ASYNC_TEST(Switch, EnrolsWhenTheEnrolmentThatItHasOvertakenFails) {
  TestDevice device;
  co_await offer(configuration("work", "acme", service_token) +
                 configuration("client", "globex", service_token));
  co_await device.start();
  auto slow = device.take<ServiceTokenRegistrationRequest>();
  EXPECT_EQ(co_await device.status_of(switch_to("client")), "Success");
  slow.fail(api_request::Timeout());
  co_await settle();
  auto next = device.take<ServiceTokenRegistrationRequest>();
  EXPECT_EQ(next.request.as<ServiceTokenRegistrationRequest>()->credentials.organization.name,
            "globex");
  next.fail(api_request::Timeout());
  co_await settle();
  EXPECT_TRUE(is<Missing>(device));
}

// With "work" the client returns to the organisation still in force, which needs no fetch; with
// "lab" a second fetch overtakes the first. Either way the answer for globex comes last and must
// change nothing: its client is not told "Success", and globex stays parked for a later switch.
ASYNC_TEST(Switch, CountsNoMoreOnceAnotherConfigurationIsChosen) {
  for (std::string latest : {"work", "lab"}) {
    TestDevice device;
    co_await offer(configuration("work", "acme") + configuration("client", "globex") +
                   configuration("lab", "initech"));
    auto globex = registration_with("globex"), initech = registration_with("initech");
    co_await park(&device, globex);
    co_await park(&device, initech);
    co_await device.start_with(registration_with("acme"));
    auto slow = device.client_asks(switch_to("client"));
    co_await settle();
    auto call = device.take<GetConfigToSwitchRegistrationRequest>();
    auto switched = device.client_asks(switch_to(latest));
    co_await settle();
    if (latest == "lab")
      answer(device.take<GetConfigToSwitchRegistrationRequest>(), response_for(initech));
    EXPECT_EQ(co_await switched.wait(), "Success");
    answer(std::move(call), response_for(globex));
    EXPECT_NE(co_await slow.wait(), "Success");
    EXPECT_TRUE(device.state().matches_org({latest == "lab" ? "initech" : "acme"}));
    EXPECT_TRUE(
        co_await device.storage.get_reg_secrets_for_org({"globex"}, RegistrationKind::System));
  }
}

// A restart forgets the choice of an organisation that the Mac has not joined.
ASYNC_TEST(Switch, FindsTheParkedRegistrationOfTheConfigurationInForce) {
  // "work" is in force already and its organisation does not change, but there is no active
  // registration that could just take the name. Choosing it must therefore fetch the parked one.
  TestDevice device;
  co_await offer(configuration("work", "acme") + configuration("client", "globex"));
  auto acme = registration_with("acme");
  co_await park(&device, acme);
  co_await device.start();
  CO_ASSERT(is<Missing>(device));
  co_await switch_over(&device, "work", response_for(acme));
  EXPECT_TRUE(device.state().matches_org({"acme"}));
}

// The second is a list of configurations without names. In the third, `configs` is mistyped.
constexpr std::string_view typos[] = {
    "<array><string>a&b</string></array>",
    "<array><dict><key>organization</key><string>acme</string></dict></array>",
    "<dict><key>config</key><array/></dict>"};

// Both registrations are at stake: globex is in force and acme is parked. An unusable policy names
// neither, which must not be read as a policy that has dropped them.
ASYNC_TEST(Switch, OutlastsATypoInThePolicyWithAllRegistrations) {
  for (std::string_view typo : typos) {
    SCOPED_TRACE(typo);
    const auto policy = configuration("work", "acme") + configuration("client", "globex");
    const auto acme = registration_with("acme"), globex = registration_with("globex");
    // Holds the files beyond the life of the first device, so that the second one starts from
    // them.
    std::shared_ptr<platform::TemporaryRoot> mac;
    {
      TestDevice device;
      mac = device.root;
      co_await offer(policy);
      co_await park(&device, globex);
      co_await device.start_with(acme);
      co_await switch_over(&device, "client", response_for(globex));

      EXPECT_TRUE(co_await fs::async_::write(paths::mdm_path_override(), std::string(typo)));
      co_await async::sleep(1h);
      // Makes the device ask for its config while the policy is unusable. The answers describe
      // globex as it is, so they give no reason to let it go.
      co_await bus::send_update(PullNewRegistrationConfig{});
      co_await settle();
      while (device.waiting<Fetch>() > 0) answer(device.take<Fetch>(), response_for(globex));
      co_await async::sleep(1min);
      co_await offer(policy);
      co_await async::sleep(1min);
      EXPECT_TRUE(device.state().matches_org({"globex"}));
      EXPECT_EQ(device.waiting<DeleteRegistrationRequest>(), 0u);
    }
    TestDevice device(mac);
    co_await device.start();
    EXPECT_TRUE(device.state().matches_org({"globex"}));
    // Works only if the slot of acme has outlived both the typo and the restart.
    co_await switch_over(&device, "work", response_for(acme));
    EXPECT_TRUE(device.state().matches_org({"acme"}));
  }
}

// Both configurations are of acme, so the registration fits either and only the name tells them
// apart. The choice of "lab" has to survive a whole run in which the policy cannot confirm it; if
// it were lost, the first one, "work", would be in force at the end.
ASYNC_TEST(Switch, OutlastsAStartWhileThePolicyHasATypo) {
  for (std::string_view typo : typos) {
    SCOPED_TRACE(typo);
    const auto policy = configuration("work", "acme") + configuration("lab", "acme");
    const auto stored = registration_with("acme");
    std::shared_ptr<platform::TemporaryRoot> mac;
    {
      TestDevice device;
      mac = device.root;
      co_await offer(policy);
      CO_ASSERT(co_await fs::async_::write(paths::app_settings_path(),
                                           R"({"version": 1, "organization": "acme"})"));
      co_await device.start_with(stored);
      EXPECT_EQ(co_await device.status_of(switch_to("lab")), "Success");
      // The first device ends right after this, so it is the second that has to cope with the
      // typo, from its start on.
      EXPECT_TRUE(co_await fs::async_::write(paths::mdm_path_override(), std::string(typo)));
    }
    {
      TestDevice device(mac);
      co_await device.start();
      answer(device.take<Fetch>(), response_for(stored));
      co_await async::sleep(1h);
    }
    TestDevice device(mac);
    co_await device.start();
    co_await offer(policy);
    co_await async::sleep(1min);
    CO_ASSERT(device.active());
    EXPECT_EQ(device.output->settings.configuration().value()->config_name,
              settings::Config(settings::NamedConfig{"lab"}));
  }
}

// Old and new are both of acme. Once the new one is in force, the parked one must leave its slot
// and be deleted at the service, or it would linger there unused.
ASYNC_TEST(Switch, LeavesNoRegistrationParkedThatANewOneHasReplaced) {
  TestDevice device;
  co_await offer(configuration("work", "acme", service_token));
  auto parked = registration_with("acme");
  co_await park(&device, parked);
  co_await device.start();
  accept(co_await sign_in(&device), registration_with("acme"));
  co_await settle();
  CO_ASSERT(is<Registered>(device));
  EXPECT_TRUE(deletes_only(device, parked));
  EXPECT_FALSE(co_await device.storage.get_reg_secrets_for_org({"acme"}, RegistrationKind::System));
}

// While acme cannot be parked, it stays in force and no enrolment for globex may begin. Once the
// obstacle is removed, the device has to try again by itself: nothing but time passes before the
// request is expected.
ASYNC_TEST(Switch, ByAnEditOfThePolicyWaitsUntilTheOldRegistrationCanBeParked) {
  TestDevice device;
  co_await offer(configuration("work", "acme"));
  co_await device.start_with(registration_with("acme"));
  break_keychain("VAYL_acme");
  co_await offer(configuration("work", "globex", service_token) + configuration("lab", "acme"));
  device.output->settings.refresh_mdm();
  co_await async::sleep(1min);
  EXPECT_TRUE(device.state().matches_org({"acme"}));
  EXPECT_EQ(device.waiting<ServiceTokenRegistrationRequest>(), 0u);
  std::filesystem::remove(keychain_item("VAYL_acme"));
  co_await async::sleep(10min);
  EXPECT_EQ(device.waiting<ServiceTokenRegistrationRequest>(), 1u);
}

}  // namespace
}  // namespace actor_configuration
