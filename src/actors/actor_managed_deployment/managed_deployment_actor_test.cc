/*
 * Plays the updater against the real actor, with a real database and real sentinel files under a
 * temporary root. World::start puts the actor on a test bus, and World::write does what the
 * updater would do: it adds a status row and touches the file that the actor watches. The tests
 * then step through the delays and look at the request row, the announced freeze and the state of
 * the updater's job. Many sleeps end one second before or after a deadline of the actor, so a
 * change of its constants has to be followed here.
 */
#include "actor_managed_deployment/managed_deployment_actor.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "api_client/messages.h"
#include "async/testing.h"
#include "async/watch.h"
#include "bus/testing.h"
#include "fs/directory.h"
#include "paths/paths.h"
#include "platform/temporary_root.h"
#include "product/version.h"
#include "settings/global_configuration.h"
#include "vayl_db/migrations.h"

namespace actor_managed_deployment {
namespace {

using namespace std::chrono_literals;
using namespace vayl_db::updater;
using async::Task;
using machine::PackageUpdateState;
using testing::ElementsAre;
using testing::IsEmpty;

// Without a version the policy has no version_config at all. With one there is also a public key,
// as the actor would otherwise not act on it.
settings::SharedConfiguration wanting(std::optional<std::string> version, bool is_managed = true) {
  settings::GlobalConfiguration configuration;
  configuration.allow_managed_deployments = is_managed;
  if (version) configuration.version_config = settings::VersionConfig{*version, "key"};
  return std::make_shared<settings::GlobalConfiguration>(std::move(configuration));
}

// A daemon around the actor, and an updater that the test plays.
struct World {
  // With false the world lives on the files that an earlier one has left, like a restarted daemon.
  // The caller must then hold a TemporaryRoot of its own.
  explicit World(bool is_on_new_mac = true) {
    if (is_on_new_mac) root.emplace();
    std::ignore = fs::create_dir_all_safe(paths::updater_data_dir());
    EXPECT_TRUE(vayl_db::run_migrations(paths::vayl_db_path()));
    // Answers that no request had to be cancelled, so the freeze does not wait for its grace.
    bus.fake([](api_client::CancelInFlightRequests) { return std::size_t{0}; });
    bus.fake([this](const registration::PackageUpdateStateChanged& update) {
      states.push_back(update.state);
    });
  }

  // Separate from the constructor, so that a test can first prepare a request, a lock file or a
  // receipt for the actor to find.
  void start(settings::SharedConfiguration configuration) {
    settings = async::WatchSender<settings::SharedConfiguration>(std::move(configuration));
    bus.add<ManagedDeploymentActor>(
        settings->subscribe(),
        UpdaterJob{.activate = [this] { return note(&is_active, true); },
                   .resume =
                       [this] {
                         ++resumed;
                         return note(&is_active, true);
                       },
                   .deactivate = [this] { return note(&is_active, false); }},
        [this] { return read_receipt(receipt); });
    bus.start();
  }

  // The lambdas above are no coroutines themselves. They hand their values to these static ones,
  // whose parameters live as long as the task does.
  static Task<error::Result<>> note(std::optional<bool>* place, bool value) {
    *place = value;
    co_return {};
  }
  static Task<std::optional<std::string>> read_receipt(std::optional<std::string> version) {
    co_return version;
  }
  static vayl_db::Connection database() { return vayl_db::open(paths::vayl_db_path()).value(); }
  static std::optional<UpdateRequestRow> request() {
    auto connection = database();
    return read_request(connection).value();
  }
  // The row comes before the touch, since the actor reads the database as soon as it notices the
  // file. A positive `ahead` stamps the status with a time in the future.
  static void write(const UpdateRequestRow& request, UpdateStatus status,
                    std::optional<UpdateError> error = std::nullopt,
                    std::chrono::seconds ahead = 0s) {
    auto connection = database();
    EXPECT_TRUE(append_status(connection, {.request_id = request.request_id,
                                           .status = status,
                                           .target_version = request.target_version,
                                           .error = error,
                                           .timestamp = now() + ahead.count()}));
    EXPECT_TRUE(notify_status_change());
  }
  // Creating the file is enough, as its mere existence stands for a running installer.
  static void hold_lock() { const std::ofstream lock(installation_lock_path()); }
  static Task<bool> is_installing() {
    co_return (co_await bus::ask(registration::GetPackageUpdateInProgress{})).value();
  }

  std::optional<platform::TemporaryRoot> root;
  std::vector<PackageUpdateState> states;
  // Empty until the actor has used the updater's job for the first time, then whether it last
  // switched it on or off.
  std::optional<bool> is_active;
  std::optional<std::string> receipt;
  int resumed = 0;
  std::optional<async::WatchSender<settings::SharedConfiguration>> settings;
  // Declared last and so destroyed first: the actor and the fakes on the bus use the members above
  // through captured references.
  bus::TestBus bus;
};

ASYNC_TEST(ManagedDeployment, TakesTheUpdaterFromTheRequestToTheEnd) {
  World world;
  world.start(wanting("2027.1"));
  co_await async::sleep(299s);
  EXPECT_FALSE(world.request());
  // The restore at the start found no request and has deactivated the updater, long before the
  // evaluation at 300 s.
  EXPECT_EQ(world.is_active, false);
  co_await async::sleep(2s);
  auto request = world.request();
  CO_ASSERT(request);
  EXPECT_EQ(request->action, UpdateAction::Download);
  EXPECT_EQ(request->target_version, "2027.1");
  EXPECT_EQ(request->rollback_version, product::version);
  EXPECT_EQ(request->public_key, "key");
  EXPECT_EQ(world.is_active, true);

  world.write(*request, UpdateStatus::Downloading);
  co_await async::sleep(1s);
  world.write(*request, UpdateStatus::Downloaded);
  co_await async::sleep(1s);
  // The answer to Downloaded is a change of the same request from Download to Install. By then the
  // freeze has been announced, as the next lines check.
  EXPECT_EQ(world.request()->action, UpdateAction::Install);
  EXPECT_TRUE(co_await world.is_installing());
  EXPECT_THAT(world.states, ElementsAre(PackageUpdateState::InProgress));

  world.write(*request, UpdateStatus::Completed);
  co_await async::sleep(1s);
  EXPECT_FALSE(co_await world.is_installing());
  EXPECT_THAT(world.states, ElementsAre(PackageUpdateState::InProgress, PackageUpdateState::Idle));
  EXPECT_FALSE(world.request());
  EXPECT_EQ(world.is_active, false);
}

ASYNC_TEST(ManagedDeployment, GetsAnotherVersionThoughTheDaemonCrashesEveryFewMinutes) {
  const platform::TemporaryRoot mac;
  // Each of these daemons ends after 240 s, before its evaluation at 300 s, and leaves one byte in
  // the file of starts. The shared root keeps that file from one world to the next.
  for (int crashes = 0; crashes < 3; ++crashes) {
    World world(false);
    world.start(wanting("2027.1"));
    co_await async::sleep(4min);
    EXPECT_FALSE(world.request());
  }
  World world(false);
  // The fourth daemon finds three bytes and evaluates after 30 s. Its policy arrives at 1 s, which
  // would normally mean an evaluation at 121 s, so a request at 31 s shows that the change has not
  // postponed it.
  world.start(wanting({}));
  co_await async::sleep(1s);
  co_await bus::send_update(settings_manager::SettingsChanged{wanting("2027.1")});
  co_await async::sleep(30s);
  EXPECT_TRUE(world.request());
}

// Returns the request for version 2027.1, which the policy replaces by 2027.2 before the download
// has ended.
Task<UpdateRequestRow> overtake_download(World* world) {
  // The request is written at 300 s and read at 301 s, before the change. The evaluation at 421 s
  // then cancels it, so the copy returned here still has the action Download.
  world->start(wanting("2027.1"));
  co_await async::sleep(301s);
  const auto request = world->request();
  co_await bus::send_update(settings_manager::SettingsChanged{wanting("2027.2")});
  co_await async::sleep(121s);
  co_return request.value();
}

ASYNC_TEST(ManagedDeployment, StartsOnlyWhatThePolicyWantsAndCancelsTheRest) {
  const std::string running(product::version);
  // No version at all, a version without permission to deploy, the running version, and the
  // running version in another spelling.
  const settings::SharedConfiguration idle[] = {wanting({}), wanting("2027.1", false),
                                                wanting(running), wanting(running + ".0")};
  for (const auto& configuration : idle) {
    World world;
    world.start(configuration);
    co_await async::sleep(400s);
    EXPECT_FALSE(world.request());
  }

  World world;
  const auto first = co_await overtake_download(&world);
  // The new version is not requested yet. The old row stays, marked as cancelled, until the
  // updater confirms it, and 120 s later the next evaluation writes the new one.
  EXPECT_EQ(world.request()->action, UpdateAction::Cancel);
  world.write(first, UpdateStatus::Cancelled);
  co_await async::sleep(121s);
  EXPECT_EQ(world.request()->target_version, "2027.2");
}

// Any user can change a setting again and again, and any program can call off the Mac's sleep.
ASYNC_TEST(ManagedDeployment, IsNotPutOffForEver) {
  // These coroutine lambdas are static and capture nothing, so their tasks do not depend on the
  // life of the lambda.
  auto change_a_setting = [](int i) static -> Task<> {
    auto changed = std::make_shared<settings::GlobalConfiguration>(*wanting("2027.1"));
    changed->disable_for_wifi = i % 2 == 0;
    co_await bus::send_update(settings_manager::SettingsChanged{std::move(changed)});
  };
  auto call_off_sleep = [](int) static -> Task<> {
    using enum machine::PowerStatus;
    // The sleep is called off while an evaluation is pending, so its time has to stay as it was.
    for (auto status : {Suspend, SuspendCancelled})
      co_await bus::send_update(network_info::PowerStatusChanged{status});
  };
  auto change_the_version = [](int i) static -> Task<> {
    co_await bus::send_update(
        settings_manager::SettingsChanged{wanting("2027." + std::to_string(i))});
  };
  // The first two must not move the evaluation from 300 s. Real changes of the version may
  // postpone it, but not beyond the 600 s counted from the start.
  const std::pair<std::function<Task<>(int)>, async::Duration> cases[] = {
      {change_a_setting, 300s}, {call_off_sleep, 300s}, {change_the_version, 600s}};
  for (const auto& [disturb, longest] : cases) {
    World world;
    world.start(wanting("2027.1"));
    const auto begin = async::now();
    // Disturbs every 100 s until a request appears or the time is up. The extra second after the
    // loop lets an evaluation run that falls due exactly at the limit.
    for (int i = 1; !world.request() && async::now() < begin + longest; ++i) {
      co_await async::sleep(100s);
      co_await disturb(i);
    }
    co_await async::sleep(1s);
    EXPECT_TRUE(world.request()) << longest / 1s;
  }
}

ASYNC_TEST(ManagedDeployment, ReturnsToAVersionWhoseDownloadWasCancelled) {
  World world;
  const auto first = co_await overtake_download(&world);
  co_await bus::send_update(settings_manager::SettingsChanged{wanting("2027.1")});
  // Long enough for an evaluation at about 120 s, which finds the cancelled download of the same
  // version still under way and does nothing. The new request must therefore come from the
  // Cancelled status.
  co_await async::sleep(200s);
  world.write(first, UpdateStatus::Cancelled);
  co_await async::sleep(121s);
  EXPECT_EQ(world.request()->target_version, "2027.1");
}

ASYNC_TEST(ManagedDeployment, DoesNotBeginWhileTheMacSleeps) {
  World world;
  world.start(wanting("2027.1"));
  co_await async::sleep(200s);
  co_await bus::send_update(network_info::PowerStatusChanged{machine::PowerStatus::Suspend});
  // The evaluation falls due at 300 s, in the middle of this sleep, and is dropped. The wake at
  // 1200 s begins a full delay, so the request comes at 1500 s and not right away.
  co_await async::sleep(1000s);
  co_await bus::send_update(network_info::PowerStatusChanged{machine::PowerStatus::Wakeup});
  co_await async::sleep(299s);
  EXPECT_FALSE(world.request());
  co_await async::sleep(2s);
  EXPECT_TRUE(world.request());
}

ASYNC_TEST(ManagedDeployment, GoesOnWhereTheLastDaemonWas) {
  struct Case {
    std::optional<UpdateStatus> status;
    bool is_locked;
    bool goes_on;
  };
  // A request without a status, one that has ended, one whose download was cut short, and
  // installations with and without the lock file. Only a lock file makes the new daemon go on.
  const Case cases[] = {
      {{}, false, false},
      {UpdateStatus::Completed, false, false},
      {UpdateStatus::Downloaded, false, false},
      {UpdateStatus::Installing, false, false},
      {UpdateStatus::Installing, true, true},
      {UpdateStatus::Verifying, true, true},
  };
  for (const Case& each : cases) {
    World world;
    {
      auto database = world.database();
      // Written before the actor starts, as the last daemon would have left it. The block closes
      // the connection first.
      EXPECT_TRUE(create_request(database, uuid::Uuid::random(), "2027.1", "1", "key"));
    }
    const auto request = world.request();
    if (each.status) world.write(*request, *each.status);
    if (each.is_locked) world.hold_lock();
    world.start(wanting("2027.1"));
    // Far less than the 300 s until the evaluation, so what is seen here is the work of the
    // restore alone.
    co_await async::sleep(1s);
    // The difference of the pointers is the index of the case, which a failure prints.
    EXPECT_EQ(co_await world.is_installing(), each.goes_on) << &each - cases;
    EXPECT_EQ(world.request().has_value(), each.goes_on) << &each - cases;
    EXPECT_EQ(world.resumed, each.goes_on ? 1 : 0) << &each - cases;
    if (!each.goes_on) continue;
    world.write(*request, UpdateStatus::Completed);
    co_await async::sleep(1s);
    EXPECT_FALSE(co_await world.is_installing());
  }
}

ASYNC_TEST(ManagedDeployment, GivesUpAnUpdaterThatIsLost) {
  // With the lock file the updater gets a second period of 600 s, and without it the first overrun
  // is the end.
  for (bool still_installs : {true, false}) {
    World world;
    world.start(wanting("2027.1"));
    co_await async::sleep(301s);
    world.write(*world.request(), UpdateStatus::Downloaded);
    co_await async::sleep(1s);
    if (still_installs) world.hold_lock();
    co_await async::sleep(601s);
    // The freeze is lifted in both cases, as the states show, but the phase remains Installing
    // while the lock file still speaks for a running installation.
    EXPECT_EQ(co_await world.is_installing(), still_installs);
    EXPECT_THAT(world.states,
                ElementsAre(PackageUpdateState::InProgress, PackageUpdateState::Idle));
    EXPECT_EQ(world.resumed, still_installs ? 1 : 0);
    co_await async::sleep(600s);
    EXPECT_FALSE(co_await world.is_installing());
  }
}

ASYNC_TEST(ManagedDeployment, GivesUpADownloadOfWhichNothingIsHeard) {
  World world;
  world.start(wanting("2027.1"));
  co_await async::sleep(301s);
  const auto first = world.request();
  CO_ASSERT(first);
  world.write(*first, UpdateStatus::Downloading);
  // The request was written at 300 s and its deadline is at 3900 s. This check is at 3841 s. The
  // next one, 10 minutes later, leaves time for the deadline and for the evaluation 120 s after
  // it, which writes a request with a new id.
  co_await async::sleep(59min);
  EXPECT_EQ(world.request()->request_id, first->request_id);
  co_await async::sleep(10min);
  CO_ASSERT(world.request());
  EXPECT_NE(world.request()->request_id, first->request_id);
}

// Each attempt may end the daemon, and so cut the tunnel.
ASYNC_TEST(ManagedDeployment, TriesAVersionThatDoesNotInstallMoreAndMoreSeldom) {
  World world;
  world.start(wanting("2027.1"));
  co_await async::sleep(301s);
  // The pause doubles with each failure. It is checked one minute before its end and one minute
  // after, when the next request must be there to fail in turn.
  for (auto pause : {30min, 60min, 120min, 240min}) {
    const auto request = world.request();
    CO_ASSERT(request);
    world.write(*request, UpdateStatus::Error);
    co_await async::sleep(pause - 1min);
    EXPECT_FALSE(world.request()) << pause / 1min;
    co_await async::sleep(2min);
  }
  // The fifth failure would hold back 2027.1 for hours. The change to 2027.2 is requested after
  // the usual 120 s, because the pause belongs to one version.
  world.write(*world.request(), UpdateStatus::Error);
  co_await async::sleep(1s);
  co_await bus::send_update(settings_manager::SettingsChanged{wanting("2027.2")});
  co_await async::sleep(121s);
  EXPECT_EQ(world.request()->target_version, "2027.2");
}

ASYNC_TEST(ManagedDeployment, WaitsNoLongerForAFailureOfAClockThatWasAhead) {
  World world;
  world.start(wanting("2027.1"));
  co_await async::sleep(301s);
  // The failure bears a time one year ahead, as if the clock had been set back afterwards. The new
  // request must come within five minutes instead of after a year.
  world.write(*world.request(), UpdateStatus::Error, std::nullopt, 24h * 365);
  co_await async::sleep(5min);
  EXPECT_TRUE(world.request());
}

// The fault may be the network's, or a disk's that was full.
ASYNC_TEST(ManagedDeployment, TriesEachHalfHourWhatCannotBeDownloaded) {
  World world;
  world.start(wanting("2027.1"));
  co_await async::sleep(301s);
  // Unlike in the test above, the pause stays at 30 minutes through four rounds, since failed
  // downloads do not lengthen it.
  for (int i = 0; i < 4; ++i) {
    const auto request = world.request();
    CO_ASSERT(request);
    world.write(*request, UpdateStatus::Error, UpdateError::DownloadFailed);
    co_await async::sleep(29min);
    EXPECT_FALSE(world.request()) << i;
    co_await async::sleep(2min);
  }
}

// The installer has replaced this daemon, and was interrupted before the rest.
ASYNC_TEST(ManagedDeployment, InstallsAVersionAgainOfWhichHalfIsMissing) {
  const std::string running(product::version);
  // In both cases the daemon already runs the wanted version, and the receipt alone makes the
  // difference. The older one means that the package was not installed completely.
  for (const auto& [receipt, installs] :
       {std::pair("2026.1", true), std::pair(running.c_str(), false)}) {
    World world;
    world.receipt = receipt;
    world.start(wanting(running));
    co_await async::sleep(301s);
    EXPECT_EQ(world.request().has_value(), installs) << receipt;
  }
}

ASYNC_TEST(ManagedDeployment, BeginsAnewWhenTheInstallationCouldNotBeOrdered) {
  World world;
  auto database = world.database();
  // The trigger refuses just the update that orders the installation. Creating and cancelling a
  // request still work, so the actor can withdraw it cleanly.
  EXPECT_TRUE(
      database.execute("CREATE TRIGGER refusal BEFORE UPDATE ON update_request "
                       "WHEN NEW.action = 'install' BEGIN SELECT RAISE(ABORT, 'locked'); END"));
  world.start(wanting("2027.1"));
  co_await async::sleep(301s);
  const auto first = world.request();
  CO_ASSERT(first);
  world.write(*first, UpdateStatus::Downloaded);
  co_await async::sleep(1s);
  // The freeze had begun when the order failed. The actor has lifted it and asks the updater to
  // cancel, and a new request follows once that is confirmed.
  EXPECT_EQ(world.request()->action, UpdateAction::Cancel);
  EXPECT_FALSE(co_await world.is_installing());
  world.write(*first, UpdateStatus::Cancelled);
  co_await async::sleep(301s);
  EXPECT_TRUE(world.request());
}

ASYNC_TEST(ManagedDeployment, RepeatsWhatTheDatabaseHasRefused) {
  World world;
  const std::string database = paths::vayl_db_path(), aside = database + ".aside";
  // A directory in the place of the database makes each attempt to open it fail, while the real
  // file waits under another name and comes back unchanged.
  auto refuse = [&](bool refuses) {
    if (refuses) {
      std::filesystem::rename(database, aside);
      std::filesystem::create_directory(database);
    } else {
      std::filesystem::remove(database);
      std::filesystem::rename(aside, database);
    }
  };
  world.start(wanting("2027.1"));
  co_await async::sleep(299s);
  // The database is gone from 299 s to 301 s, so the evaluation at 300 s fails and is repeated 300
  // s later. The check at 602 s finds its request.
  refuse(true);
  co_await async::sleep(2s);
  refuse(false);
  co_await async::sleep(301s);
  const auto request = world.request();
  CO_ASSERT(request);

  world.write(*request, UpdateStatus::Downloaded);
  // Refused before this test waits again, so the actor notices the touch but cannot read the row.
  // It must look again by itself after 10 s, as no second touch follows.
  refuse(true);
  co_await async::sleep(1s);
  refuse(false);
  co_await async::sleep(10s);
  EXPECT_TRUE(co_await world.is_installing());
}

}  // namespace
}  // namespace actor_managed_deployment
