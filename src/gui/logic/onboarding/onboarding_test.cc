/*
 * Runs the keeper, the orchestrator and the logic beneath them against a test daemon and a test
 * desktop that World holds together. A test sets World's fields to say what the daemon would
 * answer, sends an update so that the app asks again, acts as the user through the keeper or the
 * orchestrator, and compares the stage or the phase. The keeper decides which stage is shown; the
 * orchestrator follows it, the registration and the tunnel to choose between starting, onboarding
 * and app. Much of the work happens in tasks, so a test awaits soon() before it looks at anything
 * that needs an answer from the daemon.
 */
#include <gmock/gmock.h>

#include "async/testing.h"
#include "host/test_host.h"
#include "ipc_manager/test_daemon.h"
#include "onboarding/orchestrator.h"
#include "text/base64.h"
#include "text/bytes.h"

namespace onboarding {
namespace {

using ipc_manager::answer;
using registration::RegistrationInfo;
using registration::VaylAccount;
using repositories::ProductType;
using std::chrono::milliseconds;
using testing::ElementsAre;
using vayl_ipc::IpcError;
using vayl_ipc::IpcStatus;

// Has the three parts of a JWT. The middle one holds nothing but an expiry, in seconds since 1970
// and centuries ahead, so the token does not run out while the tests are in use.
const std::string token =
    "e30." + text::to_base64(text::bytes_of(R"({"exp":9999999999})"), text::Base64::url) + ".x";

// A device that nobody has registered.
struct World {
  // The answers read the fields at the time of the call, so a test changes what the daemon knows
  // by assigning a field. They hold the address of this World, which therefore must stay where it
  // was built.
  World() {
    auto& calls = daemon.calls;
    calls.get_registration_info = [this] { return answer(registration); };
    calls.get_app_settings = [this] { return answer<api_wire::AppSettings>(settings); };
    calls.get_mdm_configurations = [this] { return answer<vayl_ipc::MdmConfigurations>(managed); };
    calls.get_current_organization = [this] { return answer<std::string>(organization); };
    // Ignores which configuration was named. The organisation becomes known through the activation
    // alone, so the keeper has to ask for it afterwards.
    calls.set_mdm_configuration = [this](auto) {
      organization = "acme";
      return ipc_manager::done();
    };
    // Serves two kinds of enrolment: a consumer's, and the one by service token that the tests
    // with daemon_guild_auth retry.
    calls.create_consumer_registration = [this] {
      registration = RegistrationInfo{};
      return ipc_manager::done();
    };
    // The result names acme whatever was asked for, so a test that registers a team should sign in
    // to acme.
    calls.create_new_guild_registration = [this](auto) {
      registration = RegistrationInfo{.account = VaylAccount::Team{.organization = "acme"}};
      return ipc_manager::done();
    };
  }

  // Connects to the daemon, and lets everybody have a look.
  async::Task<> start() {
    co_await manager.initialize();
    co_await soon();
  }
  // The update says nothing about the registration itself, so the field must be set before this is
  // called. The update goes out at the call; the pause begins when the caller awaits the result.
  async::Sleep tell_of_registration() {
    daemon.tell(vayl_ipc::update::ConfigurationUpdated());
    return soon();
  }
  // Long enough for tasks that are ready to run, and far shorter than the orchestrator's patience
  // of 1 s or 10 s, so no such wait ends by accident.
  async::Sleep soon() { return async::sleep(milliseconds(1)); }
  // std::get throws if the keeper is in another stage, so the call is a check in itself. The
  // reference points into the keeper's state: use it before the state changes.
  template <class Stage>
  const Stage& stage() const {
    return std::get<Stage>(keeper.state()->stage);
  }
  // The first label of the host is the team. With a sign-in to acme under way this completes it;
  // without one it becomes a proposal, as EnrollsAnewWhenTheUserAgrees shows.
  void come_back_from_browser() {
    desktop.app_links.tell("com.quorvane.vayl://acme.access.quorvane.example/auth?token=" + token);
  }

  // MissingRegistration states that there is none. Another error, such as StorageError, leaves
  // open whether there is one, and the orchestrator must not begin the onboarding for it.
  vayl_ipc::IpcResult<RegistrationInfo> registration =
      std::unexpected(IpcError::of(IpcStatus::MissingRegistration));
  api_wire::AppSettings settings{.compliance_environment = settings::ComplianceEnvironment::Normal};
  vayl_ipc::MdmConfigurations managed;
  std::string organization;
  // The order from here on matters: the later objects refer to the earlier ones, which must
  // outlive them. Members are destroyed in reverse, so the orchestrator goes first and the daemon
  // after all that use it.
  ipc_manager::TestDaemon daemon;
  ipc_manager::IpcManager manager{daemon};
  host::TestHost desktop;
  repositories::Repositories repositories{manager};
  home::TunnelConnectionLogic tunnel{manager};
  sign_in::RegistrationLogic logic{manager.calls(), repositories};
  sign_in::QzAuthenticator authenticator{manager, desktop.host};
  OnboardingKeeper keeper{manager, repositories, authenticator};
  Orchestrator orchestrator{logic, tunnel, keeper};
};

// Stays pending until whoever awaits it gives up. Nothing after the sleep is reached, which is why
// no result is returned.
async::Task<vayl_ipc::IpcResult<>> never_answer() {
  co_await async::sleep_until(async::never);
  std::unreachable();
}

// Leaves 35 seconds in which a test can change something while the enrolment is under way.
async::Task<vayl_ipc::IpcResult<>> time_out() {
  co_await async::sleep(std::chrono::seconds(35));
  co_return std::unexpected(vayl_ipc::Timeout());
}

ASYNC_TEST(Onboarding, RegistersAConsumerWithOneChoice) {
  World world;
  // Nobody has asked the daemon yet: the registration is still in its initial state, for which
  // wanted_phase() gives starting.
  EXPECT_EQ(*world.orchestrator.phase(), Phase::starting);
  co_await world.start();
  EXPECT_EQ(*world.orchestrator.phase(), Phase::onboarding);
  EXPECT_EQ(*world.keeper.state(), (OnboardingState{ProductStage()}));
  world.keeper.choose_product(ProductType::consumer);
  co_await world.soon();
  EXPECT_EQ(*world.orchestrator.phase(), Phase::app);
}

ASYNC_TEST(Onboarding, LeadsAnEmployeeThroughTheBrowserAndBack) {
  World world;
  co_await world.start();
  world.keeper.choose_product(ProductType::gatefold);
  // This name is refused: the Team stage stays, and what was typed is not kept in it. The true in
  // the expected state is can_go_back, since the user came from the Product stage.
  world.keeper.submit_team_name("evil.example/x");
  EXPECT_EQ(*world.keeper.state(), (OnboardingState{TeamStage(), true}));
  // Spaces are cut off and capitals lowered, so \" Acme \" becomes \"acme\". The stage changes
  // within the call, before any task has run.
  world.keeper.submit_team_name(" Acme ");
  EXPECT_EQ(*world.keeper.state(), (OnboardingState{SignInStage{.team_name = "acme"}, true}));
  EXPECT_FALSE(world.keeper.state()->is_registering());  // yet
  co_await world.soon();
  world.keeper.relaunch_browser();
  co_await world.soon();
  // One opening by the sign-in and one by relaunch_browser(), which leaves the sign-in as it was.
  EXPECT_EQ(world.desktop.sign_in_window.opened.size(), 2u);

  world.keeper.cancel_sign_in();
  EXPECT_FALSE(world.desktop.sign_in_window.is_open());
  // With a stage to return to, cancelling goes back there and fills in the name in its cleaned
  // form.
  EXPECT_EQ(*world.keeper.state(), (OnboardingState{TeamStage{"acme"}, true}));
  world.keeper.go_back();
  EXPECT_EQ(*world.keeper.state(), (OnboardingState{ProductStage()}));

  world.keeper.choose_product(ProductType::gatefold);
  world.keeper.submit_team_name("acme");
  co_await world.soon();
  world.come_back_from_browser();
  co_await world.soon();
  EXPECT_EQ(*world.orchestrator.phase(), Phase::app);
  EXPECT_EQ(world.logic.state()->team_name, "acme");
}

ASYNC_TEST(Onboarding, LeavesTheChoiceToWhoeverWasRemovedFromAnOrganization) {
  World world;
  // The daemon still knows an organisation, but no policy prescribes it. It must not lead straight
  // to a browser; it appears as a proposal once the user reaches the Team stage.
  world.organization = "acme";
  co_await world.start();
  EXPECT_EQ(*world.keeper.state(), (OnboardingState{ProductStage()}));
  EXPECT_TRUE(world.desktop.sign_in_window.opened.empty());
  world.keeper.choose_product(ProductType::gatefold);
  EXPECT_EQ(world.stage<TeamStage>().team_name, "acme");

  world.settings.organization_locked = true;  // by a managed policy
  world.keeper.start();
  co_await world.soon();
  // A prescribed organisation leaves nothing to choose, so SignIn is the first stage and
  // can_go_back is false.
  EXPECT_EQ(*world.keeper.state(), (OnboardingState{SignInStage{.team_name = "acme"}}));
  world.keeper.cancel_sign_in();
  const auto change_policy = [&] {
    world.daemon.tell(vayl_ipc::update::LocalPolicyConfigurationsUpdated());
    return world.soon();
  };
  co_await change_policy();
  // There is no earlier stage, so the cancelled sign-in stays on show. The update brought the same
  // choices as before and therefore must not restart anything.
  EXPECT_EQ(world.stage<SignInStage>().step, SignInStage::cancelled);
  // No update is sent. retry() has to ask for the organisation again, or it would sign in to acme
  // once more.
  world.organization = "initech";
  world.keeper.retry();
  co_await world.soon();
  EXPECT_EQ(*world.keeper.state(), (OnboardingState{SignInStage{.team_name = "initech"}}));
  world.keeper.cancel_sign_in();
  world.settings.organization_locked = false;
  co_await change_policy();
  // The policy now leaves the choice of organisation open, which differs from what the stages were
  // chosen for, so the keeper begins anew.
  EXPECT_EQ(*world.keeper.state(), (OnboardingState{ProductStage()}));

  // A policy without named configurations.
  const auto change_settings = [&](bool is_locked) {
    world.settings.organization_locked = is_locked;
    world.daemon.tell(vayl_ipc::update::SettingsUpdated());
    return world.soon();
  };
  world.keeper.choose_product(ProductType::gatefold);
  co_await change_settings(false);
  co_await change_policy();  // as after each sleep, though nothing has changed
  EXPECT_EQ(world.stage<TeamStage>().team_name, "initech");  // the user is typing
  // A policy that does change the choices takes precedence over the user's typing, unlike the two
  // updates before it.
  co_await change_settings(true);
  EXPECT_EQ(world.stage<SignInStage>().team_name, "initech");
  world.keeper.cancel_sign_in();
  co_await change_settings(false);
  EXPECT_EQ(*world.keeper.state(), (OnboardingState{ProductStage()}));
}

ASYNC_TEST(Onboarding, AsksAManagedDeviceOnlyForWhatItsPolicyLeavesOpen) {
  World world;
  world.managed = {.active = {}, .available = {"school", "work"}};
  co_await world.start();
  EXPECT_THAT(world.stage<ConfigurationStage>().configurations, ElementsAre("school", "work"));
  world.keeper.select_configuration("work");
  world.keeper.submit_configuration();
  // Set within submit_configuration(), before the daemon has answered.
  EXPECT_TRUE(world.stage<ConfigurationStage>().is_busy);
  co_await world.soon();
  EXPECT_EQ(world.stage<SignInStage>().team_name, "acme");

  // Without configurations to offer, the Configuration stage is passed.
  world.managed = {};
  world.settings.daemon_guild_auth = true;  // with a token in the policy, not even that
  world.keeper.start();
  co_await world.soon();
  EXPECT_TRUE(world.stage<SignInStage>().is_service_token);
  // The daemon has enrolled by itself: the app learns of it from the update, with no call of its
  // own.
  world.registration = RegistrationInfo{};
  world.daemon.tell(vayl_ipc::update::ConfigurationUpdated());
  co_await world.soon();
  EXPECT_EQ(*world.orchestrator.phase(), Phase::app);
}

ASYNC_TEST(Onboarding, HasTheDaemonUseItsServiceTokenAtOnceWhenTheUserRetries) {
  World world;
  world.organization = "acme";
  world.settings.daemon_guild_auth = true;
  bool is_refused = true;
  // The capture copies World's answer before the assignment replaces it, so enrol() still
  // registers the device once is_refused is false.
  world.daemon.calls.create_consumer_registration =
      [&, enrol = world.daemon.calls.create_consumer_registration] {
        return is_refused ? ipc_manager::refusing_calls().create_consumer_registration() : enrol();
      };
  co_await world.start();
  // Outlasts the keeper's wait for the daemon to enrol by itself. Nobody has refused anything by
  // then, hence registration_timed_out and not registration_failed.
  co_await async::sleep(std::chrono::minutes(2));
  EXPECT_EQ(world.stage<SignInStage>().step, SignInStage::registration_timed_out);
  // Another wait would still be running after soon(). The refusal shows up at once because retry()
  // asks for the enrolment itself.
  world.keeper.retry();
  co_await world.soon();
  EXPECT_EQ(world.stage<SignInStage>().step, SignInStage::registration_failed);
  is_refused = false;
  world.keeper.retry();
  co_await world.soon();
  EXPECT_EQ(*world.orchestrator.phase(), Phase::app);
}

ASYNC_TEST(Onboarding, LeadsAwayFromAConfigurationWhoseServiceTokenIsOfNoUse) {
  World world;
  world.organization = "acme";
  world.settings.daemon_guild_auth = true;
  world.managed = {.active = "school", .available = {"school", "work"}};
  // Tells an enrolment that the app asks for from mere waiting.
  int enrolments = 0;
  world.daemon.calls.create_consumer_registration = [&enrolments] {
    ++enrolments;
    return ipc_manager::refusing_calls().create_consumer_registration();
  };
  co_await world.start();
  EXPECT_TRUE(world.stage<SignInStage>().is_service_token);
  // There are two configurations, so Back is possible although the user has not come from the
  // Configuration stage. It then has the active one, school, selected.
  EXPECT_TRUE(world.stage<SignInStage>().can_be_left);
  co_await async::sleep(std::chrono::minutes(2));
  world.keeper.go_back();
  EXPECT_EQ(world.stage<ConfigurationStage>().selected, "school");

  world.keeper.submit_configuration();  // once more, which the daemon would not do by itself
  co_await world.soon();
  // The two minutes of waiting added no call; the one counted comes from submitting school again.
  EXPECT_EQ(enrolments, 1);
  EXPECT_EQ(world.stage<SignInStage>().step, SignInStage::registration_failed);

  world.keeper.go_back();
  world.keeper.select_configuration("work");
  // Set before submitting, as the settings that count are those in force after the activation:
  // work brings no service token, so the user signs in to acme.
  world.settings.daemon_guild_auth = false;
  world.keeper.submit_configuration();
  co_await world.soon();
  EXPECT_EQ(world.stage<SignInStage>().team_name, "acme");
}

ASYNC_TEST(Onboarding, LetsAConsumerGiveUpASlowEnrolment) {
  World world;
  bool is_enrolling = false;
  world.daemon.calls.create_consumer_registration =
      [&is_enrolling]() -> async::Task<vayl_ipc::IpcResult<>> {
    is_enrolling = true;
    return never_answer();
  };
  // Deleting the registration is what ends an enrolment in the daemon; that the app stops waiting
  // does not.
  world.daemon.calls.delete_registration = [&is_enrolling] {
    is_enrolling = false;
    return ipc_manager::done();
  };
  co_await world.start();
  world.keeper.choose_product(ProductType::consumer);
  co_await world.soon();
  EXPECT_TRUE(is_enrolling);
  EXPECT_TRUE(world.keeper.state()->is_registering());
  world.keeper.cancel_sign_in();
  // The stage is left within the call, while the daemon hears of it in a task. That is why
  // is_enrolling is checked only after soon().
  EXPECT_FALSE(world.keeper.state()->is_registering());
  co_await world.soon();
  EXPECT_FALSE(is_enrolling);
  EXPECT_EQ(*world.keeper.state(), (OnboardingState{ProductStage()}));
}

// The daemon goes on with an enrolment for long after the app has stopped waiting for it.
ASYNC_TEST(Onboarding, ReplacesAnUnfinishedEnrolmentWhenAConsumerRetries) {
  World world;
  bool is_online = false, is_enrolling = false;
  world.daemon.calls.create_consumer_registration =
      [&, enrol = world.daemon.calls.create_consumer_registration] {
        // Checked before is_online: an unfinished enrolment blocks a new one even when the network
        // is back. The retry succeeds only if delete_registration has cleared is_enrolling first.
        if (is_enrolling)
          return answer<void>(std::unexpected(IpcError::of(IpcStatus::RegistrationExists)));
        if (is_online) return enrol();
        is_enrolling = true;
        return answer<void>(std::unexpected(vayl_ipc::Timeout()));
      };
  world.daemon.calls.delete_registration = [&is_enrolling] {
    is_enrolling = false;
    return ipc_manager::done();
  };
  co_await world.start();
  world.keeper.choose_product(ProductType::consumer);
  co_await world.soon();
  // A call that times out counts as failed; registration_timed_out is the end of waiting for the
  // daemon's own enrolment.
  EXPECT_EQ(world.stage<SignInStage>().step, SignInStage::registration_failed);
  is_online = true;
  world.keeper.retry();
  co_await world.soon();
  EXPECT_EQ(*world.orchestrator.phase(), Phase::app);
}

ASYNC_TEST(Onboarding, FollowsAPolicyThatHasChangedDuringASignInAfterIt) {
  World world;
  world.daemon.calls.create_consumer_registration = time_out;
  co_await world.start();
  world.keeper.choose_product(ProductType::consumer);
  co_await world.soon();
  world.organization = "acme";
  world.settings.organization_locked = true;
  world.daemon.tell(vayl_ipc::update::SettingsUpdated());
  co_await world.soon();
  // The device may be registered at any moment, so the changed policy must not interrupt this
  // step. It is followed once the 35 seconds of time_out() are over, within the minute below.
  EXPECT_EQ(world.stage<SignInStage>().step, SignInStage::registering);
  co_await async::sleep(std::chrono::minutes(1));
  EXPECT_EQ(*world.keeper.state(), (OnboardingState{SignInStage{.team_name = "acme"}}));

  world.settings.organization_locked = false;
  world.daemon.tell(vayl_ipc::update::SettingsUpdated());
  co_await world.soon();
  // A sign-in in the browser is not interrupted either. Cancelling it is what lets the keeper look
  // at the policy again, and it ends at Product instead of showing cancelled.
  EXPECT_EQ(world.stage<SignInStage>().step, SignInStage::authenticating);
  world.keeper.cancel_sign_in();
  co_await world.soon();
  EXPECT_EQ(*world.keeper.state(), (OnboardingState{ProductStage()}));
}

ASYNC_TEST(Onboarding, ShowsWhyNothingHasComeOfIt) {
  World world;
  world.daemon.calls.create_consumer_registration =
      ipc_manager::refusing_calls().create_consumer_registration;
  // Makes the second sign-in fail before any token exists, so its step is authentication_failed.
  // The first one needs no browser and fails at the daemon.
  world.desktop.sign_in_window.can_open = false;
  co_await world.start();
  world.keeper.choose_product(ProductType::consumer);
  co_await world.soon();
  EXPECT_EQ(world.stage<SignInStage>().step, SignInStage::registration_failed);
  world.keeper.go_back();
  world.keeper.choose_product(ProductType::gatefold);
  world.keeper.submit_team_name("acme");
  co_await world.soon();
  EXPECT_EQ(world.stage<SignInStage>().step, SignInStage::authentication_failed);
  world.desktop.sign_in_window.can_open = true;
  world.keeper.retry();
  co_await world.soon();
  EXPECT_EQ(world.stage<SignInStage>().step, SignInStage::authenticating);
}

ASYNC_TEST(Orchestrator, ReturnsToOnboardingUnlessTheDaemonIsOnlySwitching) {
  World world;
  world.registration = RegistrationInfo{};
  co_await world.start();
  EXPECT_EQ(*world.orchestrator.phase(), Phase::app);

  const auto lose = [&](registration::RegistrationMissingReason reason) {
    world.registration = std::unexpected(IpcError::of(IpcStatus::MissingRegistration));
    // The reason must arrive before the app finds the registration gone. Without it
    // is_registration_on_its_way() would be false, and the orchestrator would leave the app at
    // once even for a switch.
    world.daemon.tell(daemon_status::DaemonStatus(
        daemon_status::Unable{daemon_status::RegistrationMissing{reason}}));
    world.daemon.tell(vayl_ipc::update::ConfigurationUpdated());
    return world.soon();
  };
  co_await lose(registration::SwitchingRegistration());
  EXPECT_EQ(*world.orchestrator.phase(), Phase::app);
  world.orchestrator.log_in();  // the user need not wait
  // Needs no pause: log_in() gives up the patience and calls update() itself, though the daemon
  // still says that it is switching.
  EXPECT_EQ(*world.orchestrator.phase(), Phase::onboarding);

  world.registration = RegistrationInfo{};
  co_await world.tell_of_registration();
  EXPECT_EQ(*world.orchestrator.phase(), Phase::app);
  // A revoked registration is not on its way back, so none of the 10 seconds of patience apply.
  co_await lose(registration::Invalidated{registration::RegistrationInvalidatedReason::Revoked});
  EXPECT_EQ(*world.orchestrator.phase(), Phase::onboarding);
}

ASYNC_TEST(Orchestrator, TellsARemovedDeviceFromOneThatCouldNotEnrol) {
  World world;
  co_await world.start();
  using enum registration::RegistrationInvalidatedReason;
  const auto tell = [&](registration::RegistrationInvalidatedReason reason) {
    world.daemon.tell(daemon_status::DaemonStatus(daemon_status::Unable{
        daemon_status::RegistrationMissing{registration::Invalidated{reason}}}));
    return world.tell_of_registration();
  };
  // The device had no registration to lose, so had_registration_ is false and the reason is
  // ignored.
  co_await tell(ApiMismatch);  // of a failed enrolment
  EXPECT_FALSE(*world.orchestrator.is_removed());

  for (const auto& [reason, is_removal] :
       {std::pair(ManualDeletion, false), std::pair(ApiMismatch, true), std::pair(Revoked, true)}) {
    // Being registered again clears is_removed and makes the next reason count.
    world.registration = RegistrationInfo{};
    world.daemon.tell(daemon_status::DaemonStatus(daemon_status::Connected()));
    co_await world.tell_of_registration();
    EXPECT_FALSE(*world.orchestrator.is_removed());
    world.registration = std::unexpected(IpcError::of(IpcStatus::MissingRegistration));
    co_await tell(reason);
    EXPECT_EQ(*world.orchestrator.is_removed(), is_removal);
    // The first reason after the loss decides. After ManualDeletion, for example, a later
    // ApiMismatch comes from a failed enrolment and must leave is_removed false.
    co_await tell(ApiMismatch);
    EXPECT_EQ(*world.orchestrator.is_removed(), is_removal);
  }
}

ASYNC_TEST(Orchestrator, AsksWhoeverJoinsAnOrganizationOnlyForItsName) {
  World world;
  world.registration = RegistrationInfo{};
  world.daemon.calls.delete_registration = [&world] {
    world.registration = std::unexpected(IpcError::of(IpcStatus::MissingRegistration));
    return ipc_manager::done();
  };
  co_await world.start();
  world.orchestrator.join_organization();
  co_await world.soon();
  // The wish for an organisation passes the Product stage, yet Back still leads there. The name is
  // empty because the daemon knows no organisation to propose.
  EXPECT_EQ(world.stage<TeamStage>(), TeamStage());
  world.keeper.go_back();
  world.stage<ProductStage>();
}

ASYNC_TEST(Orchestrator, DoesNotWaitForEverForADaemonThatStarts) {
  World world;
  world.daemon.calls.wait_for_daemon_status = [] {
    return answer<daemon_status::DaemonStatus>(
        daemon_status::Unable{daemon_status::RegistrationMissing{registration::DaemonStartup()}});
  };
  co_await world.manager.initialize();
  // The patience at the start is 1 s: after 900 ms the app still waits, and after 1100 ms in all
  // it has given up.
  co_await async::sleep(milliseconds(900));
  EXPECT_EQ(*world.orchestrator.phase(), Phase::starting);
  co_await async::sleep(milliseconds(200));
  EXPECT_EQ(*world.orchestrator.phase(), Phase::onboarding);
}

ASYNC_TEST(Orchestrator, OffersNoNewBeginningWhileTheDaemonLoadsARegistration) {
  World world;
  const auto starting = daemon_status::DaemonStatus(
      daemon_status::Unable{daemon_status::RegistrationMissing{registration::DaemonStartup()}});
  world.daemon.calls.wait_for_daemon_status = [&] {
    return answer<daemon_status::DaemonStatus>(starting);
  };
  // Both rounds use one World. The first has not seen a registration and stays in starting; the
  // second registers, reaches the app and must stay there.
  for (bool was_registered : {false, true}) {
    if (was_registered) world.registration = RegistrationInfo{};
    if (was_registered) co_await world.tell_of_registration();
    // The registration could not be read, which does not mean that it is gone. The last known
    // state holds, so patience does not even begin to run, and five minutes change nothing.
    world.registration = std::unexpected(IpcError::of(IpcStatus::StorageError));
    if (!was_registered) co_await world.start();
    world.daemon.tell(starting);
    co_await world.tell_of_registration();
    co_await async::sleep(std::chrono::minutes(5));
    EXPECT_EQ(*world.orchestrator.phase(), was_registered ? Phase::app : Phase::starting);
    world.registration = std::unexpected(IpcError::of(IpcStatus::MissingRegistration));
    co_await world.tell_of_registration();
    // Now the registration is missing and the daemon still starting, so patience runs: 1 s in the
    // first round, 10 s in the second. Eleven seconds cover both.
    co_await async::sleep(std::chrono::seconds(11));
    EXPECT_EQ(*world.orchestrator.phase(), Phase::onboarding);
  }
}

ASYNC_TEST(Orchestrator, EnrollsAnewWhenTheUserAgrees) {
  World world;
  world.registration = RegistrationInfo{.account = VaylAccount::Team{.organization = "acme"}};
  std::optional<sign_in::EnrolmentProposal> proposal;
  // The result must be kept: it holds the subscription that fills in the proposal.
  auto following =
      world.authenticator.proposals().follow([&](const auto& told) { proposal = told; });
  co_await world.start();
  world.come_back_from_browser();
  EXPECT_EQ(*world.orchestrator.phase(), Phase::app);
  world.orchestrator.accept(*proposal);
  EXPECT_EQ(*world.orchestrator.phase(), Phase::onboarding);
  co_await world.soon();
  // The old and the new registration both name acme, so is_enrolling_anew() cannot tell them apart
  // by the team. The enrolment ends for the orchestrator when the keeper leaves the SignIn stage.
  EXPECT_EQ(*world.orchestrator.phase(), Phase::app);
  EXPECT_TRUE(world.desktop.sign_in_window.opened.empty());
}

ASYNC_TEST(Orchestrator, LeadsBackFromAnEnrolmentThatTheUserGivesUp) {
  World world;
  co_await world.start();
  // Carries no token, so enrolling needs the browser.
  const sign_in::EnrolmentProposal proposal{{"acme", settings::ComplianceEnvironment::Normal}, {}};
  world.orchestrator.accept(proposal);
  co_await world.soon();
  world.keeper.cancel_sign_in();
  co_await world.soon();
  // Cancelling leads the keeper to Initializing. The phase stays onboarding, so update() has no
  // change to act on and must call start() itself, or the user would be stuck there.
  EXPECT_EQ(*world.keeper.state(), (OnboardingState{ProductStage()}));

  world.registration = RegistrationInfo{};
  co_await world.tell_of_registration();
  EXPECT_EQ(*world.orchestrator.phase(), Phase::app);
  world.desktop.sign_in_window.can_open = false;
  world.orchestrator.accept(proposal);
  co_await world.soon();
  // A failed step does not end the enrolment for the orchestrator: the device is still registered,
  // but the app stays hidden until the user retries or goes back.
  EXPECT_EQ(world.stage<SignInStage>().step, SignInStage::authentication_failed);
  EXPECT_TRUE(world.keeper.state()->can_go_back);
  world.keeper.go_back();
  // go_back() leaves the SignIn stage, the orchestrator follows the keeper's state and drops
  // replaced_, and the registration that is still there brings back the app, all within the call.
  EXPECT_EQ(*world.orchestrator.phase(), Phase::app);
}

}  // namespace
}  // namespace onboarding
