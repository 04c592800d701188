/*
 * Tests the folder's functions directly, on files made with chosen ages and owners, and the actor
 * through a test bus with a fake service. A Folder must exist before the actor starts, since the
 * first sweep comes at once. The actor's tests then take one request after the other, answer it or
 * let it fail, and judge by the next request and by the names left in the folder what became of
 * each file.
 */
#include "actor_crash_reporting/crash_reporting_actor.h"

#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "actor_crash_reporting/crash_folder.h"
#include "api_client/testing.h"
#include "async/testing.h"
#include "paths/paths.h"
#include "platform/temporary_root.h"
#include "record/describe.h"
#include "registration/test_registered.h"
#include "settings/global_configuration.h"

namespace actor_crash_reporting {
namespace {

using namespace std::chrono_literals;
using namespace testing;
using api_client::FakeApi;
using panic_logger::EventSource;
using registration::registered;

// Stands for a user other than root; giving files to it takes root's rights.
constexpr uid_t nobody = 65534;

// The actor at work, in a daemon that has this registration.
struct Reporting {
  using Environment = settings::ComplianceEnvironment;
  explicit Reporting(const registration::RegistrationState& state,
                     Environment environment = Environment::Normal) {
    auto settings = std::make_shared<settings::GlobalConfiguration>();
    settings->compliance_environment = environment;
    // The senders are dropped at once: the actor gets its first registration from the watch, but
    // later changes as messages over the bus.
    bus.add<CrashReportingActor>(async::watch(state).receiver,
                                 async::watch(settings::SharedConfiguration(settings)).receiver);
    bus.start();
  }

  bus::TestBus bus;
  FakeApi api{bus};
};

// The folder with what processes have left there.
class Folder {
 public:
  Folder() { create_crash_folder().value(); }

  static std::string path(const std::string& name) {
    return paths::crash_reports_path() + "/" + name;
  }
  // Written so long ago.
  static void put(const std::string& name, const std::string& content,
                  std::chrono::seconds age = 0s, uid_t owner = ::geteuid()) {
    // The temporary stream is closed at the end of this statement. Were it still open, a late
    // write would replace the time that utimes() sets below.
    std::ofstream(path(name)) << content;
    const auto written = std::chrono::floor<std::chrono::seconds>(async::wall_now() - age);
    const timeval time = {.tv_sec = written.time_since_epoch().count(), .tv_usec = 0};
    const timeval times[] = {time, time};
    if (::utimes(path(name).c_str(), times) != 0 || ::chown(path(name).c_str(), owner, owner) != 0)
      throw std::runtime_error("cannot make " + name);
  }
  // Has the text where panic_message() looks for it, under the first of the exception's values.
  // The source matters too: an event of the daemon counts only in a file of root's.
  static std::string event(const std::string& id, EventSource source = EventSource::Daemon) {
    return record::to_json(panic_logger::SentryEventDiskFormat::from_event(
        json::Object{{"event_id", id},
                     {"exception",
                      json::Object{{"values", json::Array{json::Object{{"value", "it broke"}}}}}}},
        source));
  }
  static std::vector<std::string> names() {
    std::vector<std::string> found;
    for (const auto& entry : std::filesystem::directory_iterator(paths::crash_reports_path()))
      found.push_back(entry.path().filename());
    return found;
  }

 private:
  // Members are initialised before the constructor's body runs, so the root is in place when
  // create_crash_folder() is called.
  platform::TemporaryRoot root_;
};

std::string id_of(const FakeApi::Call& call) {
  return *call.request.as<api_uploads::CrashReport>()->event.find("event_id")->as_string();
}

TEST(CrashFolder, KeepsOnlyWhatMayBeACrashEvent) {
  const Folder folder;
  // The younger file is made first, so the expected order can only come from the times.
  folder.put("gui_2.json", "2", 2h);
  folder.put("gui_1.json", "1", 3h);
  folder.put("old", "", 31 * 24h);
  folder.put("huge", "");
  // 1048577 bytes, one more than 1 MiB, must already be too many.
  std::filesystem::resize_file(folder.path("huge"), (1 << 20) + 1);
  folder.put(".tmp1", "being written");
  folder.put(".tmp2", "left behind", 2h);
  const std::string secret = folder.path("../secret");
  std::ofstream(secret) << "secret";
  std::filesystem::create_symlink(secret, folder.path("link"));
  // Both links must go without harm to the file they lead to, which is checked at the end.
  std::filesystem::create_hard_link(secret, folder.path("second name"));
  ASSERT_EQ(::mkfifo(folder.path("pipe").c_str(), 0666), 0);
  std::filesystem::create_directory(folder.path("folder"));

  EXPECT_THAT(tidy_crash_folder(async::wall_now()).value(),
              ElementsAre("gui_1.json", "gui_2.json"));
  // The fresh temporary file and the directory are left in place, although the list above does not
  // name them.
  EXPECT_THAT(folder.names(), UnorderedElementsAre("gui_1.json", "gui_2.json", ".tmp1", "folder"));
  EXPECT_TRUE(std::filesystem::exists(secret));
}

TEST(CrashFolder, DoesNotLetUsersPushOutOrForgeWhatTheDaemonHasToSay) {
  if (::geteuid() != 0) GTEST_SKIP() << "needs root's rights, to make files of others";
  const Folder folder;
  // Older than all 150 files of the user, so it would be the first to go if both shared one limit.
  folder.put("daemon", folder.event("1"), 5h);
  for (int i = 0; i < 150; ++i)
    folder.put("user" + std::to_string(i), folder.event("2"), std::chrono::seconds(i), nobody);
  auto names = tidy_crash_folder(async::wall_now()).value();
  // One of root's and the user's newest ten, user9 to user0. As the oldest come first, user0 is
  // the last.
  EXPECT_THAT(names, SizeIs(11));
  EXPECT_EQ(names.front(), "daemon");
  EXPECT_EQ(names.back(), "user0");

  EXPECT_TRUE(read_crash_file("daemon").value());
  // The user's file claims to come from the daemon, so it is not accepted; with the app as its
  // source, the same file is.
  EXPECT_FALSE(read_crash_file("user0").value());
  folder.put("user0", folder.event("2", EventSource::Gui), 0s, nobody);
  EXPECT_TRUE(read_crash_file("user0").value());
}

ASYNC_TEST(CrashReporting, UploadsEachEventUntilTheServiceHasTakenOrRefusedIt) {
  const Folder folder;
  // The names do not follow the ages: by time the order is a, b, c, d, e. As a holds no event, the
  // first request must be for b.
  folder.put("c", folder.event("refused"), 2min);
  folder.put("a", "{}", 9min);
  folder.put("b", folder.event("taken"), 3min);
  folder.put("d", folder.event("indigestible"), 1min);
  folder.put("e", folder.event("last"));
  Reporting daemon(registered(1));

  auto first = co_await daemon.api.next();
  EXPECT_EQ(id_of(first), "taken");
  auto report = first.request.as<api_uploads::CrashReport>();
  EXPECT_EQ(report->panic_message, "it broke");
  EXPECT_EQ(report->session_ctx.reg_id(),
            api_session::MaybeSessionContext::from(registered(1)).reg_id());
  first.answer("null");
  auto second = co_await daemon.api.next();
  EXPECT_EQ(id_of(second), "refused");
  // A 413 has the file removed, while the 500 below keeps it and lets the next one be tried.
  second.fail(api_request::ApiError{.status_code = 413, .message = {}});
  auto third = co_await daemon.api.next();
  EXPECT_EQ(id_of(third), "indigestible");
  third.fail(api_request::ApiError{.status_code = 500, .message = {}});
  auto fourth = co_await daemon.api.next();
  EXPECT_EQ(id_of(fourth), "last");
  fourth.fail(api_request::Timeout());

  const auto failed_at = async::now();
  auto again = co_await daemon.api.next();
  EXPECT_EQ(id_of(again), "indigestible");
  // The ten minutes count from the start of the sweep, which was a little before the failure,
  // hence the lower bound of nine.
  EXPECT_GT(async::now() - failed_at, 9min);
  EXPECT_THAT(folder.names(), UnorderedElementsAre("d", "e"));
  again.fail(api_request::Timeout());  // while nobody can be reached, the others are not tried

  // The event stems from the registration before, so it is uploaded without the new one's id.
  co_await bus::send_update(registration::RegistrationChanged{registered(2)});
  // The new id makes a sweep due at once. The event was written before the change, so it counts as
  // an old one.
  auto old = co_await daemon.api.next();
  EXPECT_EQ(id_of(old), "indigestible");
  EXPECT_EQ(old.request.session_ctx().reg_id(), std::nullopt);
  old.answer("null");
  (co_await daemon.api.next()).answer("null");
}

ASYNC_TEST(CrashReporting, DoesNotRepeatWhatTheServiceHasTakenWithAStrangeAnswer) {
  const Folder folder;
  folder.put("a", folder.event("first"), 1min);
  folder.put("b", folder.event("second"));
  Reporting daemon(registered(1));
  (co_await daemon.api.next()).fail(api_request::JsonResponseConversion{"expected unit"});
  auto next = co_await daemon.api.next();
  EXPECT_EQ(id_of(next), "second");
  // The file is removed before the next upload begins, so with the second request here, a must be
  // gone; b still waits for its answer.
  EXPECT_THAT(folder.names(), ElementsAre("b"));
  next.answer("null");
}

// Crash events hold log lines, which such an environment must not lose to another.
ASYNC_TEST(CrashReporting, StaysInTheComplianceEnvironmentWithoutARegistration) {
  using settings::ComplianceEnvironment::FedrampHigh;
  const Folder folder;
  folder.put("a", folder.event("first"));
  // There is no session to take the environment from, so it must come from the settings.
  Reporting daemon(registration::Missing{}, FedrampHigh);
  auto call = co_await daemon.api.next();
  EXPECT_EQ(call.request.session_ctx().compliance(), FedrampHigh);
  call.answer("null");
}

}  // namespace
}  // namespace actor_crash_reporting
