/*
 * Drives the authenticator, the reauth controller and the silent sign-in against a test daemon and
 * a test desktop. A World wires them together; a test then tells updates of the daemon or app
 * links, waits a moment for the spawned tasks, and checks states, opened pages and the calls that
 * reached the daemon. Test bodies await manager.initialize() before they tell updates of the
 * daemon.
 */
#include <gmock/gmock.h>

#include "async/testing.h"
#include "host/test_host.h"
#include "ipc_manager/test_daemon.h"
#include "sign_in/reauth_controller.h"
#include "sign_in/silent_sign_in.h"
#include "text/base64.h"
#include "text/bytes.h"

namespace sign_in {
namespace {

using async::Task;
using ipc_manager::answer;
using registration::VaylAccount;
using std::chrono::milliseconds;
using std::chrono::seconds;
using testing::ElementsAre;
using vayl_ipc::IpcError;
using vayl_ipc::IpcStatus;
namespace update = vayl_ipc::update;

const Team acme{"acme", settings::ComplianceEnvironment::Normal};

// Host and rest are separate so that a test can pair a good answer with a foreign host, or a bad
// answer with the team's own host.
std::string link_from(const std::string& host, const std::string& rest) {
  return "com.quorvane.vayl://" + host + "/" + rest;
}
const std::string acme_host = "acme.access.quorvane.example";

// Members are built in the order in which they stand and destroyed in reverse. `registration` and
// `told` stand before the daemon whose calls use them, and each later part stands after those it
// refers to, so a new member has to go below what it needs.
struct World {
  World() {
    // Reads the member at each call, so assigning to `registration` changes what the daemon
    // answers next.
    daemon.calls.get_registration_info = [this] { return answer(registration); };
    daemon.calls.notify_guild_reauth_complete = [this](vayl_ipc::ReauthCompletion completion) {
      told.push_back(*completion.callback_url_host);
      return ipc_manager::done();
    };
  }
  // Lets spawned tasks run on. It is enough where the daemon's calls answer at once; tests with
  // slower answers sleep longer.
  async::Sleep soon() { return async::sleep(milliseconds(1)); }

  vayl_ipc::IpcResult<registration::RegistrationInfo> registration =
      registration::RegistrationInfo{.account = VaylAccount::Team{.organization = "acme"}};
  std::vector<std::string> told;
  ipc_manager::TestDaemon daemon;
  ipc_manager::IpcManager manager{daemon};
  host::TestHost desktop;
  repositories::Repositories repositories{manager};
  RegistrationLogic logic{manager.calls(), repositories};
  QzAuthenticator authenticator{manager, desktop.host};
  ReauthController reauth{manager, repositories, logic, authenticator, desktop.host};
};

// While a sign-in runs, only a link from the team's host can end it. With no sign-in running, a
// link or a request of the daemon can at most propose a team.
ASYNC_TEST(QzAuthenticator, TakesATokenFromTheHostOfTheTeamOnly) {
  World world;
  std::vector<std::string> proposed;
  auto following = world.authenticator.proposals().follow(
      [&](const EnrolmentProposal& proposal) { proposed.push_back(proposal.team.name); });

  auto signing_in = async::spawn_local("sign-in", world.authenticator.authenticate(acme));
  co_await world.soon();
  EXPECT_THAT(world.desktop.sign_in_window.opened, ElementsAre("https://" + acme_host + "/vayl"));
  // The wrong host comes first on purpose: if its token were taken, the wait below would give
  // "bad".
  world.desktop.app_links.tell(link_from("evil.access.quorvane.example", "auth?token=bad"));
  world.desktop.app_links.tell(link_from(acme_host, "auth?token=good"));
  // The first value() is for the task having run to its end, the second for the sign-in having
  // succeeded.
  EXPECT_EQ((co_await signing_in.wait()).value().value().reveal(), "good");
  EXPECT_FALSE(world.desktop.sign_in_window.is_open());

  // Nobody has asked for these.
  EXPECT_TRUE(proposed.empty());
  // Of the two links and two requests that follow, one each comes from a team's host, which gives
  // the proposals "acme" and "other". The other two propose nothing.
  world.desktop.app_links.tell(link_from(acme_host, "auth?token=late"));
  world.desktop.app_links.tell(link_from("evil.example", "auth?token=bad"));
  co_await world.manager.initialize();
  world.daemon.tell(update::EnrollGuildRequested{"https://other.access.quorvane.example/vayl"});
  world.daemon.tell(update::EnrollGuildRequested{"https://evil.example/vayl"});
  co_await world.soon();
  EXPECT_THAT(proposed, ElementsAre("acme", "other"));
}

// Three parts joined by dots, the middle one being JSON in base64url with an expiry far in the
// future. register_device() goes on to the daemon with this token, but turns "garbage" down
// beforehand.
secret::Text good_token() {
  const std::string payload =
      text::to_base64(text::bytes_of(R"({"exp":9999999999})"), text::Base64::url);
  return secret::Text("e30." + payload + ".x");
}

// The old registration is deleted only after the daemon has refused a new one because of it.
// Deleting first would leave the device with none if the creation then failed for another reason.
ASYNC_TEST(QzAuthenticator, KeepsTheOldRegistrationUntilTheNewOneCanFollow) {
  World world;
  std::vector<std::string> asked;
  bool exists = true;
  world.daemon.calls.create_new_guild_registration = [&](auto) {
    asked.push_back("create");
    return answer<void>(exists ? std::unexpected(IpcError::of(IpcStatus::RegistrationExists))
                               : vayl_ipc::IpcResult<>());
  };
  world.daemon.calls.delete_registration = [&] {
    asked.push_back("delete");
    exists = false;
    return ipc_manager::done();
  };
  // A token that cannot be read must not cost the device its registration, so neither call may be
  // made.
  EXPECT_FALSE(co_await world.authenticator.register_device(secret::Text("garbage")));
  EXPECT_THAT(asked, ElementsAre());
  EXPECT_TRUE(co_await world.authenticator.register_device(good_token()));
  // The first creation meets RegistrationExists, the deletion clears `exists`, and the second
  // creation succeeds.
  EXPECT_THAT(asked, ElementsAre("create", "delete", "create"));
}

// Nobody could delete the devices that further attempts would leave with the organisation.
ASYNC_TEST(QzAuthenticator, RepeatsOnlyWhatTheServiceHasRefused) {
  // A 503 is a clear refusal and is tried three times in all. After a timeout the device may exist
  // nevertheless, and a failure without a code does not tell either, so both are tried once.
  const std::pair<IpcStatus, int> cases[] = {
      {vayl_ipc::ApiFailure{.code = 503}, 3}, {IpcStatus::Timeout, 1}, {vayl_ipc::ApiFailure{}, 1}};
  for (const auto& [status, expected] : cases) {
    // Each case gets its own World, so that no state of an earlier case affects the count.
    World world;
    int attempts = 0;
    world.daemon.calls.create_new_guild_registration = [&](auto) {
      ++attempts;
      return answer<void>(std::unexpected(IpcError::of(status)));
    };
    EXPECT_FALSE(co_await world.authenticator.register_device(good_token()));
    EXPECT_EQ(attempts, expected) << status.to_text();
  }
}

// A requirement of the daemon outlasts failed attempts: it goes only with a success, here the
// fourth link.
ASYNC_TEST(ReauthController, MeetsARequirementOfTheDaemon) {
  World world;
  int completed = 0, failed = 0;
  auto first = world.reauth.completed().follow([&] { ++completed; });
  auto second = world.reauth.failed().follow([&] { ++failed; });
  co_await world.manager.initialize();
  world.daemon.tell(update::GuildReauth());
  co_await world.soon();
  EXPECT_EQ(*world.reauth.state(), (ReauthState{true, "acme"}));
  EXPECT_EQ(world.desktop.notified.size(), 1u);

  // The notification and start_reauth() ask for the same thing twice, yet only one page may open.
  world.desktop.notified[0].on_activated();
  world.reauth.start_reauth();
  co_await world.soon();
  EXPECT_THAT(world.desktop.sign_in_window.opened,
              ElementsAre("https://" + acme_host +
                          "/edge-cgi/access/refresh-identity?on_success=callback"));
  // Three failures in a row: a success from another team's host, a refusal from the right host,
  // and a link without any result. Each is reported, and none lifts the requirement.
  world.desktop.app_links.tell(
      link_from("other.access.quorvane.example", "?reauth_result=success"));
  world.desktop.app_links.tell(link_from(acme_host, "?reauth_result=denied"));
  world.desktop.app_links.tell(link_from(acme_host, "x"));
  EXPECT_EQ(failed, 3);
  EXPECT_TRUE(world.reauth.state()->reauth_required);

  // Still accepted after the three failures, because the requirement has kept the attempt open.
  world.desktop.app_links.tell(link_from(acme_host, "?reauth_result=success"));
  co_await world.soon();
  EXPECT_EQ(completed, 1);
  EXPECT_EQ(*world.reauth.state(), ReauthState());
  // The daemon hears of the success only, and with the host that the link came from.
  EXPECT_THAT(world.told, ElementsAre(acme_host));
  EXPECT_FALSE(world.desktop.sign_in_window.is_open());

  world.desktop.notified[0].on_activated();  // too late
  co_await world.soon();
  EXPECT_FALSE(world.desktop.sign_in_window.is_open());
}

ASYNC_TEST(ReauthController, HidesARequirementWhileThereIsNoTunnel) {
  World world;
  // Puts the settings straight into the cache, so the followers hear of the mode without a read
  // from the daemon.
  const auto choose = [&](vayl_ipc::OperationMode mode) {
    repositories::CompositeAppSettings chosen;
    chosen.app_settings.operation_mode = mode;
    chosen.app_settings.compliance_environment = settings::ComplianceEnvironment::Normal;
    world.repositories.settings.put(std::move(chosen));
  };
  co_await world.manager.initialize();
  choose(vayl_ipc::OperationMode::Vayl);
  world.daemon.tell(update::GuildReauth());
  co_await world.soon();
  // The requirement is hidden and not forgotten: going back to the first mode shows it again,
  // although the daemon has not repeated it.
  choose(vayl_ipc::OperationMode::DnsOverHttps);
  EXPECT_EQ(*world.reauth.state(), ReauthState());
  choose(vayl_ipc::OperationMode::Vayl);
  EXPECT_EQ(*world.reauth.state(), (ReauthState{true, "acme"}));
  world.reauth.start_reauth();
  co_await world.soon();
  world.desktop.app_links.tell(link_from(acme_host, "?reauth_result=success"));
  // There is no wait before this check: the state is cleared while the link is being told.
  EXPECT_EQ(*world.reauth.state(), ReauthState());
}

ASYNC_TEST(ReauthController, HearsThatSomebodyHasSignedInElsewhere) {
  World world;
  int completed = 0;
  auto following = world.reauth.completed().follow([&] { ++completed; });
  co_await world.manager.initialize();
  world.daemon.tell(update::GuildReauth());
  co_await world.soon();
  // A completion without a host, or with a host that is not the team's, says nothing about this
  // team and must leave the requirement in place.
  for (const auto& host :
       {std::optional<std::string>(), std::optional<std::string>("evil.example")}) {
    world.daemon.tell(update::GuildReauthComplete{host});
    co_await world.soon();
    EXPECT_TRUE(world.reauth.state()->reauth_required);
  }
  world.daemon.tell(update::GuildReauthComplete{acme_host});
  co_await world.soon();
  EXPECT_EQ(*world.reauth.state(), ReauthState());
  EXPECT_EQ(completed, 0);  // it was not this user
}

Task<vayl_ipc::IpcResult<registration::RegistrationInfo>> after_a_second(
    vayl_ipc::IpcResult<registration::RegistrationInfo> registration) {
  // The parameter is taken by value, so the answer lives in the coroutine's own frame during the
  // sleep and stays as it was when asked.
  co_await async::sleep(seconds(1));
  co_return registration;
}

// The requirement arrives while the settings are being read, and the registration takes another
// second. The controller has to keep it until the team is known, for its state names the team.
ASYNC_TEST(ReauthController, TakesARequirementThatIsOlderThanTheApp) {
  World world;
  world.daemon.calls.get_app_settings = [&] {
    world.daemon.tell(update::GuildReauth());  // the first that the daemon says
    return answer<api_wire::AppSettings>({});
  };
  world.daemon.calls.get_registration_info = [&] { return after_a_second(world.registration); };
  co_await world.manager.initialize();
  co_await async::sleep(seconds(3));
  EXPECT_EQ(*world.reauth.state(), (ReauthState{true, "acme"}));
}

// Here the daemon requires nothing and the user starts alone. Such an attempt has no requirement
// to keep it open, so the first failure ends it.
ASYNC_TEST(ReauthController, EndsWhatTheUserBeganAtTheFirstFailureOrWithTheRegistration) {
  World world;
  int failed = 0;
  auto following = world.reauth.failed().follow([&] { ++failed; });
  co_await world.manager.initialize();
  co_await world.soon();
  world.reauth.start_reauth();
  co_await world.soon();
  world.desktop.app_links.tell(link_from(acme_host, "?reauth_result=denied"));
  // Comes too late: the refusal has ended the attempt, so this success is neither a failure nor
  // passed on to the daemon, and `told` stays empty.
  world.desktop.app_links.tell(link_from(acme_host, "?reauth_result=success"));
  EXPECT_EQ(failed, 1);

  world.reauth.start_reauth();
  co_await world.soon();
  EXPECT_TRUE(world.desktop.sign_in_window.is_open());
  // The answer is changed before the update that makes the app read it again. Losing the
  // registration closes the page without counting as a failure, so `failed` stays at 1.
  world.registration = std::unexpected(IpcError::of(IpcStatus::MissingRegistration));
  world.daemon.tell(update::ConfigurationUpdated());
  co_await world.soon();
  EXPECT_FALSE(world.desktop.sign_in_window.is_open());
  EXPECT_EQ(failed, 1);
  EXPECT_TRUE(world.told.empty());
}

// As after an update, during which the user signs in.
ASYNC_TEST(ReauthController, KeepsThePageWhileTheDaemonStartsAnew) {
  World world;
  co_await world.manager.initialize();
  world.daemon.tell(update::GuildReauth());
  co_await world.soon();
  world.reauth.start_reauth();
  co_await world.soon();
  // Tells the reason before the update that leads to a new read, so that it has been told by the
  // time the registration turns out to be missing.
  const auto lose = [&](registration::RegistrationMissingReason reason) {
    world.registration = std::unexpected(IpcError::of(IpcStatus::MissingRegistration));
    world.daemon.tell(daemon_status::DaemonStatus(
        daemon_status::Unable{daemon_status::RegistrationMissing{std::move(reason)}}));
    world.daemon.tell(update::ConfigurationUpdated());
  };
  lose(registration::DaemonStartup());
  // The logic already says unregistered, but a daemon that is starting may find its registration
  // again, so the page and the requirement stay.
  co_await async::sleep(seconds(3));
  EXPECT_EQ(world.logic.state()->kind, RegistrationState::unregistered);
  EXPECT_TRUE(world.desktop.sign_in_window.is_open());
  EXPECT_TRUE(world.reauth.state()->reauth_required);

  // With this reason the registration is really lost, and the same steps close the page.
  lose(registration::Invalidated());
  co_await world.soon();
  EXPECT_FALSE(world.desktop.sign_in_window.is_open());
}

ASYNC_TEST(SilentSignIn, ReportsEachRequestOnce) {
  World world;
  std::vector<vayl_ipc::SsoTokenOutcome> reported;
  world.daemon.calls.report_sso_token = [&](auto, vayl_ipc::SsoTokenOutcome outcome) {
    reported.push_back(std::move(outcome));
    return ipc_manager::done();
  };
  const SilentSignIn silent(world.manager, world.desktop);
  co_await world.manager.initialize();
  world.daemon.tell(update::RequestSsoToken{vayl_ipc::Entra(), "1"});
  co_await world.soon();
  // The provider would need 60 seconds, but SilentSignIn gives up after 50. Sleeping for 100
  // passes both moments, so a second report by the late token would show in `reported`.
  world.desktop.token_delay = seconds(60);
  world.daemon.tell(update::RequestSsoToken{vayl_ipc::Entra(), "2"});
  co_await async::sleep(seconds(100));
  using enum vayl_ipc::SsoTokenError;
  EXPECT_THAT(reported, ElementsAre(vayl_ipc::SsoTokenFailure{NoAccount},
                                    vayl_ipc::SsoTokenFailure{TimedOut}));
}

}  // namespace
}  // namespace sign_in
