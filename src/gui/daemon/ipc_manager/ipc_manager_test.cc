/*
 * Runs IpcManager against a TestDaemon whose flags and calls each test changes to make it die,
 * refuse, hang or answer late. The expectations are on problem(), on what followers are told and
 * on the number of connections made. Most waits are worked out from the manager's own times,
 * namely 5 seconds of patience, 20 of silence, 10 for the check and pauses of 1, 2, 4, 8 and 16,
 * so a change to one of those means working them out again. New answers in daemon.calls count from
 * the next connection on, which is why several tests let the daemon die first.
 */
#include "ipc_manager/ipc_manager.h"

#include <gmock/gmock.h>

#include "async/testing.h"
#include "ipc_manager/test_daemon.h"

namespace ipc_manager {
namespace {

using async::Task;
using daemon_status::DaemonStatus;
using std::chrono::milliseconds;
using std::chrono::seconds;
using testing::ElementsAre;
using vayl_ipc::IpcResult;
using vayl_ipc::IpcStatus;
using Problem = DaemonConnectionProblem;
namespace update = vayl_ipc::update;

const DaemonStatus connecting = daemon_status::Connecting{daemon_status::CheckingNetwork()};

struct World {
  World() {
    // Without an answer here the status would be refused like the other requests, and status()
    // would stay Disconnected.
    daemon.calls.wait_for_daemon_status = [] { return answer<DaemonStatus>(connecting); };
  }
  // Declared before the manager, which refers to it and so must be destroyed first.
  TestDaemon daemon;
  IpcManager manager{daemon};
};

ASYNC_TEST(IpcManager, ConnectsAndPassesOnWhatTheDaemonTells) {
  World world;
  std::vector<vayl_ipc::TransientUpdate> updates;
  int statuses = 0;
  auto following = world.manager.updates().follow([&](auto& told) { updates.push_back(told); });
  auto counting = world.manager.statuses().follow([&](auto&) { ++statuses; });
  co_await world.manager.initialize();
  EXPECT_EQ(world.manager.status().value(), connecting);
  // The four come from synchronize(). The question about a package update is refused, so it adds
  // none.
  EXPECT_EQ(updates.size(), 4u);  // everything may have changed

  world.daemon.tell(connecting);
  // From here to the next SessionChange the filter is closed: RotatingKey is dropped, while both
  // SessionChanges and GuildReauth pass, which makes 4 + 3 = 7.
  world.daemon.tell(update::SessionChange{501, true});
  world.daemon.tell(update::RotatingKey());
  world.daemon.tell(update::SessionChange{501, false});
  world.daemon.tell(update::GuildReauth());
  // tell() only puts messages into the channels; this gives listen() the time to take them out.
  co_await async::sleep(milliseconds(1));
  EXPECT_EQ(statuses, 2);
  EXPECT_EQ(updates.size(), 7u);  // nothing of what concerns another user
  EXPECT_EQ(updates.back(), update::GuildReauth());
}

ASYNC_TEST(IpcManager, FindsTheDaemonAgain) {
  World world;
  co_await world.manager.initialize();
  world.daemon.die();
  co_await async::sleep(milliseconds(1));
  EXPECT_EQ(world.manager.problem().value(), Problem::connection_lost);
  // The call tries to connect at once instead of waiting for reconnect(), and finds the more exact
  // reason.
  EXPECT_FALSE(co_await world.manager.calls().get_support_url());
  EXPECT_EQ(world.manager.problem().value(), Problem::not_running);

  world.daemon.is_running = true;
  // The first attempt of reconnect() comes 1 second after the loss.
  co_await async::sleep(seconds(2));
  EXPECT_EQ(world.manager.problem().value(), std::nullopt);
  EXPECT_EQ(world.daemon.connections, 2);
  // Long enough for several checks after 20 seconds of silence. Each is refused, which must not
  // cost the connection.
  co_await async::sleep(seconds(100));
  EXPECT_EQ(world.daemon.connections, 2);
}

ASYNC_TEST(IpcManager, NoticesEachLossAtOnce) {
  World world;
  co_await world.manager.initialize();
  world.daemon.die();
  // Attempts were made after 1, 3, 7 and 15 seconds, and the next is due at 31. The call below
  // connects before that, and must end the waiting loop, or on_lost() would ignore the second
  // loss.
  co_await async::sleep(seconds(20));  // the next attempt is far away by now
  world.daemon.is_running = true;
  EXPECT_FALSE(co_await world.manager.calls().get_support_url());  // refused, but it is there
  EXPECT_EQ(world.manager.problem().value(), std::nullopt);
  world.daemon.die();
  co_await async::sleep(milliseconds(1));
  EXPECT_EQ(world.manager.problem().value(), Problem::connection_lost);
}

ASYNC_TEST(IpcManager, SaysWhyThereIsNoConnection) {
  World world;
  world.daemon.is_accepting = false;
  // Takes the five refused attempts, each with its pause of a second, before it completes.
  co_await world.manager.initialize();
  EXPECT_EQ(world.manager.problem().value(), Problem::connection_refused);

  world.daemon.is_accepting = true;
  world.daemon.calls.get_app_settings = []() static -> Task<IpcResult<api_wire::AppSettings>> {
    co_await async::sleep_until(async::never);
    std::unreachable();
  };
  // The next attempt comes after 1 second and its ping gives up after 5 more, so the problem has
  // changed by the sixth second.
  co_await async::sleep(seconds(10));
  EXPECT_EQ(world.manager.problem().value(), Problem::not_responding);
}

ASYNC_TEST(IpcManager, TakesNoOldStatusForThePresentOne) {
  World world;
  co_await world.manager.initialize();
  world.daemon.calls.wait_for_daemon_status = []() static -> Task<IpcResult<DaemonStatus>> {
    co_await async::sleep_until(async::never);
    std::unreachable();
  };
  world.daemon.calls.get_support_url = [] { return answer<std::string>("url"); };
  // The daemon is back before the manager hears of the loss, so the first attempt to reconnect
  // already succeeds.
  world.daemon.die();
  world.daemon.is_running = true;
  // One second until the new connection and 5 of waiting for the status make 6. The ping is
  // refused, which is answer enough to keep the connection.
  co_await async::sleep(seconds(7));
  EXPECT_EQ(world.manager.problem().value(), Problem::not_responding);
  EXPECT_TRUE(co_await world.manager.calls().get_support_url());  // it does respond to the rest
  EXPECT_EQ(world.daemon.connections, 2);

  world.daemon.tell(DaemonStatus(daemon_status::Connected()));
  co_await async::sleep(milliseconds(1));
  EXPECT_EQ(world.manager.problem().value(), std::nullopt);
  EXPECT_EQ(world.manager.status().value(), DaemonStatus(daemon_status::Connected()));
}

// The flag is read when a call starts. One that hangs already stays so after the flag is cleared,
// and ends by the manager's timeout.
Task<IpcResult<api_wire::AppSettings>> refuse_unless(const bool* hangs) {
  if (*hangs) co_await async::sleep_until(async::never);
  co_return std::unexpected(vayl_ipc::IpcError::of(IpcStatus::NotSupported));
}

ASYNC_TEST(IpcManager, NoticesADaemonThatHangsAndThatItGoesOn) {
  World world;
  bool hangs = false;
  world.daemon.calls.get_app_settings = [&hangs] { return refuse_unless(&hangs); };
  co_await world.manager.initialize();
  // About 180 checks for silence, all answered with a refusal.
  co_await async::sleep(std::chrono::hours(1));  // in which nothing happens
  EXPECT_EQ(world.daemon.connections, 1);

  hangs = true;
  // At most 20 seconds until the next check and 10 until it is given up, with one to spare.
  co_await async::sleep(seconds(31));
  EXPECT_EQ(world.manager.problem().value(), Problem::not_responding);
  hangs = false;
  // An attempt that began during the hang fails after 5 seconds at most, and the next follows 2
  // seconds later.
  co_await async::sleep(seconds(16));
  EXPECT_EQ(world.manager.problem().value(), std::nullopt);
}

Task<> poll_settings(const DaemonCalls* calls) {
  while (true) {
    std::ignore = co_await calls->get_app_settings();
    co_await async::sleep(seconds(2));
  }
}

// Here the reads of the page find the hang before listen() does. They give the session up without
// naming a problem, so it is the watch on the slow connection that must report it.
ASYNC_TEST(IpcManager, NoticesAHangAtLeastAsSoonWhileAPagePolls) {
  World world;
  bool hangs = false;
  world.daemon.calls.get_app_settings = [&hangs] { return refuse_unless(&hangs); };
  co_await world.manager.initialize();
  auto polling = async::spawn_local("polling", poll_settings(&world.manager.calls()));
  co_await async::sleep(seconds(60));
  hangs = true;
  world.daemon.time_to_connect = seconds(30);
  // The next poll starts within 2 seconds, two silences take 10 and the watch 5 more, so the
  // report comes after 17 seconds at most, while connecting would take 30.
  co_await async::sleep(seconds(30));
  EXPECT_EQ(world.manager.problem().value(), Problem::not_responding);
  hangs = false;
  world.daemon.time_to_connect = {};
  // The attempt under way still needs the rest of its 30 seconds, as the daemon read
  // time_to_connect when it began.
  co_await async::sleep(seconds(60));
  EXPECT_EQ(world.manager.problem().value(), std::nullopt);
}

ASYNC_TEST(IpcManager, KeepsAStatusThatIsNewerThanTheAnswer) {
  World world;
  world.daemon.calls.wait_for_daemon_status = []() static -> Task<IpcResult<DaemonStatus>> {
    co_await async::sleep(milliseconds(5));
    co_return DaemonStatus(daemon_status::Disconnected());
  };
  auto starting = async::spawn_local("starting", world.manager.initialize());
  // Time enough to connect, without which tell() has no channel to send into, but less than the 5
  // milliseconds that the answer takes.
  co_await async::sleep(milliseconds(1));
  world.daemon.tell(DaemonStatus(daemon_status::Connected()));
  EXPECT_TRUE(co_await starting.wait());
  EXPECT_EQ(world.manager.status().value(), DaemonStatus(daemon_status::Connected()));
}

ASYNC_TEST(IpcManager, SeesADaemonThatGoesWhileItIsAsked) {
  World world;
  world.daemon.calls.wait_for_daemon_status = [&world] {
    world.daemon.die();
    return answer<DaemonStatus>(std::unexpected(vayl_ipc::ChannelError{"gone"}));
  };
  // Keeps synchronize() waiting for a millisecond more, in which listen() receives the IpcError
  // and clears session_.
  world.daemon.calls.get_package_update_in_progress = []() static -> Task<IpcResult<bool>> {
    co_await async::sleep(milliseconds(1));
    co_return std::unexpected(vayl_ipc::ChannelError{"gone"});
  };
  std::vector<std::optional<Problem>> problems;
  auto following =
      world.manager.problem().follow_changes([&](auto problem) { problems.push_back(problem); });
  co_await world.manager.initialize();
  // No nullopt stands between the two: synchronize() returns early for a lost session and does not
  // clear the problem. session() then finds no session, tries again and learns that the daemon is
  // not running.
  EXPECT_THAT(problems, ElementsAre(Problem::connection_lost, Problem::not_running));
}

// Answers late, or not at all, and counts.
struct Slow {
  async::Duration delay;
  int asked = 0;
  Task<IpcResult<std::string>> get() {
    // Counted before the delay, so that requests whose answer nobody awaited count too.
    ++asked;
    co_await async::sleep(delay);
    co_return "late";
  }
  Task<IpcResult<>> change() {
    ++asked;
    co_await async::sleep(delay);
    co_return {};
  }
};

ASYNC_TEST(IpcManager, RepeatsOnlyWhatChangesNothing) {
  World world;
  // Six seconds is just over the patience of a read, and 20 is four times as long, which a change
  // must sit out.
  Slow question{seconds(6)}, enrolment{seconds(20)};
  int refused = 0;
  world.daemon.calls.get_support_url = [&] { return question.get(); };
  world.daemon.calls.create_consumer_registration = [&] { return enrolment.change(); };
  world.daemon.calls.set_override_code = [&](auto) {
    ++refused;
    return answer<std::uint64_t>(std::unexpected(vayl_ipc::IpcError::of(IpcStatus::NotFound)));
  };

  // Three silences of 5 seconds each. The late answers are never used.
  EXPECT_EQ((co_await world.manager.calls().get_support_url()).error(), vayl_ipc::Timeout());
  EXPECT_EQ(question.asked, 3);
  EXPECT_EQ(world.daemon.connections, 2);  // a new one after the second silence
  EXPECT_TRUE(co_await world.manager.calls().create_consumer_registration());
  EXPECT_EQ(enrolment.asked, 1);
  EXPECT_FALSE(co_await world.manager.calls().set_override_code({}));
  EXPECT_EQ(refused, 1);
}

// The first two learn one after the other that their connection has broken.
Task<IpcResult<std::string>> third_time_lucky(int time) {
  // The number of the request is also its delay: the first two fail after 1 and 2 seconds, the
  // third and fourth succeed after 3 and 4.
  co_await async::sleep(seconds(time));
  if (time < 3) co_return std::unexpected(vayl_ipc::ChannelError{"broken"});
  co_return "url";
}

// Both requests start on connection 1. The first fails after a second and moves to connection 2;
// when the second fails a second later, its give_up() names connection 1 and must leave connection
// 2 in place. A third connection would mean that it did not.
ASYNC_TEST(IpcManager, KeepsAConnectionThatIsNewerThanTheFailure) {
  World world;
  int asked = 0;
  world.daemon.calls.get_support_url = [&] { return third_time_lucky(++asked); };
  auto first = async::spawn_local("first", world.manager.calls().get_support_url());
  auto second = async::spawn_local("second", world.manager.calls().get_support_url());
  EXPECT_EQ((co_await first.wait()).value(), "url");
  EXPECT_EQ((co_await second.wait()).value(), "url");
  EXPECT_EQ(world.daemon.connections, 2);
}

ASYNC_TEST(IpcManager, ReconnectsAfterAChangeThatFoundTheConnectionBroken) {
  World world;
  co_await world.manager.initialize();
  const auto broken = [] {
    return answer<void>(std::unexpected(vayl_ipc::ChannelError{"broken"}));
  };
  world.daemon.calls.reconnect = broken;
  world.daemon.die();
  world.daemon.is_running = true;
  co_await async::sleep(seconds(2));  // the next connection has these calls
  EXPECT_EQ(world.daemon.connections, 2);
  EXPECT_FALSE(co_await world.manager.calls().reconnect());
  // No other request is made, so the third connection is the work of on_lost(), which change()
  // calls after a ChannelError.
  co_await async::sleep(seconds(2));
  EXPECT_EQ(world.daemon.connections, 3);
  EXPECT_EQ(world.manager.problem().value(), std::nullopt);

  world.daemon.calls.reconnect = [] {
    return answer<void>(std::unexpected(vayl_ipc::CriticalError()));
  };
  world.daemon.die();
  world.daemon.is_running = true;
  co_await async::sleep(seconds(2));
  // Had this been taken for a loss, the problem would be connection_lost by the time the call
  // returns.
  EXPECT_FALSE(co_await world.manager.calls().reconnect());
  EXPECT_EQ(world.manager.problem().value(), std::nullopt);  // it was the daemon that said so
}

}  // namespace
}  // namespace ipc_manager
