/*
 * Tests the actor by its answers on the bus and by its effects: the settings, the filters sent to
 * the logger, and the files of captures. World puts a script in the place of the capture tool, and
 * its start() must be awaited before the first request, since it adds the actor and starts the
 * bus. Filters arrive through a channel in the order they were sent, so a test that reads one sees
 * the oldest it has not yet taken. The first half deals with sessions of extra logging, the second
 * with captures alone.
 */
#include "actor_debugging/debugging_actor.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>

#include "async/testing.h"
#include "bus/testing.h"
#include "child_process/beside.h"
#include "connection_requests/requests.h"
#include "fs/file.h"
#include "paths/paths.h"
#include "platform/temporary_root.h"
#include "registration/registration.h"
#include "settings/global_configuration.h"
#include "settings_manager/mutators.h"

namespace actor_debugging {
namespace {

using namespace std::chrono_literals;
using namespace debugging;
using async::Task;
using testing::HasSubstr;
using vayl_ipc::IpcStatus;

constexpr users::UserId root{0};
constexpr users::UserId user{1};

// The actor with the real settings. The tool that captures is a script, which writes a file and
// ends when it is told to; probes only count.
struct World {
  explicit World(const std::string& end_of_capture = "read quit") {
    EXPECT_TRUE(paths::create_data_dir());
    // The ninth argument is the folder for the files. The umask gives them mode 0600, and echo
    // writes the tool's own arguments into en0.pcap, where tests can look them up. The loop leaves
    // the last argument in $last; if it begins with a digit, it is taken as the user who is to own
    // the file. What follows decides how the tool ends: "read quit" waits for a line or for the
    // end of its input.
    std::ofstream(tool_) << "#!/bin/sh\numask 077\necho \"$@\" >\"$9/en0.pcap\"\n"
                            "for last; do :; done\n"
                            "case $last in [0-9]*) chown \"$last\" \"$9/en0.pcap\";; esac\n"
                         << end_of_capture;
    std::filesystem::permissions(tool_, std::filesystem::perms(0755));
  }
  ~World() { std::filesystem::remove(tool_); }

  // Apart from the constructor, because the settings manager has to be awaited and a constructor
  // cannot do so.
  Task<> start(bool is_team = false) {
    settings_.emplace(co_await settings_manager::VaylSettingsManager::start({}));
    auto registration = std::make_shared<registration::Registration>();
    // Left as it is, the id counts as a team's, so the tests for private users have to replace it.
    if (!is_team) registration->secrets.registration_id = identifiers::ConsumerRegistrationId();
    auto [sender, receiver] =
        async::watch<registration::RegistrationState>(registration::Registered{registration});
    registration_.emplace(std::move(sender));
    // Has room for several filters, so a test need not take those it has no interest in.
    auto filters = async::channel<std::string>(10);
    filters_.emplace(std::move(filters.receiver));
    bus.add<DebuggingActor>(DebuggingActorArgs{.log_filters = std::move(filters.sender),
                                               .settings = *settings_,
                                               .registration = receiver,
                                               .probes = [this](auto, auto, auto) {
                                                 ++probes;
                                                 // Does not end by itself, so a session must be able
                                                 // to end while its probe is still running.
                                                 return probe();
                                               }});
    // Reads the member at each request, so a test can change the answer while the actor runs.
    bus.fake([this](connection_requests::ReconnectFreshMetal) { return reconnect_answer; });
    bus.start();
    // The actor begins by sending an empty filter. Taken here, it cannot be mistaken for the
    // effect of a test's request.
    EXPECT_EQ(co_await next_filter(), "");
  }

  const settings::GlobalConfiguration& settings() {
    // Kept in a member, so that the reference stays valid until the next call of settings().
    now_ = settings_->configuration().value();
    return *now_;
  }
  Task<settings_manager::Answer> change(settings_manager::UserMutator mutator) {
    return settings_->update_user_prefs_with(std::move(mutator));
  }
  Task<std::string> next_filter() { return filter(&*filters_); }

 private:
  static Task<> probe() { co_await async::sleep_until(async::never); }
  static Task<std::string> filter(async::Receiver<std::string>* filters) {
    co_return (co_await filters->receive()).value();
  }

  platform::TemporaryRoot root_;
  std::string tool_ = child_process::program_beside("vayl-dex").value();
  std::optional<settings_manager::VaylSettingsManager> settings_;
  std::optional<async::WatchSender<registration::RegistrationState>> registration_;
  std::optional<async::Receiver<std::string>> filters_;
  settings::SharedConfiguration now_;

 public:
  int probes = 0;
  IpcStatus reconnect_answer = IpcStatus::Success;
  // Declared last and so destroyed first: the actor and the fakes refer to the members above.
  bus::TestBus bus;
};

// The tool is a process of its own and may write its file after the capture has been reported as
// started, so this looks for up to 500 times 10 ms, or five seconds. The path is taken by value,
// as the coroutine may outlive the caller's string.
Task<bool> exists(std::string path) {
  for (int i = 0; i < 500 && !std::filesystem::exists(path); ++i) co_await async::sleep(10ms);
  co_return std::filesystem::exists(path);
}

ASYNC_TEST_ON_THREADS(ExtraLogging, LeavesAllAsItWas) {
  World world;
  co_await world.start();
  // The user wants the DNS log anyhow, and has a filter.
  settings::FutureSystemTime next_week{async::wall_now() + 7 * 24h};
  CO_ASSERT(co_await world.change(settings_manager::set_dns_log_until(next_week)));
  EXPECT_EQ(co_await bus::ask(SetDynamicLogFilter{user, "info"}), IpcStatus::Success);
  EXPECT_EQ(co_await world.next_filter(), "info");
  EXPECT_EQ(co_await bus::ask(StopExtraLogging{user}), IpcStatus::ExtraLoggingHasNotStarted);

  EXPECT_EQ(co_await bus::ask(StartExtraLogging{user}, 10s), IpcStatus::Success);
  EXPECT_EQ(co_await bus::ask(StartExtraLogging{user}), IpcStatus::ExtraLoggingAlreadyInProgress);
  // The session needs the DNS log for minutes only, so it must not shorten the week that the user
  // asked for.
  EXPECT_EQ(world.settings().dns_log_until, next_week);
  EXPECT_LE(world.settings().qlog_log_until.end_time(), async::wall_now() + 10min);
  EXPECT_THAT(co_await world.next_filter(), HasSubstr("dns_proxy=trace"));
  EXPECT_EQ(world.probes, 1);
  // The session already captures for this user, who can have one capture at a time.
  auto second = co_await bus::ask(StartPacketCapture{user, {}}, 10s);
  CO_ASSERT(!second);
  EXPECT_THAT(second.error().to_text(), HasSubstr("Already running to /Library/"));

  EXPECT_EQ(co_await bus::ask(StopExtraLogging{user}, 10s), IpcStatus::Success);
  EXPECT_EQ(world.settings().dns_log_until, next_week);
  EXPECT_FALSE(world.settings().qlog_log_until.time);
  // What comes back is the user's own filter, not the empty one.
  EXPECT_EQ(co_await world.next_filter(), "info");
  EXPECT_EQ(*co_await bus::ask(StopPacketCapture{}), std::nullopt);

  // Nor does the next session end a capture that is not its own.
  EXPECT_EQ(co_await bus::ask(StartExtraLogging{user}, 10s), IpcStatus::Success);
  // Ends the session's capture while the session goes on. The user then starts another, which the
  // end of the session must leave running, so the last stop still finds one.
  EXPECT_NE(*co_await bus::ask(StopPacketCapture{}, 10s), std::nullopt);
  CO_ASSERT(co_await bus::ask(StartPacketCapture{user, {}}, 10s));
  EXPECT_EQ(co_await bus::ask(StopExtraLogging{user}, 10s), IpcStatus::Success);
  EXPECT_NE(*co_await bus::ask(StopPacketCapture{}, 10s), std::nullopt);
}

ASYNC_TEST(ExtraLogging, EndsByItself) {
  World world;
  co_await world.start();
  EXPECT_EQ(co_await bus::ask(StartExtraLogging{user}, 10s), IpcStatus::Success);
  // One minute more than the ten that a session may last.
  co_await async::sleep(11min);
  EXPECT_EQ(co_await bus::ask(StopExtraLogging{user}), IpcStatus::ExtraLoggingHasNotStarted);
  EXPECT_FALSE(world.settings().dns_log_until.time);
}

ASYNC_TEST_ON_THREADS(ExtraLogging, LeavesTheFilterToAdministratorsOfAnOrganisation) {
  World world;
  co_await world.start(/*is_team=*/true);
  EXPECT_EQ(co_await bus::ask(SetDynamicLogFilter{user, "info"}), IpcStatus::NotAuthorized);
  // The session starts without the filter and still counts as a full success; as it left the
  // filter alone, the user may also stop it.
  EXPECT_EQ(co_await bus::ask(StartExtraLogging{user}, 10s), IpcStatus::Success);
  EXPECT_EQ(co_await bus::ask(StopExtraLogging{user}, 10s), IpcStatus::Success);

  EXPECT_EQ(co_await bus::ask(StartExtraLogging{root}, 10s), IpcStatus::Success);
  // This is the first filter since the start, which shows that the user's session above sent none.
  EXPECT_THAT(co_await world.next_filter(), HasSubstr("trace"));
  EXPECT_EQ(co_await bus::ask(StopExtraLogging{user}), IpcStatus::NotAuthorized);
  EXPECT_EQ(co_await bus::ask(StopExtraLogging{root}, 10s), IpcStatus::Success);
  // There was no filter before the session, so the empty one returns.
  EXPECT_EQ(co_await world.next_filter(), "");
}

ASYNC_TEST_ON_THREADS(ExtraLogging, IsNeededToReconnect) {
  World world;
  co_await world.start();
  EXPECT_EQ(co_await bus::ask(ReconnectExtraLogging{}), IpcStatus::ExtraLoggingHasNotStarted);
  EXPECT_EQ(co_await bus::ask(ReconnectExtraLogging{.force = true}), IpcStatus::Success);
  // The client learns just that the reconnect failed, not the status behind it.
  world.reconnect_answer = IpcStatus::VaylNotConnected;
  EXPECT_EQ(co_await bus::ask(ReconnectExtraLogging{.force = true}), IpcStatus::ReconnectFailed);
}

ASYNC_TEST_ON_THREADS(PacketCapture, BelongsToWhoeverAskedForIt) {
  World world;
  co_await world.start();
  // An explicitly empty list is refused, whereas the default options, used below, name interfaces
  // to capture.
  auto none = co_await bus::ask(StartPacketCapture{user, {.interfaces = {}}});
  CO_ASSERT(!none);
  EXPECT_EQ(none.error().failure->message(), "At least one network interface must be specified");

  auto folder = co_await bus::ask(StartPacketCapture{user, {}}, 10s);
  CO_ASSERT(folder);
  const std::string file = *folder + "/en0.pcap";
  CO_ASSERT(co_await exists(file));
  struct stat status;
  ::stat(file.c_str(), &status);
  // The owner comes from the last argument given to the tool, the mode from the script's umask.
  EXPECT_EQ(status.st_uid, user.value);
  EXPECT_EQ(status.st_mode & 0777, 0600u);

  const users::UserId other{user.value + 1};
  // Another user's request finds nothing to stop and leaves the first capture running, as its
  // folder is still returned below.
  EXPECT_EQ(*co_await bus::ask(StopPacketCapture{other}, 10s), std::nullopt);
  EXPECT_TRUE(co_await bus::ask(StartPacketCapture{other, {}}, 10s));
  EXPECT_EQ(*co_await bus::ask(StopPacketCapture{user}, 10s), *folder);
  EXPECT_NE(*co_await bus::ask(StopPacketCapture{root}, 10s), std::nullopt) << "everybody's";
  EXPECT_EQ(*co_await bus::ask(StopPacketCapture{other}, 10s), std::nullopt);
}

ASYNC_TEST_ON_THREADS(PacketCapture, KeepsItsFilesWhileOthersNeedRoom) {
  World world;
  co_await world.start();
  auto folder = co_await bus::ask(StartPacketCapture{user, {}}, 10s);
  CO_ASSERT(folder);
  CO_ASSERT(co_await exists(*folder + "/en0.pcap"));
  const std::string own = *folder + "/en1.pcap";
  std::ofstream(own) << "packets";
  // Sets the size to 1 GiB without writing that much; the size is enough to go over the folder's
  // limit.
  std::filesystem::resize_file(own, std::uintmax_t{1} << 30);
  CO_ASSERT(::chown(own.c_str(), user.value, 0) == 0);

  const users::UserId other{user.value + 1}, third{user.value + 2};
  EXPECT_TRUE(co_await bus::ask(StartPacketCapture{other, {}}, 10s));
  // Room is made when a capture starts, but not at the cost of one still running. Once that has
  // been stopped, the next start removes its file.
  EXPECT_TRUE(std::filesystem::exists(own));
  EXPECT_NE(*co_await bus::ask(StopPacketCapture{user}, 10s), std::nullopt);
  EXPECT_TRUE(co_await bus::ask(StartPacketCapture{third, {}}, 10s));
  EXPECT_FALSE(std::filesystem::exists(own)) << "the folder has a limit";
}

ASYNC_TEST_ON_THREADS(PacketCapture, HasWholePacketsForRootAlone) {
  World world;
  co_await world.start();
  // Both ask for 9000 bytes, but the user gets 512. The space after the number keeps 512 from
  // matching a longer one such as 5120.
  for (const auto& [who, size] : {std::pair(user, "--len 512 "), std::pair(root, "--len 9000 ")}) {
    auto folder = co_await bus::ask(StartPacketCapture{who, {.packet_size = 9000}}, 10s);
    CO_ASSERT(folder);
    EXPECT_NE(*co_await bus::ask(StopPacketCapture{}, 10s), std::nullopt);
    EXPECT_THAT(fs::read_to_string_nofollow(*folder + "/en0.pcap").value(), HasSubstr(size));
  }
}

ASYNC_TEST_ON_THREADS(PacketCapture, EndsWithTheDaemon) {
  // The last line is written after the tool has been told to quit, so it is missing if the daemon
  // does not wait for the tool to finish.
  World world("read quit; echo the end >>\"$9/en0.pcap\"");
  co_await world.start();
  auto folder = co_await bus::ask(StartPacketCapture{user, {}}, 10s);
  CO_ASSERT(folder);
  const std::string file = *folder + "/en0.pcap";
  CO_ASSERT(co_await exists(file));
  co_await world.bus.stop();
  EXPECT_THAT(fs::read_to_string_nofollow(file).value(), HasSubstr("the end"));
}

ASYNC_TEST_ON_THREADS(PacketCapture, MayEndByItself) {
  World world("exit 0");
  co_await world.start();
  auto folder = co_await bus::ask(StartPacketCapture{user, {}}, 10s);
  CO_ASSERT(folder);
  // May be refused as long as the end of the first tool has not been noticed, hence the attempts
  // below, over ten seconds or more.
  auto next = co_await bus::ask(StartPacketCapture{user, {}}, 10s);
  for (int i = 0; i < 1000 && !next; ++i) {  // while the first one ends
    co_await async::sleep(10ms);
    next = co_await bus::ask(StartPacketCapture{user, {}}, 10s);
  }
  EXPECT_TRUE(next);
  // A capture whose tool has ended by itself can still be stopped, once, and gives its folder; the
  // second request finds nothing.
  EXPECT_EQ(*co_await bus::ask(StopPacketCapture{}, 10s), *folder);
  EXPECT_EQ(*co_await bus::ask(StopPacketCapture{}), std::nullopt);
}

ASYNC_TEST_ON_THREADS(PacketCapture, HasNotStartedWhenNoInterfaceCanBeCaptured) {
  // Takes away the file that the script has just written and reports failure, like a tool that
  // could open no interface.
  World world("rm \"$9/en0.pcap\"\nexit 1");
  co_await world.start();
  auto folder = co_await bus::ask(StartPacketCapture{user, {}}, 10s);
  CO_ASSERT(!folder);
  EXPECT_EQ(folder.error().failure->message(), "None of the network interfaces can be captured");
  // A start that failed must leave no capture behind.
  EXPECT_EQ(*co_await bus::ask(StopPacketCapture{}), std::nullopt);
}

}  // namespace
}  // namespace actor_debugging
