// Orders of events and failures that the test bed cannot bring about. The usual course of things is
// told in src/testing/scenarios.

#include <filesystem>

#include "actor_configuration/subjects.h"
#include "actor_configuration/test_device.h"
#include "actor_configuration/user_switch.h"
#include "fs/async.h"
#include "platform/paths.h"
#include "platform/private_files.h"
#include "settings_manager/mutators.h"

namespace actor_configuration {
namespace {

using namespace api_endpoints;
using namespace registration;
using settings::VaylTunnelProtocol;
using vayl_storage::RegistrationKind;
using Reason = RegistrationInvalidatedReason;

template <class Phase>
bool is(const TestDevice& device) {
  // Looks only at which alternative the state holds. A refresh is one of its own, so
  // is<Registered> is false while it lasts.
  return std::holds_alternative<Phase>(device.state());
}

bool is_missing(const TestDevice& device, RegistrationMissingReason reason) {
  // The type is tested first, since std::get throws for any other alternative.
  return is<Missing>(device) && std::get<Missing>(device.state()).reason == reason;
}

Task<> freeze(bool frozen) {
  using enum machine::PackageUpdateState;
  // Begins or ends the installation of an update, as far as the actor can tell. Settling lets the
  // message be handled, so that what the test sends next meets the new state.
  co_await bus::send_update(PackageUpdateStateChanged{frozen ? InProgress : Idle});
  co_await settle();
}

// Nothing can be stored while a file lies where the keychain's folder of that name should.
std::string keychain_item(const std::string& item) {
  return platform::resolve("/var/db/platform/keychain/passwords/" + item);
}
void break_keychain(const std::string& item) {
  // Whatever was stored under that name is lost. The parent folders are created because nothing
  // may have been stored yet, and the link to /dev/null then stands where a folder is needed.
  // Removing the link mends the keychain again.
  auto path = keychain_item(item);
  std::filesystem::create_directories(std::filesystem::path(path).parent_path());
  std::filesystem::remove_all(path);
  std::filesystem::create_symlink("/dev/null", path);
}

// ---- Enrolling ----

ASYNC_TEST(Enrolment, NeverStaysInProgress) {
  // Three enrolments fail on one device: by cancellation, by an answer for another key and by a
  // keychain that cannot be written. Each has to end in the state Missing, or the next would be
  // refused with RegistrationExists, as the request made during the first one is.
  TestDevice device;
  co_await device.start();
  auto cancelled = device.client_asks(request::NewRegistration{});
  co_await settle();
  EXPECT_EQ(co_await device.status_of(request::NewRegistration{}), "RegistrationExists");
  device.take<NewRegistrationRequest>().fail(api_request::Cancelled());
  EXPECT_NE((co_await cancelled.wait()).value(), "Success");
  EXPECT_TRUE(is_missing(device, DaemonStartup()));

  auto with_another_key = device.client_asks(request::NewRegistration{});
  co_await settle();
  accept(device.take<NewRegistrationRequest>(), registration_with(""), false);
  EXPECT_EQ(co_await with_another_key.wait(), "CriticalError");
  EXPECT_TRUE(is_missing(device, Invalidated{Reason::ApiMismatch}));

  break_keychain("VAYL");
  auto not_stored = device.client_asks(request::NewRegistration{});
  co_await settle();
  accept(device.take<NewRegistrationRequest>(), registration_with(""));
  EXPECT_EQ(co_await not_stored.wait(), "StorageError");
  co_await settle();
  EXPECT_TRUE(is<Missing>(device));
  // The service had already accepted this device when storing it failed, so it has to be asked to
  // delete it again.
  EXPECT_EQ(device.waiting<DeleteRegistrationRequest>(), 1u);
}

// The reset lets a second enrolment begin while the first request is still open, so two requests
// wait and the older is taken first. When that one fails late, its own client is told, but the
// registration that the second has brought must stay.
ASYNC_TEST(Enrolment, ThatWasOvertakenFailsWithoutATrace) {
  TestDevice device;
  co_await device.start();
  auto first = device.client_asks(request::NewRegistration{});
  co_await settle();
  EXPECT_EQ(co_await device.status_of(request::ResetSettings{}), "Success");
  auto second = device.client_asks(request::NewRegistration{});
  co_await settle();
  auto overtaken = device.take<NewRegistrationRequest>();
  accept(device.take<NewRegistrationRequest>(), registration_with(""));
  EXPECT_EQ(co_await second.wait(), "Success");
  overtaken.fail(api_request::Timeout());
  EXPECT_EQ(co_await first.wait(), "Timeout");
  EXPECT_TRUE(is<Registered>(device));
}

ASYNC_TEST(Enrolment, OfAConsumerOutlastsWhatAFailedSignInHasLeft) {
  TestDevice device;
  co_await device.start();
  const auto& settings = device.output->settings;
  // Puts an organisation into the settings as a sign-in does that was not completed. The
  // registration that follows has none.
  EXPECT_TRUE(co_await settings.reset_settings_from_consumer(settings::Organization{"acme"}));
  auto enrolled = device.client_asks(request::NewRegistration{});
  co_await settle();
  accept(device.take<NewRegistrationRequest>(), registration_with(""));
  EXPECT_EQ(co_await enrolled.wait(), "Success");
  // Any preference would do: the change makes the device compare its registration with the
  // settings. If "acme" were still in them, the consumer's registration would not match and would
  // be dropped.
  EXPECT_TRUE(co_await settings.update_user_prefs_with(settings_manager::set_always_on(true)));
  co_await settle();
  EXPECT_TRUE(is<Registered>(device));
}

// The policy asks for a key that is held in hardware. The first attempt, by service token, times
// out, and a change of network starts the next. The new request has to ask for a persistent key,
// and an answer without a certificate for that key ends the enrolment as a mismatch.
ASYNC_TEST(Enrolment, WithAHardwareKeyWantsACertificateForThatKey) {
  TestDevice device;
  co_await prescribe("acme", service_token + "<key>hardware_backed_registration</key><true/>");
  co_await device.start();
  // Another network is another chance.
  device.take<ServiceTokenRegistrationRequest>().fail(api_request::Timeout());
  co_await settle();
  EXPECT_TRUE(is<Missing>(device));
  co_await bus::send_update(network_info::NetworkInfoChanged{});
  co_await settle();

  auto call = co_await sign_in(&device);
  EXPECT_TRUE(call.request.as<NewRegistrationRequest>()->setup.persistence);
  accept(std::move(call), registration_with("acme"));
  co_await settle();
  EXPECT_TRUE(is_missing(device, Invalidated{Reason::ApiMismatch}));
}

// A client is refused all three ways of dropping the registration, the reset of the settings among
// them, since that would end it as well. The same deletion asked with false, as root's, goes
// through.
ASYNC_TEST(Enrolment, CannotBeLeftWhereThePolicyForbidsIt) {
  TestDevice device;
  auto stored = registration_with("acme");
  stored.config.policy->allowed_to_leave = false;
  co_await device.start_with(stored);
  EXPECT_EQ(co_await device.status_of(request::DeleteRegistration{}), "NotAuthorized");
  EXPECT_EQ(co_await device.status_of(request::DeleteAllRegistrations{}), "NotAuthorized");
  EXPECT_EQ(co_await device.status_of(request::ResetSettings{}), "NotAuthorized");
  EXPECT_TRUE(device.active());

  // Root may, also when the service is silent.
  auto began = async::now();
  auto deleted = co_await bus::ask(ConfigRequest<request::DeleteRegistration>{{}, false}, 1h);
  EXPECT_TRUE(deleted.value().is_success());
  // Nobody answers the request for deletion. The device waits five seconds for the service and
  // then deletes its own registration all the same, so root is not held up by an outage.
  EXPECT_EQ(async::now() - began, 5s);
  EXPECT_TRUE(is_missing(device, Invalidated{Reason::ManualDeletion}));
}

// The device is deleted twice within an hour, so that the service token has to wait.
Task<> use_up_service_token(TestDevice* device) {
  // Each round enrols with the service token and then has the registration declared invalid. The
  // first time the device enrols again at once, which is what lets the second round sign in.
  for (int i = 0; i < 2; ++i) {
    auto enrolled = registration_with("acme");
    accept(co_await sign_in(device), enrolled);
    co_await settle();
    EXPECT_TRUE(device->active());
    co_await bus::send(DetectedInvalidatedRegistration{enrolled.config.registration_id});
    co_await settle();
  }
  // A new network is otherwise a reason to enrol. That no request follows shows that the pause is
  // in force and that the tests below start from it.
  co_await bus::send_update(network_info::NetworkInfoChanged{});
  co_await settle();
  EXPECT_EQ(device->waiting<ServiceTokenRegistrationRequest>(), 0u);
}

// There are two ways past the pause: a user who asks to enrol, and a policy that has changed. In
// both cases one request with the service token has to go out without waiting for the rest of the
// pause.
ASYNC_TEST(FutileEnrolment, IsRepeatedAtOnceWhenSomebodyMayHaveRemovedTheCause) {
  for (bool by_user : {true, false}) {
    TestDevice device;
    co_await offer(configuration("work", "acme", service_token));
    co_await device.start();
    co_await use_up_service_token(&device);
    if (by_user) {
      // Nobody waits for this answer; the test is only about the request that it sets off.
      device.client_asks(request::NewRegistration{}).detach();
      co_await settle();
    } else {
      // Differs from the policy before only in support_url, which has no part in enrolling. The
      // change itself is what counts, as it may come with a repair on the other side.
      co_await offer(configuration(
          "work", "acme",
          service_token + "<key>support_url</key><string>https://help.acme.example</string>"));
      device.output->settings.refresh_mdm();
      co_await async::sleep(30s);
    }
    EXPECT_EQ(device.waiting<ServiceTokenRegistrationRequest>(), 1u) << by_user;
  }
}

// The policy goes away while its service token has to wait, and the user enrols as a consumer.
// When the policy comes back, the old pause must not protect that registration: the device signs
// in to "acme" at once and replaces it.
ASYNC_TEST(FutileEnrolment, KeepsNoServiceTokenFromReplacingWhatAUserHasMadeMeanwhile) {
  TestDevice device;
  co_await offer(configuration("work", "acme", service_token));
  co_await device.start();
  co_await use_up_service_token(&device);
  std::filesystem::remove(paths::mdm_path_override());
  device.output->settings.refresh_mdm();
  co_await async::sleep(30s);
  auto enrolled = device.client_asks(request::NewRegistration{});
  co_await settle();
  accept(device.take<NewRegistrationRequest>(), registration_with(""));
  EXPECT_EQ(co_await enrolled.wait(), "Success");

  co_await offer(configuration("work", "acme", service_token));
  device.output->settings.refresh_mdm();
  co_await async::sleep(30s);
  accept(co_await sign_in(&device), registration_with("acme"));
  co_await settle();
  EXPECT_TRUE(device.state().matches_org({"acme"}));
}

// The policy has another name for the organisation than the service, for example.
ASYNC_TEST(FutileEnrolment, LeavesTheDeviceConnectedUntilTheNext) {
  // The policy says "acme" and the service "acme-inc", so the new registration does not match and
  // would be replaced again and again. The first one is dropped for another attempt, as the check
  // at the head of the second round shows. The second one is kept until the next attempt is due,
  // so that the device is connected in the meantime.
  TestDevice device;
  co_await offer(configuration("work", "acme", service_token));
  co_await device.start();
  for (int i = 0; i < 2; ++i) {
    EXPECT_FALSE(device.active());
    accept(co_await sign_in(&device), registration_with("acme-inc"));
    co_await settle();
  }
  EXPECT_TRUE(device.active());
  EXPECT_EQ(device.waiting<ServiceTokenRegistrationRequest>(), 0u);
  co_await freeze(true);  // the next is due while an update is being installed
  co_await async::sleep(3min);
  EXPECT_EQ(device.waiting<ServiceTokenRegistrationRequest>(), 0u);
  // The attempt that fell due during the update has to be made up for at the end of it, without
  // waiting for another event.
  co_await freeze(false);
  EXPECT_EQ(device.waiting<ServiceTokenRegistrationRequest>(), 1u);
}

// The command line would go on to sign in there, and to refuse what organisations forbid.
ASYNC_TEST(Enrolment, ThatHasEndedTiesNobodyToItsOrganisationOnceThePolicyIsGone) {
  // The user's preference names the organisation too, beside the policy. Once the registration has
  // ended and the policy is removed, that preference must not remain as the last thing that names
  // it.
  TestDevice device;
  co_await offer(configuration("work", "acme"));
  auto stored = registration_with("acme");
  co_await device.start_with(stored);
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
  // The policy arrives while the consumer's enrolment is under way, and nothing may interrupt
  // that. When the answer comes, the registration is found not to fit the policy, and the service
  // token is used at once.
  TestDevice device;
  co_await device.start();
  auto enrolled = device.client_asks(request::NewRegistration{});
  co_await settle();
  co_await offer(configuration("work", "acme", service_token));
  device.output->settings.refresh_mdm();
  co_await async::sleep(30s);
  accept(device.take<NewRegistrationRequest>(), registration_with(""));
  co_await settle();
  EXPECT_EQ(device.waiting<ServiceTokenRegistrationRequest>(), 1u);
}

// Nobody else could delete a device that the organisation has got by an answer of no use.
ASYNC_TEST(Enrolment, WhoseAnswerCannotBeReadLeavesNoDeviceBehind) {
  // The operation mode is one that the device does not know, so the answer as a whole is refused.
  // Its id and token are picked out all the same, because the deletion needs both.
  TestDevice device;
  co_await device.start();
  const std::string id = registration_with("acme").secrets.registration_id.to_text();
  const identifiers::ApiToken token{uuid::Uuid::random()};
  auto enrolled = device.client_asks(request::NewRegistration{});
  co_await settle();
  device.take<NewRegistrationRequest>().answer(
      R"({"id": ")" + id + R"(", "token": ")" + std::string(token.to_form().reveal()) +
      R"(", "policy": {"operation_mode": "something_new"}})");
  EXPECT_EQ(co_await enrolled.wait(), "InvalidApiResponse");
  co_await settle();
  auto deletion = device.take<DeleteRegistrationRequest>();
  // Nothing was stored on the device, so the session of the deletion can only have come from the
  // unreadable answer.
  const auto& session = std::get<api_session::AnySessionContext>(deletion.request.session_ctx());
  EXPECT_EQ(session.reg_id.to_text(), id);
  EXPECT_EQ(session.api_token, token);
}

// The device would stay with its organisation when the client has gone.
ASYNC_TEST(Enrolment, DoesNotFollowTheDeletionByWhoeverRemovesTheClient) {
  // Both requests delete the registration at the service. After a plain deletion the policy is
  // still there, and its service token enrols the device again within the minute. After
  // RetireDevice it must not.
  for (bool is_removed : {false, true}) {
    TestDevice device;
    co_await prescribe("acme", service_token);
    co_await device.start_with(registration_by_token("acme"));
    if (is_removed) {
      EXPECT_TRUE(co_await bus::ask(ConfigRequest<request::RetireDevice>{{}, false}, 1h));
    } else {
      EXPECT_TRUE(co_await bus::ask(ConfigRequest<request::DeleteRegistration>{{}, false}, 1h));
    }
    co_await async::sleep(1min);
    EXPECT_EQ(device.waiting<DeleteRegistrationRequest>(), 1u);
    EXPECT_EQ(device.waiting<ServiceTokenRegistrationRequest>(), is_removed ? 0u : 1u);
  }
}

// The API actor refuses all requests while an update is being installed.
ASYNC_TEST(Enrolment, IsDeletedAtTheServiceAlsoWhenTheRemovalMeetsAnUpdate) {
  // The listener exists before the freeze, so it hears of both changes. Idle has to come before
  // the deletion is sent: the removal ends the freeze itself, or its request would be refused.
  TestDevice device;
  auto told = device.bus.listen<PackageUpdateStateChanged>();
  co_await device.start_with(registration_with("acme"));
  co_await freeze(true);
  EXPECT_EQ((co_await told.receive())->state, machine::PackageUpdateState::InProgress);
  EXPECT_TRUE(co_await bus::ask(ConfigRequest<request::RetireDevice>{{}, false}, 1h));
  EXPECT_EQ((co_await told.receive())->state, machine::PackageUpdateState::Idle);
  EXPECT_EQ(device.waiting<DeleteRegistrationRequest>(), 1u);
}

// Whoever removes the client is told that the device stays with its organisation.
ASYNC_TEST(Enrolment, IsKnownToStayWhenTheServiceDoesNotHearOfTheRemoval) {
  // A plain deletion reports success even if the service is silent. The removal reports Timeout
  // then, as there will be no daemon left to repeat the request.
  for (bool is_heard : {true, false}) {
    TestDevice device;
    co_await device.start_with(registration_with("acme"));
    auto removal = device.client_asks(request::RetireDevice{});
    co_await settle();
    auto deletion = device.take<DeleteRegistrationRequest>();
    if (is_heard) deletion.answer("null");
    EXPECT_EQ(co_await removal.wait(), is_heard ? "Success" : "Timeout");
  }
}

// The request of the first deletion goes on, but would end with the daemon.
ASYNC_TEST(Enrolment, ThatWasDeletedWithoutANetworkIsToldOfWhenTheClientIsRemoved) {
  // The deletion succeeds without an answer, and its open request is dropped from the list here.
  // The removal finds no registration, but the deletion is still noted; it has to send that again
  // and wait for the answer before it reports success.
  TestDevice device;
  co_await device.start_with(registration_with("acme"));
  EXPECT_EQ(co_await device.client_asks(request::DeleteRegistration{}).wait(), "Success");
  device.calls.clear();
  auto removal = device.client_asks(request::RetireDevice{});
  co_await settle();
  device.take<DeleteRegistrationRequest>().answer("null");
  EXPECT_EQ(co_await removal.wait(), "Success");
}

// ---- Starting ----

// The service would count a device for ever that its user has deleted without a network.
ASYNC_TEST(StartUp, RepeatsADeletionUntilTheServiceHasAnswered) {
  // Keeps the first device's files after that device is gone, so that later ones start from what
  // it has stored, as a restarted daemon does.
  std::shared_ptr<platform::TemporaryRoot> mac;
  const auto stored = registration_with("acme");
  {
    TestDevice device;
    mac = device.root;
    co_await device.start_with(stored);
    auto deleted = device.client_asks(request::DeleteRegistration{});
    EXPECT_EQ(co_await deleted.wait(), "Success");
  }
  // The first of these daemons finds the deletion noted, sends it and repeats it until the service
  // answers. The second has to find nothing more to delete.
  for (const std::size_t expected : {1, 0}) {
    TestDevice device(mac);
    co_await device.start();
    CO_ASSERT(device.waiting<DeleteRegistrationRequest>() == expected);
    if (expected == 0) co_return;
    // Nobody has logged in, so the request lacks its hardware key.
    device.take<DeleteRegistrationRequest>().fail(api_request::ApiClientError{"corrupt key"});
    co_await async::sleep(20min);
    // A proxy that blocks the service.
    device.take<DeleteRegistrationRequest>().fail(api_request::ApiError{403, {}});
    co_await async::sleep(20min);
    // The first retry came within twenty minutes. After the second failure twenty are not enough
    // and forty are, because the pauses grow.
    EXPECT_EQ(device.waiting<DeleteRegistrationRequest>(), 0u);
    co_await async::sleep(20min);
    auto repeated = device.take<DeleteRegistrationRequest>();
    // The registration is long gone, so the token can only come from the stored note.
    EXPECT_EQ(std::get<api_session::AnySessionContext>(repeated.request.session_ctx()).api_token,
              stored.secrets.api_token);
    repeated.reply.send({AnyAnswer::of(Done())});
    co_await settle();
  }
}

// The daemon may end at any moment, and its successor finds only what is stored.
ASYNC_TEST(Deletion, IsNotedBeforeTheRegistrationIsGone) {
  // The state is published before the client is answered. The test stops at that very moment and
  // looks into the storage, where the note must already be: a daemon that ended right then would
  // otherwise leave the device with the service.
  TestDevice device;
  co_await device.start_with(registration_with("acme"));
  auto state = device.output->registration;
  // Marks the present state as seen, so that the wait below ends with the deletion and not at
  // once.
  std::ignore = state.latest();
  auto deleted = device.client_asks(request::DeleteRegistration{});
  CO_ASSERT(co_await state.changed());
  EXPECT_TRUE(is<Missing>(device));
  EXPECT_EQ((co_await device.storage.list_deletions()).size(), 1u);
  EXPECT_EQ(co_await deleted.wait(), "Success");
}

// The registration belongs to a managed configuration that is not there yet. The start still waits
// after 14 seconds. If the policy comes, the registration is kept and refreshed; if not, it counts
// as withdrawn, so the device is deleted at the service and the stored config goes too.
ASYNC_TEST(StartUp, WaitsForTheManagedPolicyOfItsRegistration) {
  for (bool it_comes : {true, false}) {
    TestDevice device;
    auto stored = registration_with("acme");
    stored.config.stored_config_name = settings::SingleConfig();
    CO_ASSERT(co_await device.storage.write_active(stored));
    auto starting = async::spawn("start", device.start());
    co_await async::sleep(14s);
    EXPECT_FALSE(starting.ended());
    if (it_comes) co_await prescribe("acme");
    EXPECT_TRUE(co_await starting.wait());
    EXPECT_EQ(is<RefreshInProgress>(device), it_comes);
    EXPECT_EQ(device.waiting<DeleteRegistrationRequest>(), it_comes ? 0u : 1u);
    EXPECT_EQ(std::filesystem::exists(paths::system_reg_config_path()), it_comes);
  }
}

ASYNC_TEST(StartUp, WaitsUntilTheManagedPolicyCanBeRead) {
  TestDevice device;
  auto stored = registration_with("acme");
  stored.config.stored_config_name = settings::SingleConfig();
  CO_ASSERT(co_await device.storage.write_active(stored));
  const std::string policy = "<dict><key>organization</key><string>acme</string></dict>";
  // Thirty characters end right after the bracket that opens the string element, so the policy
  // cannot be parsed, as when a file is read while it is still being written. The start has to
  // wait for the rest and must not treat this as a policy without an organisation.
  CO_ASSERT(co_await fs::async_::write(paths::mdm_path_override(), policy.substr(0, 30)));
  auto starting = async::spawn("start", device.start());
  co_await async::sleep(5s);
  EXPECT_FALSE(starting.ended());
  CO_ASSERT(co_await fs::async_::write(paths::mdm_path_override(), policy));
  EXPECT_TRUE(co_await starting.wait());
  EXPECT_TRUE(is<RefreshInProgress>(device));
}

// The daemon that was running when somebody mistyped it has stayed connected.
ASYNC_TEST(StartUp, KeepsTheRegistrationOfAManagedPolicyThatCannotBeRead) {
  // The bare ampersand makes the policy invalid, and it stays so. Other than a policy that is
  // missing, this is no sign that the organisation has withdrawn it, so the registration is kept
  // and no deletion is sent, even after an hour.
  TestDevice device;
  auto stored = registration_with("acme");
  stored.config.stored_config_name = settings::SingleConfig();
  CO_ASSERT(co_await device.storage.write_active(stored));
  co_await prescribe("acme", "<key>support_url</key><string>https://a.example/?b&c</string>");
  co_await device.start();
  co_await async::sleep(1h);
  EXPECT_TRUE(device.active());
  EXPECT_EQ(device.waiting<DeleteRegistrationRequest>(), 0u);
}

// An enrolment in the meantime would overwrite the stored registration, and leave its device with
// the organisation.
ASYNC_TEST(StartUp, ReadsTheKeychainUntilItAnswers) {
  // With a link to /dev/null in its place the keychain gives an error and not an empty result. The
  // device must tell these apart: only an empty keychain allows it to enrol. The noted deletion of
  // "globex" shows that the rest of the start is made up for as well.
  for (bool has_registration : {true, false}) {
    TestDevice device;
    co_await prescribe("acme", service_token);
    CO_ASSERT(co_await device.storage.write_active(registration_by_token("acme")));
    co_await device.storage.add_deletion(registration_with("globex").secrets);
    const std::string keychain = platform::resolve("/var/db/platform/keychain/passwords");
    // Makes sure of the path that is removed further down. If the secret lay elsewhere, the case
    // without a registration would not be tested.
    CO_ASSERT(std::filesystem::is_regular_file(keychain + "/VAYL/VAYLSecret"));
    std::filesystem::rename(keychain, keychain + ".kept");
    std::filesystem::create_symlink("/dev/null", keychain);

    co_await device.start();
    // A new network and ten minutes would be enough to enrol, if the device did not know that it
    // is still loading.
    co_await bus::send_update(network_info::NetworkInfoChanged{});
    co_await async::sleep(10min);
    EXPECT_TRUE(is_missing(device, DaemonStartup()));
    EXPECT_TRUE(device.state().is_loading());
    EXPECT_EQ(device.waiting<ServiceTokenRegistrationRequest>(), 0u);
    auto deletion =
        co_await bus::ask(ConfigRequest<request::DeleteAllRegistrations>{{}, false}, 1h);
    // Success would be wrong here: a registration that cannot be read cannot be deleted, and would
    // be back once the keychain answers.
    EXPECT_EQ(*deletion.value().get_if<IpcStatus>(), IpcStatus::StorageError);

    std::filesystem::remove(keychain);
    std::filesystem::rename(keychain + ".kept", keychain);
    // Now the keychain can be read but holds no registration, and the service token is used.
    if (!has_registration) std::filesystem::remove(keychain + "/VAYL/VAYLSecret");
    co_await async::sleep(1min);
    EXPECT_EQ(device.waiting<DeleteRegistrationRequest>(), 1u);
    EXPECT_FALSE(device.state().is_loading());
    EXPECT_EQ(device.active() != nullptr, has_registration);
    EXPECT_EQ(device.waiting<Fetch>(), has_registration ? 1u : 0u);
    EXPECT_EQ(device.waiting<ServiceTokenRegistrationRequest>(), has_registration ? 0u : 1u);
  }
}

// ---- Fetching ----

ASYNC_TEST(Fetch, ThatIsForcedComesTenSecondsAfterTheFirstCommand) {
  // Three commands at 0, 3 and 6 seconds share one fetch, ten seconds after the first of them.
  // Nothing has been sent at 9 seconds, and one request waits at 11. A wait that began anew with
  // each command could be put off without end.
  TestDevice device;
  co_await device.start_with(registration_with(""));
  for (int i = 0; i < 3; ++i) {
    co_await bus::send(ForceFetchRegistration{});
    co_await async::sleep(3s);
  }
  EXPECT_EQ(device.waiting<Fetch>(), 0u);
  co_await async::sleep(2s);
  EXPECT_EQ(device.waiting<Fetch>(), 1u);

  device.calls.clear();
  // This command would be due in ten seconds, but the change of network fetches at once and covers
  // it. The second update names the same network as the first and is ignored, so one request is
  // left.
  co_await bus::send(ForceFetchRegistration{});
  for (int i = 0; i < 2; ++i)
    co_await bus::send_update(managed_networks::AlternateNetworkChanged{"office"});
  co_await async::sleep(1min);
  CO_ASSERT(device.waiting<Fetch>() == 1);
  EXPECT_EQ(device.take<Fetch>().request.as<Fetch>()->alternate_network, "office");
}

// A refresh that did not end would keep the device in RefreshInProgress for good. It has to end
// after a timeout, a cancellation, an answer without peers, an answer for another registration and
// a good one, and through all of them the stored registration has to stay.
ASYNC_TEST(Fetch, EndsARefreshWhateverBecomesOfIt) {
  TestDevice device;
  auto stored = registration_with("");
  CO_ASSERT(co_await device.storage.write_active(stored));
  co_await device.start();
  auto unusable = response_for(stored);
  unusable.config.peers.clear();
  const std::function<void(Call)> ends[] = {
      [](Call call) { call.fail(api_request::Timeout()); },
      [](Call call) { call.fail(api_request::Cancelled()); },
      [&](Call call) { answer(std::move(call), unusable); },
      [&](Call call) { answer(std::move(call), response_for(registration_with(""))); },
      [&](Call call) { answer(std::move(call), response_for(stored)); }};
  for (const auto& end : ends) {
    CO_ASSERT(is<RefreshInProgress>(device));
    end(device.take<Fetch>());
    co_await settle();
    CO_ASSERT(is<Registered>(device));
    EXPECT_EQ(device.active()->config.registration_id, stored.config.registration_id);
    // Lets the moment pass in which a service that has just failed is left alone. The attempt
    // below then begins the refresh for the next round.
    co_await async::sleep(1s);
    co_await bus::send_update(daemon_status::ConnectionInProgress{});
    co_await settle();
  }
  EXPECT_TRUE(is<Registered>(device));  // only the last has made it current
}

// The retry stayed due, and kept a core busy.
ASYNC_TEST(Fetch, ThatHasFailedIsNotRepeatedForARegistrationThatIsGone) {
  TestDevice device;
  CO_ASSERT(co_await device.storage.write_active(registration_with("")));
  co_await device.start();
  device.take<Fetch>().fail(api_request::Timeout());
  co_await settle();
  EXPECT_EQ(co_await device.client_asks(request::DeleteRegistration{}).wait(), "Success");
  // Twice the longest pause, so a retry that was still planned would show.
  co_await async::sleep(2h);
  EXPECT_EQ(device.waiting<Fetch>(), 0u);
}

// The Mac was still connecting when it came into a trusted network.
ASYNC_TEST(Fetch, ThatHasFailedIsRepeatedWhereNobodyConnects) {
  // The device was connecting when the fetch failed, and then a Wi-Fi rule switched the connection
  // off. No further attempt comes that could carry the next check, so the retry must depend on
  // time alone. Its first pause is about a minute, well within these ten.
  TestDevice device;
  co_await device.start_with(registration_with("acme"));
  co_await bus::send_update(daemon_status::StatusChanged{daemon_status::Connecting{}});
  co_await bus::send_update(registration::PullNewRegistrationConfig{});
  co_await settle();
  device.take<Fetch>().fail(api_request::Timeout());
  co_await bus::send_update(
      daemon_status::StatusChanged{daemon_status::Disconnected{daemon_status::DisabledForWiFi()}});
  co_await async::sleep(10min);
  EXPECT_EQ(device.waiting<Fetch>(), 1u);
}

// Where only the tunnel reaches the device API, the answer may be lost with the tunnel.
ASYNC_TEST(Rotation, TellsTheNextConnectionOfTheKeysBeforeItHasAnAnswer) {
  // The new key is published as a spare while the request is still unanswered, beside the old one.
  // A connection that is made in between can then try both, whichever the edge knows.
  TestDevice device;
  co_await device.start_with(registration_with("acme"));
  auto& followed = device.output->registration;
  followed.latest();
  device.client_asks(request::RotateKeys{}).detach();
  co_await settle();
  CO_ASSERT(followed.has_changed());
  EXPECT_EQ(followed.latest().get_registration()->secrets.spare_keys.size(), 1u);
}

// Followers of the registration are woken by each publication, so an answer that changes nothing
// must not cause one. The first round repeats what is stored; the second adds a certificate
// setting and has to be published.
ASYNC_TEST(Fetch, IsPublishedOnlyWhenSomethingHasChanged) {
  TestDevice device;
  auto stored = registration_with("acme");
  co_await device.start_with(stored);
  auto& followed = device.output->registration;
  auto response = response_for(stored);
  for (bool has_root : {false, true}) {
    followed.latest();
    if (has_root) response.custom_cert_settings = json::Value(true);
    co_await bus::send_update(PullNewRegistrationConfig{});
    co_await settle();
    answer(device.take<Fetch>(), response);
    co_await settle();
    EXPECT_EQ(followed.has_changed(), has_root);
  }
}

// An invalidation is checked against the id: the first names another registration and changes
// nothing. After the second the open fetch is still answered, but its registration is gone. The
// client hears of a mismatch, and the reason Revoked is not overwritten.
ASYNC_TEST(Fetch, ForARegistrationThatIsGoneChangesNothingAndIsAnswered) {
  TestDevice device;
  auto stored = registration_with("");
  co_await device.start_with(stored);
  auto refresh = device.client_asks(request::RefreshRegistration{});
  co_await bus::send(DetectedInvalidatedRegistration{identifiers::GuildRegistrationId{}});
  co_await settle();
  EXPECT_TRUE(device.active());
  co_await bus::send(
      DetectedInvalidatedRegistration{stored.config.registration_id, Reason::Revoked});
  co_await settle();
  answer(device.take<Fetch>(), response_for(stored));
  EXPECT_EQ(co_await refresh.wait(), "RegistrationMismatch");
  EXPECT_TRUE(is_missing(device, Invalidated{Reason::Revoked}));
}

// The command carries the token that was refused. If that is not the one in force, the refusal is
// about an earlier request, and all it does is end the refresh. The same command with the stored
// token ends the registration.
ASYNC_TEST(Fetch, ThatIsRefusedForAnOldTokenDeletesNothing) {
  TestDevice device;
  auto stored = registration_with("");
  CO_ASSERT(co_await device.storage.write_active(stored));
  co_await device.start();
  CO_ASSERT(is<RefreshInProgress>(device));
  const auto& id = stored.config.registration_id;
  co_await bus::send(
      DetectedInvalidatedRegistration{id, Reason::ApiMismatch, identifiers::ApiToken{}});
  co_await settle();
  EXPECT_TRUE(is<Registered>(device));
  co_await bus::send(
      DetectedInvalidatedRegistration{id, Reason::ApiMismatch, stored.secrets.api_token});
  co_await settle();
  EXPECT_TRUE(is<Missing>(device));
}

// The push starts a second fetch while the client's is open. The cancelled first one leaves the
// client waiting, and the second answers it, so that nobody is told of a failure that has already
// been made good.
ASYNC_TEST(Fetch, ThatIsReplacedLeavesItsClientToTheNewerOne) {
  TestDevice device;
  auto stored = registration_with("");
  co_await device.start_with(stored);
  auto refresh = device.client_asks(request::RefreshRegistration{});
  co_await settle();
  auto replaced = device.take<Fetch>();
  co_await bus::send_update(PullNewRegistrationConfig{});
  co_await settle();
  replaced.fail(api_request::Cancelled{});
  co_await settle();
  answer(device.take<Fetch>(), response_for(stored));
  EXPECT_EQ(co_await refresh.wait(), "Success");
}

// Handlers of answers rely on a registration, so none may run once that has gone.
ASYNC_TEST(Answers, ThatOutliveTheirRegistrationReachNoHandler) {
  // Both requests date from the start and are answered after the registration was revoked. The
  // reason has to stay as it was, and the empty list shows that the rules have not been installed.
  TestDevice device;
  auto stored = registration_with("acme");
  co_await device.start_with(stored);
  co_await bus::send(
      DetectedInvalidatedRegistration{stored.config.registration_id, Reason::Revoked});
  co_await settle();
  answer(device.take<PatchRegistrationRequest>(), response_for(stored));
  device.take<GetPostureRulesRequest>().reply.send({AnyAnswer::of(
      GetPostureRulesRequest::Answer{{.ty = device_posture::rule::DomainJoined{}}})});
  co_await settle();
  EXPECT_TRUE(is_missing(device, Invalidated{Reason::Revoked}));
  auto posture =
      co_await bus::ask(ConfigRequest<request::GetDevicePosture>{{vayl_ipc::OutputFormat::Json}});
  EXPECT_EQ(*posture.value().get_if<std::string>(), "[]");
}

// ---- Posture ----

ASYNC_TEST(PostureRun, HoldsUpNobodyElse) {
  // The tool that the disk check calls is replaced by a script that sleeps for a minute and prints
  // nothing. The registration state has to be told while it sleeps, and the run then reports the
  // check without a result. The client allows an hour, so that its own limit does not end the run.
  TestDevice device;
  const std::string tool = platform::resolve("/usr/sbin/system_profiler");
  std::filesystem::create_directories(std::filesystem::path(tool).parent_path());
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
  EXPECT_TRUE(co_await bus::ask(GetRegistrationState{}));
  const auto report = (co_await run.wait()).value();
  EXPECT_THAT(*report.value().get_if<std::string>(),
              testing::HasSubstr(R"("type":"disk_encryption","result":null)"));
}

// ---- Rotating ----

// Gives the key that the service has from then on.
TunnelClientPublicKey accept_rotation(Call call, Registration known) {
  // The parameter is a copy, so the caller's registration stays as it was. The key and the tunnel
  // data are read from the request before the call is moved away into the answer.
  auto asked = call.request.as<RotateKeysRequest>();
  known.secrets.public_key = asked->secrets.keys.public_key;
  known.config.tunnel_key_data = asked->tunnel_keys;
  answer(std::move(call), response_for(known));
  return known.secrets.public_key;
}

// A consumer's device whose user has asked for new keys. The request waits for the test's answer.
struct RotatingDevice : TestDevice {
  Task<> begin() {
    // Returns with the request sent and unanswered. The handle ends only when the device has an
    // outcome for the client, which may be long after the request itself has failed.
    co_await start_with(stored);
    rotation = client_asks(request::RotateKeys{});
    co_await settle();
  }

  const registration::Registration stored = registration_with("");
  async::TaskHandle<std::string> rotation;
};

// Each change asks for keys of its own, so two requests wait. The answer to the first is for
// Wireguard, while the settings are back at Masque; it must leave the secrets untouched. The
// second one counts, and changes the key but not the token.
ASYNC_TEST(Rotation, FollowsTheLastOfTwoChangesOfTheProtocolAndKeepsTheToken) {
  TestDevice device;
  auto stored = registration_with("");
  co_await device.start_with(stored);
  for (auto protocol : {VaylTunnelProtocol::Wireguard, VaylTunnelProtocol::Masque}) {
    EXPECT_TRUE(co_await device.output->settings.update_consumer_prefs_with(
        settings_manager::set_tunnel_protocol(protocol)));
    co_await settle();
  }
  CO_ASSERT(device.waiting<RotateKeysRequest>() == 2);
  accept_rotation(device.take<RotateKeysRequest>(), stored);
  co_await settle();
  EXPECT_EQ(device.active()->secrets, stored.secrets);
  auto key = accept_rotation(device.take<RotateKeysRequest>(), stored);
  co_await settle();
  EXPECT_EQ(device.active()->secrets.public_key, key);
  EXPECT_EQ(device.active()->secrets.api_token, stored.secrets.api_token);
}

// The tunnel of the old protocol stands, so the device makes no attempt to connect.
ASYNC_TEST(Rotation, ForAnotherProtocolIsRepeatedUntilTheServiceTakesIt) {
  // No attempt to connect and no client asks for this rotation again, so it has to be repeated by
  // time. Each of three failures is followed by one new request within six minutes. Once the
  // service has accepted, the last six minutes show that the repetition ends.
  TestDevice device;
  const auto stored = registration_with("");
  co_await device.start_with(stored);
  EXPECT_TRUE(co_await device.output->settings.update_consumer_prefs_with(
      settings_manager::set_tunnel_protocol(VaylTunnelProtocol::Wireguard)));
  for (int i = 0; i < 3; ++i) {
    co_await async::sleep(6min);
    CO_ASSERT(device.waiting<RotateKeysRequest>() == 1);
    device.take<RotateKeysRequest>().fail(api_request::ApiError{503, {}});
  }
  co_await async::sleep(6min);
  accept_rotation(device.take<RotateKeysRequest>(), stored);
  co_await async::sleep(6min);
  EXPECT_EQ(device.waiting<RotateKeysRequest>(), 0u);
}

// The service has the new key and only its answer is lost. The next attempt to connect fetches the
// registration, whose key is recognised as the spare that was stored before. It comes into force
// without a second rotation, and the client is told of success.
ASYNC_TEST(Rotation, WhoseAnswerWasLostIsRepairedByTheNextFetch) {
  RotatingDevice device;
  co_await device.begin();
  auto lost = device.take<RotateKeysRequest>();
  auto at_the_service = response_for(device.stored);
  // From here on the service knows the key that the lost request carried.
  at_the_service.key = lost.request.as<RotateKeysRequest>()->secrets.keys.public_key.to_text();
  lost.fail(api_request::Timeout());

  co_await async::sleep(1s);
  co_await bus::send_update(daemon_status::ConnectionInProgress{});
  co_await settle();
  answer(device.take<Fetch>(), at_the_service);
  EXPECT_EQ(co_await device.rotation.wait(), "Success");
  EXPECT_EQ(device.active()->secrets.public_key.to_text(), at_the_service.key);
  EXPECT_EQ(device.waiting<RotateKeysRequest>(), 0u);
}

// Also if the Mac loses its power before the answer, and the device API stays down.
ASYNC_TEST(Rotation, StoresTheNewKeysBesideTheOldOnesBeforeTheServiceHasThem) {
  // Looks at what is stored, not at the state in memory, since that is what the next daemon finds.
  // The old key has to be in force there, and the new pair complete beside it, secret key
  // included, so that either can be used.
  RotatingDevice device;
  co_await device.begin();
  auto sent = device.take<RotateKeysRequest>().request.as<RotateKeysRequest>()->secrets.keys;
  auto kept = (co_await device.storage.load({}, {}, RegistrationKind::System)).value().secrets;
  EXPECT_EQ(kept.public_key, device.stored.secrets.public_key);
  CO_ASSERT(kept.spare_keys.size() == 1);
  EXPECT_EQ(kept.spare_keys[0].public_key, sent.public_key);
  EXPECT_EQ(kept.spare_keys[0].secret_key, sent.secret_key);

  // Without a stored copy the service might get a key that nobody has after a power cut. So the
  // rotation has to fail before a request is sent.
  break_keychain("VAYL");
  EXPECT_EQ(co_await device.status_of(request::RotateKeys{}), "StorageError");
  EXPECT_EQ(device.waiting<RotateKeysRequest>(), 0u);
}

// A newer version of the service may have put anything into the rest of the answer.
ASYNC_TEST(Rotation, WhoseAnswerCannotBeReadBringsItsKeysAllTheSame) {
  // Cannot be read as an answer: the operation mode is unknown, and the account is a number.
  const std::string unknown_policy =
      R"("id": "x", "policy": {"operation_mode": "something_new"}, "account": 7)";
  // What a tunnel of the new protocol needs beside the key: the addresses of the device and the
  // edge's own key.
  const std::string edge =
      R"("key_type": "curve25519", "tunnel_type": "wireguard", "config": {
         "interface": {"addresses": {"v4": "172.16.0.9", "v6": "fd00::9"}},
         "peers": [{"public_key": "edge", "endpoint": {"v4": "192.0.2.1:0", "v6": "[::1]:0"}}]})";
  // Within the same protocol the new key alone is enough. For another one the tunnel data has to
  // be picked out as well, and the name "edge" shows afterwards that it came from this answer.
  for (bool is_for_another_protocol : {false, true}) {
    TestDevice device;
    auto stored = registration_with("");
    co_await device.start_with(stored);
    auto protocol =
        is_for_another_protocol ? VaylTunnelProtocol::Wireguard : VaylTunnelProtocol::Masque;
    EXPECT_TRUE(co_await device.output->settings.update_consumer_prefs_with(
        settings_manager::set_tunnel_protocol(protocol)));
    // Setting Masque changes nothing, as the registration already has it, so a client has to ask.
    // The change to Wireguard starts a rotation by itself.
    if (!is_for_another_protocol) device.client_asks(request::RotateKeys{}).detach();
    co_await settle();
    auto call = device.take<RotateKeysRequest>();
    auto key = call.request.as<RotateKeysRequest>()->secrets.keys.public_key;
    call.answer("{" + unknown_policy + R"(, "key": ")" + key.to_text() + '"' +
                (is_for_another_protocol ? ", " + edge : "") + "}");
    co_await settle();
    EXPECT_EQ(device.active()->secrets.public_key, key);
    EXPECT_EQ(device.active()->config.own_public_key, key);
    EXPECT_EQ(device.active()->secrets.api_token, stored.secrets.api_token);
    EXPECT_EQ(device.active()->config.tunnel_key_data.tunnel_type, protocol);
    EXPECT_EQ(device.active()->config.public_key, is_for_another_protocol ? "edge" : "");
    auto kept = co_await device.storage.load({}, {}, RegistrationKind::System);
    EXPECT_EQ(kept.value().secrets.public_key, key);
  }
}

// The service refuses the old token from then on. Another protocol has been chosen meanwhile, or a
// newer version of the service answers.
ASYNC_TEST(Rotation, BringsANewTokenAlsoIfTheRestOfItsAnswerIsOfNoUse) {
  // If the new token were lost with the rest of the answer, the device could make no further
  // request. It has to reach both the state and the storage, whether the answer was overtaken by
  // another protocol or could not be read.
  for (bool is_superseded : {false, true}) {
    RotatingDevice device;
    co_await device.begin();
    if (is_superseded) {
      EXPECT_TRUE(co_await device.output->settings.update_consumer_prefs_with(
          settings_manager::set_tunnel_protocol(VaylTunnelProtocol::Wireguard)));
    }
    const identifiers::ApiToken token{uuid::Uuid::random()};
    device.take<RotateKeysRequest>().answer(
        R"({"id": ")" + device.stored.secrets.registration_id.to_text() + R"(", "token": ")" +
        std::string(token.to_form().reveal()) +
        R"(", "policy": {"operation_mode": "something_new"}})");
    co_await settle();
    EXPECT_EQ(device.active()->secrets.api_token, token);
    auto kept = co_await device.storage.load({}, {}, RegistrationKind::System);
    EXPECT_EQ(kept.value().secrets.api_token, token);
  }
}

// As two Macs do that were restored from one backup.
ASYNC_TEST(Rotation, IsRepeatedMoreAndMoreSeldomWhenTheServiceKeepsNamingOtherKeys) {
  // Every fetch names a key that this device does not have, and each of them alone would be a
  // reason to rotate. With a fetch about every second that could be some 3600 rotations in the
  // hour. Between 10 and 20 shows that the pauses grow, but that the device does not give up.
  TestDevice device;
  auto stored = registration_with("");
  co_await device.start_with(stored);
  int rotations = 0;
  for (const auto end = async::after(1h); async::now() < end; co_await async::sleep(1s)) {
    co_await bus::send_update(PullNewRegistrationConfig{});
    co_await settle();
    auto with_another_key = response_for(stored);
    with_another_key.key = registration_with("").secrets.public_key.to_text();
    answer(device.take<Fetch>(), with_another_key);
    co_await settle();
    if (device.waiting<RotateKeysRequest>() == 0) continue;
    accept_rotation(device.take<RotateKeysRequest>(), stored);
    ++rotations;
  }
  EXPECT_GE(rotations, 10);
  EXPECT_LE(rotations, 20);
}

// The failed fetch makes the device leave the service alone for a while. A rotation that surely
// did not arrive changes nothing about that, and the attempt to connect fetches nothing. One that
// may have arrived puts the key in doubt, and gets a single fetch through.
ASYNC_TEST(Rotation, WhoseAnswerWasLostIsLookedIntoAlsoRightAfterAnOutage) {
  TestDevice device;
  auto stored = registration_with("");
  co_await device.start_with(stored);
  co_await bus::send_update(daemon_status::StatusChanged{daemon_status::Connecting()});
  // Attempts that have failed for ten seconds cause a fetch; here it is made to fail.
  co_await async::sleep(11s);
  device.take<Fetch>().fail(api_request::Timeout());
  for (bool is_lost : {false, true}) {
    auto rotation = device.client_asks(request::RotateKeys{});
    co_await settle();
    device.take<RotateKeysRequest>().fail(
        api_request::HttpClientError{.may_have_arrived = is_lost});
    co_await settle();
    co_await bus::send_update(daemon_status::ConnectionInProgress{});
    co_await settle();
    EXPECT_EQ(device.waiting<Fetch>(), is_lost ? 1u : 0u);
  }
}

// A consumer's answer would come through the tunnel that has ended with the old key.
ASYNC_TEST(Rotation, OverWireguardSoonLeavesATunnelThatHasFallenSilent) {
  // The first rotation begins while the old protocol is in force, and four seconds without an
  // answer cause no reconnection. The second one replaces a Wireguard key, and there the same
  // silence has to bring exactly one, because the edge may already have dropped the tunnel.
  TestDevice device;
  int reconnections = 0;
  device.bus.fake([&](daemon_status::Reconnect) { ++reconnections; });
  const auto stored = registration_with("");
  co_await device.start_with(stored);
  EXPECT_TRUE(co_await device.output->settings.update_consumer_prefs_with(
      settings_manager::set_tunnel_protocol(VaylTunnelProtocol::Wireguard)));
  co_await async::sleep(4s);
  accept_rotation(device.take<RotateKeysRequest>(), stored);
  co_await async::sleep(4s);
  EXPECT_EQ(reconnections, 0);

  auto rotation = device.client_asks(request::RotateKeys{});
  co_await async::sleep(4s);
  EXPECT_EQ(reconnections, 1);
  co_await bus::send_update(daemon_status::ConnectionInProgress{});
  co_await settle();
  auto unanswered = device.take<RotateKeysRequest>();
  auto at_the_service = response_for(*device.active());
  at_the_service.key =
      unanswered.request.as<RotateKeysRequest>()->secrets.keys.public_key.to_text();
  // The fetch goes over the new connection and names the key of the unanswered request, which
  // settles the rotation. The late timeout of that request must then change neither the client's
  // success nor the number of reconnections.
  answer(device.take<Fetch>(), at_the_service);
  co_await settle();
  EXPECT_EQ(device.active()->secrets.public_key.to_text(), at_the_service.key);
  unanswered.fail(api_request::Timeout());
  EXPECT_EQ(co_await rotation.wait(), "Success");
  EXPECT_EQ(reconnections, 1);
}

// The first request is lost, and the fetch that looks into it names a key that is neither the old
// nor the new one. So the device has to rotate again, and the client waits for that repair. When
// it gets no answer either, the client must hear of the failure.
ASYNC_TEST(Rotation, WhoseRepairGetsNoAnswerEitherIsToldAsAFailure) {
  RotatingDevice device;
  co_await device.begin();
  device.take<RotateKeysRequest>().fail(api_request::Timeout());
  co_await async::sleep(11s);
  auto with_another_key = response_for(device.stored);
  with_another_key.key = registration_with("").secrets.public_key.to_text();
  answer(device.take<Fetch>(), with_another_key);
  co_await settle();
  // The fetch alone has settled nothing: the outcome now depends on the second request.
  EXPECT_FALSE(device.rotation.ended());
  device.take<RotateKeysRequest>().fail(api_request::Timeout());
  EXPECT_EQ(co_await device.rotation.wait(), "Timeout");
}

// After a timeout nobody knows which key the service has, so the device reconnects once and
// fetches. The fetch names the old key, which proves that the request did not arrive, and the
// client gets the timeout as its answer. A request that surely was not sent is told as a failure
// at once.
ASYNC_TEST(Rotation, ThatHasNotReachedTheServiceIsToldAsAFailure) {
  TestDevice device;
  int reconnections = 0;
  device.bus.fake([&](daemon_status::Reconnect) { ++reconnections; });
  auto stored = registration_with("");
  co_await device.start_with(stored);
  auto unanswered = device.client_asks(request::RotateKeys{});
  co_await settle();
  device.take<RotateKeysRequest>().fail(api_request::Timeout());
  co_await async::sleep(11s);  // nobody connects, which would fetch the registration earlier
  answer(device.take<Fetch>(), response_for(stored));
  EXPECT_EQ(co_await unanswered.wait(), "Timeout");
  EXPECT_EQ(reconnections, 1);

  auto unsent = device.client_asks(request::RotateKeys{});
  co_await settle();
  device.take<RotateKeysRequest>().fail(api_request::HttpClientError{.may_have_arrived = false});
  EXPECT_EQ(co_await unsent.wait(), "ApiError");
  EXPECT_EQ(reconnections, 1);  // the tunnel's key is still good
}

// The change of protocol is rotating when a client asks for the same and is turned away. That
// refusal must not wipe out what is known of the first request. Otherwise the key in the refreshed
// registration would look foreign, and a needless rotation would follow.
ASYNC_TEST(Rotation, ThatIsRefusedHidesNotTheOneThatIsRunning) {
  TestDevice device;
  auto stored = registration_with("");
  co_await device.start_with(stored);
  EXPECT_TRUE(co_await device.output->settings.update_consumer_prefs_with(
      settings_manager::set_tunnel_protocol(VaylTunnelProtocol::Wireguard)));
  co_await settle();
  auto own = device.take<RotateKeysRequest>();
  auto refused = device.client_asks(request::RotateKeys{});
  co_await settle();
  device.take<RotateKeysRequest>().fail(
      api_request::Skipped{api_request::ApiRequestSkippedReason::RestrictiveConflictPolicy});
  EXPECT_EQ(co_await refused.wait(), "RateLimited");

  auto refresh = device.client_asks(request::RefreshRegistration{});
  co_await settle();
  auto refreshed = response_for(stored);
  refreshed.key = own.request.as<RotateKeysRequest>()->secrets.keys.public_key.to_text();
  answer(device.take<Fetch>(), refreshed);
  EXPECT_EQ(co_await refresh.wait(), "Success");
  EXPECT_EQ(device.waiting<RotateKeysRequest>(), 0u);
}

// A refresh and a rotation are under way together and may be answered in either order. In one case
// the refresh still names the old key and arrives last, so it must not undo the rotation. In the
// other it names the new key before the rotation has its own answer. Both times the new key is in
// force at the end, both clients succeed and no second rotation is sent.
ASYNC_TEST(Rotation, IsNotRepeatedForARefreshThatItCrosses) {
  for (bool is_answer_older : {true, false}) {
    TestDevice device;
    auto stored = registration_with("acme");
    co_await device.start_with(stored);
    auto refresh = device.client_asks(request::RefreshRegistration{});
    auto rotation = device.client_asks(request::RotateKeys{});
    co_await settle();
    auto refreshed = response_for(stored);
    auto rotating = device.take<RotateKeysRequest>();
    auto key = rotating.request.as<RotateKeysRequest>()->secrets.keys.public_key;
    if (is_answer_older) {
      accept_rotation(std::move(rotating), stored);
      co_await settle();
      answer(device.take<Fetch>(), refreshed);
    } else {
      refreshed.key = key.to_text();
      answer(device.take<Fetch>(), refreshed);
      co_await settle();
      accept_rotation(std::move(rotating), stored);
    }
    EXPECT_EQ(co_await refresh.wait(), "Success");
    EXPECT_EQ(co_await rotation.wait(), "Success");
    EXPECT_EQ(device.active()->secrets.public_key, key);
    EXPECT_EQ(device.waiting<RotateKeysRequest>(), 0u);
  }
}

ASYNC_TEST(Rotation, WhoseKeysCannotBeStoredIsStoredLater) {
  RotatingDevice device;
  co_await device.begin();
  // The spare was stored before the request went out, but the answer can no longer be stored. The
  // key still has to come into force in memory, as the service has given up the old one.
  break_keychain("VAYL");
  auto key = accept_rotation(device.take<RotateKeysRequest>(), device.stored);
  EXPECT_EQ(co_await device.rotation.wait(), "Success");
  EXPECT_EQ(device.active()->secrets.public_key, key);

  co_await async::sleep(1h);
  std::filesystem::remove(keychain_item("VAYL"));
  // Storing has failed for an hour by now. It is still being tried, and has to succeed within ten
  // minutes once the keychain is mended.
  co_await async::sleep(10min);
  auto kept = co_await device.storage.load({}, {}, RegistrationKind::System);
  CO_ASSERT(kept);
  EXPECT_EQ(kept->secrets.public_key, key);
}

// ---- While an update is installed ----

ASYNC_TEST(Freeze, HoldsTheRegistrationAndIsCaughtUpWith) {
  // Clients are refused during the update, while the invalidation and the push are dropped without
  // an answer. The changed protocol is a setting and still stands afterwards. So exactly one
  // request follows the end of the freeze, the rotation that this setting needs.
  TestDevice device;
  auto stored = registration_with("");
  co_await device.start_with(stored);
  co_await freeze(true);
  device.calls.clear();
  EXPECT_EQ(co_await device.status_of(request::RotateKeys{}), "PackageUpdateInProgress");
  EXPECT_EQ(co_await device.status_of(request::DeleteRegistration{}), "PackageUpdateInProgress");
  co_await bus::send(DetectedInvalidatedRegistration{stored.config.registration_id});
  co_await bus::send_update(PullNewRegistrationConfig{});
  EXPECT_TRUE(co_await device.output->settings.update_consumer_prefs_with(
      settings_manager::set_tunnel_protocol(VaylTunnelProtocol::Wireguard)));
  co_await async::sleep(1min);
  EXPECT_TRUE(device.calls.empty());

  co_await freeze(false);
  EXPECT_EQ(device.calls.size(), 1u);
  EXPECT_EQ(device.waiting<RotateKeysRequest>(), 1u);
}

// ---- Switching ----

request::SetMDMConfiguration switch_to(std::string name) {
  // Chooses a configuration by the name under which the policy offers it, not by its organisation.
  return {settings::Config(settings::NamedConfig{std::move(name)})};
}

Task<> park(const TestDevice* device, Registration registration) {
  // The registration has to be written as the active one first, because the organisation's slot is
  // filled from there. A device that starts afterwards finds no active registration. It needs one
  // that belongs to an organisation, as a consumer's has no slot.
  EXPECT_TRUE(co_await device->storage.write_active(registration));
  EXPECT_TRUE(co_await device->storage.save_reg_secrets_to_org(
      registration.config.organization().value(), RegistrationKind::System));
}

// Switches to a configuration whose registration is parked.
Task<> switch_over(TestDevice* device, std::string name, VaylRegistrationResponse response) {
  // The slot holds only secrets, so the device asks the service for the rest before it switches.
  // The client's request stays open until that answer has been taken in.
  auto switched = device->client_asks(switch_to(name));
  co_await settle();
  answer(device->take<GetConfigToSwitchRegistrationRequest>(), response);
  EXPECT_EQ(co_await switched.wait(), "Success");
}

bool deletes_only(TestDevice& device, const Registration& registration) {
  // The number is checked first, so that nothing is taken from an empty list. A successful call
  // removes the request, and a second call would then find none.
  return device.waiting<DeleteRegistrationRequest>() == 1 &&
         device.take<DeleteRegistrationRequest>().request.session_ctx().reg_id() ==
             registration.secrets.registration_id;
}

// The slot of "acme" cannot be written. The switch has to stop before it touches the active
// registration, or the secrets of "acme" would be overwritten with no copy left. Both the state
// and the storage are checked for that.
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

// The edit gives the name "work" to "globex" and moves "acme" to "lab". The old registration is
// parked when "globex" takes over, not deleted. Choosing "lab" then has to bring back the very
// same one, which the unchanged token proves.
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

// The parked secrets know nothing of the 7200 seconds. The value can only have come from the
// answer to the switch, and has to end up among the secrets of the registration.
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

// The sign-in to "acme" is slow, and the user switches to the parked "globex" meanwhile. When the
// service accepts the sign-in after all, the device must stay with "globex". The newly made "acme"
// device would belong to nobody, so exactly that one is deleted.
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

// The choice of "client" succeeds at once, although the enrolment for "work" is still open. Its
// failure belongs to a configuration that is no longer chosen, so it must lead to an enrolment for
// "globex". When that fails too, the device is left without a registration and not in the middle
// of enrolling.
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

// A first switch waits for its answer when a second choice is made: either back to "work", which
// is still active and needs no request, or on to "lab", which needs one of its own. The late
// answer for "globex" then must not switch the device. Its client hears that it failed, and the
// secrets stay in their slot for another time.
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
  // After the start "work" is in force, but its registration lies in the slot and the active one
  // is missing. Choosing the configuration that is already in force must therefore not count as
  // nothing to do: it has to look into the slot.
  TestDevice device;
  co_await offer(configuration("work", "acme") + configuration("client", "globex"));
  auto acme = registration_with("acme");
  co_await park(&device, acme);
  co_await device.start();
  CO_ASSERT(is<Missing>(device));
  co_await switch_over(&device, "work", response_for(acme));
  EXPECT_TRUE(device.state().matches_org({"acme"}));
}

// The service token enrols the device anew in an organisation that still has a registration
// parked. Once the new one is in place, the old device is deleted at the service and its slot is
// cleared, or a later switch would find a registration that no longer exists.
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

// An edit of the policy has no client to refuse. So the device stays with "acme", and does not
// sign in to "globex" either, since that would overwrite the only copy of the secrets. Parking is
// tried again, and within ten minutes of the repair the sign-in goes out.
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

// Starts with only the secrets of that registration. Nobody answers the start's own request for the
// rest, so the API actor gets one.
Task<Call> start_without_config(TestDevice* device, Registration stored) {
  co_await offer(
      configuration("work", "acme", "<key>override_api_endpoint</key><string>127.0.0.1</string>") +
      configuration("client", "globex"));
  EXPECT_TRUE(co_await device->storage.write_active(stored));
  // The secrets are in the keychain and the config is in this file. Removing the file must
  // succeed, or the device would start with a complete registration and the tests would prove
  // nothing.
  EXPECT_TRUE(std::filesystem::remove(paths::system_reg_config_path()));
  co_await device->start();
  co_return device->take<GetConfigToSwitchRegistrationRequest>();
}

// The secrets alone do not tell which organisation they belong to. The policy's first
// configuration is for "acme", but the answer says "globex", so the device has to change over to
// the configuration "client" and keep the registration.
ASYNC_TEST(StartUp, FindsTheManagedConfigurationOfARegistrationWithoutConfig) {
  TestDevice device;
  auto stored = registration_with("globex");
  auto call = co_await start_without_config(&device, stored);
  const auto retries = std::get<api_request::Custom>(call.request.config().retry_policy).backoff;
  EXPECT_LE(std::get<backoff::Exponential>(retries).max_delay, 1min);  // it is offline until then
  answer(std::move(call), response_for(stored));
  co_await settle();
  CO_ASSERT(device.state().matches_org({"globex"}));
  EXPECT_EQ(device.output->settings.configuration().value()->organization,
            settings::Organization{"globex"});
}

// Until the config is there, the organisation of the active registration is unknown, and so is the
// slot that it would go to. The switch is refused, not carried out at the cost of the secrets. The
// answer that comes later still completes the registration of "acme".
ASYNC_TEST(Switch, WaitsForTheConfigOfTheRegistrationThatItParks) {
  TestDevice device;
  auto stored = registration_with("acme");
  auto late = co_await start_without_config(&device, stored);
  EXPECT_EQ(co_await device.status_of(switch_to("client")), "StorageError");
  answer(std::move(late), response_for(stored));
  co_await settle();
  EXPECT_TRUE(device.state().matches_org({"acme"}));
}

// The request for the config is open when root deletes the registration or resets everything. Its
// answer would fit the old secrets perfectly, but must not bring them back. One request for
// deletion shows that the service is told although the config was missing.
ASYNC_TEST(StartUp, RevivesNoRegistrationThatHasBeenDeletedMeanwhile) {
  for (bool is_reset : {true, false}) {
    TestDevice device;
    auto stored = registration_with("acme");
    auto late = co_await start_without_config(&device, stored);
    auto by_root =
        is_reset ? co_await bus::ask(ConfigRequest<request::ResetSettings>{{}, false}, 1h)
                 : co_await bus::ask(ConfigRequest<request::DeleteRegistration>{{}, false}, 1h);
    EXPECT_TRUE(by_root.value().is_success());
    answer(std::move(late), response_for(stored));
    co_await settle();
    EXPECT_TRUE(is<Missing>(device));
    EXPECT_EQ(device.waiting<DeleteRegistrationRequest>(), 1u);
  }
}

ASYNC_TEST(Switch, OfUsersTriesHarderAndThenMakesDoWithWhatWasStored) {
  TestDevice device;
  device.bus.start();
  State state(co_await settings_manager::VaylSettingsManager::start(std::nullopt));
  bus::Inbox inbox;
  // Built by hand, without starting the device's actor, so that the test decides when requests are
  // sent and when the next event is handled.
  Subjects subjects{state, inbox};
  UserSwitch user_switch(state, subjects.api, subjects.active, subjects.sync);
  auto theirs = registration_with("acme");

  user_switch.begin({.secrets = theirs.secrets}, std::nullopt);
  // The first attempt has the usual retry policy and the second a critical one. As no config was
  // stored, the failure of both leaves the state Missing. The switch is then begun again with a
  // stored config, and there a single ordinary failure is enough to make do with that.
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
  // The stored config may be old, so it is marked as due, and an attempt to connect will fetch it
  // again.
  EXPECT_TRUE(state.any_registration()->config.needs_refresh());
}

// ---- Virtual networks ----

ASYNC_TEST(VirtualNetworks, AreAnnouncedWhenTheOneInForceChangesOrIsNeeded) {
  // The start itself announces nothing, as the chosen network is part of what it publishes. A need
  // for another registration is ignored, and one for this registration repeats the chosen network.
  // The refusal only causes a fetch.
  TestDevice device;
  std::vector<std::optional<identifiers::VirtualNetworkId>> announced;
  device.bus.fake(
      [&](VnetChanged update) { announced.push_back(update.announcement.virtual_network); });
  const identifiers::VirtualNetworkId usual{uuid::Uuid::random()}, chosen{uuid::Uuid::random()};
  auto stored = registration_with("acme");
  stored.config.virtual_networks = {{usual, chosen}, usual, std::nullopt, chosen};
  co_await device.start_with(stored);  // whose answer leaves the networks out
  EXPECT_EQ(device.output->vnet_announcement.value().virtual_network, chosen);
  EXPECT_TRUE(announced.empty());

  const auto& id = stored.config.registration_id;
  co_await bus::send(VirtualNetworkNeeded{identifiers::GuildRegistrationId{}});
  co_await bus::send(VirtualNetworkNeeded{id});
  co_await bus::send(VirtualNetworkRefused{id, chosen});
  co_await settle();
  auto response = response_for(stored);
  // The chosen network is gone from the list, and no choice is left. The default comes into force,
  // which is the second announcement.
  response.policy->virtual_networks = {{usual}, usual, std::nullopt, std::nullopt};
  answer(device.take<Fetch>(), response);
  co_await settle();
  EXPECT_THAT(announced, testing::ElementsAre(chosen, usual));
}

}  // namespace
}  // namespace actor_configuration
