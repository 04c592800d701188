/*
 * Tests where the state shown to the user departs from what the daemon tells: Loading right after
 * a click, and disconnections held back between two attempts. Each asynchronous test builds a
 * World, initializes its manager, then calls the logic or lets the test daemon tell a status. The
 * short sleeps let waiting tasks run before the state is read.
 */
#include "home/tunnel_connection_logic.h"

#include <gmock/gmock.h>

#include "async/testing.h"
#include "ipc_manager/test_daemon.h"

namespace home {
namespace {

using daemon_status::DaemonStatus;
using ipc_manager::answer;
using std::chrono::milliseconds;
using std::chrono::seconds;
using testing::ElementsAre;

// The handlers capture `this`, so a World must stay where it was built. They read `status` and
// `reply` at each call, so a test may change them halfway. The daemon stands before the manager
// and the tunnel because each is built from the one before.
struct World {
  World() {
    daemon.calls.wait_for_daemon_status = [this] { return answer<DaemonStatus>(status); };
    daemon.calls.set_always_on = [this](bool on) {
      asked.push_back(on);
      return answer(reply);
    };
  }
  DaemonStatus status = daemon_status::Disconnected{daemon_status::Paused()};
  vayl_ipc::IpcResult<> reply;
  std::vector<bool> asked;
  ipc_manager::TestDaemon daemon;
  ipc_manager::IpcManager manager{daemon};
  TunnelConnectionLogic tunnel{manager};
};

ASYNC_TEST(TunnelConnectionLogic, ShowsTheDaemonsStatusAndPassesOnWhatTheUserWants) {
  World world;
  co_await world.manager.initialize();
  EXPECT_TRUE(world.tunnel.state()->is_paused());

  world.tunnel.connect();
  // Read without a sleep in between: Loading must show before the daemon has answered.
  EXPECT_TRUE(world.tunnel.state()->is<TunnelConnectionStateLoading>());
  co_await async::sleep(milliseconds(1));
  world.daemon.tell(DaemonStatus(daemon_status::Connected()));
  co_await async::sleep(milliseconds(1));
  EXPECT_TRUE(world.tunnel.state()->is_connected());
  world.tunnel.disconnect();
  co_await async::sleep(milliseconds(1));
  EXPECT_THAT(world.asked, ElementsAre(true, false));
}

ASYNC_TEST(TunnelConnectionLogic, NeverStaysLoading) {
  World world;
  co_await world.manager.initialize();
  world.tunnel.connect();
  // The daemon accepts the request but tells no new status. Loading still holds at 1999 ms and has
  // given way to the last known status at 2001 ms, so the limit lies at about two seconds.
  co_await async::sleep(milliseconds(1999));
  EXPECT_TRUE(world.tunnel.state()->is<TunnelConnectionStateLoading>());
  co_await async::sleep(milliseconds(2));
  EXPECT_TRUE(world.tunnel.state()->is_paused());

  world.reply = std::unexpected(vayl_ipc::IpcError::of(vayl_ipc::IpcStatus::NotAuthorized));
  world.tunnel.connect();
  co_await async::sleep(milliseconds(1));
  EXPECT_TRUE(world.tunnel.state()->is_paused());

  world.reply = {};
  world.tunnel.connect();
  world.tunnel.disconnect();
  co_await async::sleep(milliseconds(1));
  EXPECT_TRUE(world.tunnel.state()->is_paused());
}

ASYNC_TEST(TunnelConnectionLogic, InterruptsOnlyAnAttemptThatIsUnderWay) {
  World world;
  const DaemonStatus connecting = daemon_status::Connecting{daemon_status::CheckingNetwork()};
  const DaemonStatus disconnected = daemon_status::Disconnected{daemon_status::Manual()};
  // Unable is no attempt under way, so the first connect() must not ask for a reconnect.
  world.status = daemon_status::Unable{daemon_status::HappyEyeballsFailed()};
  // As the daemon, which begins an attempt if there is none.
  world.daemon.calls.set_always_on = [&](bool) {
    world.daemon.tell(connecting);
    return ipc_manager::done();
  };
  int reconnects = 0;
  world.daemon.calls.reconnect = [&] {
    ++reconnects;
    world.daemon.tell(disconnected);
    return ipc_manager::done();
  };
  co_await world.manager.initialize();
  int times_disconnected = 0;
  auto following = world.tunnel.state().follow([&](const TunnelConnectionState& state) {
    times_disconnected += state.is<daemon_status::Disconnected>();
  });
  world.tunnel.connect();
  co_await async::sleep(milliseconds(1));
  EXPECT_TRUE(world.tunnel.state()->is<daemon_status::Connecting>());
  EXPECT_EQ(reconnects, 0);
  // The state is Connecting now, so the same call interrupts the attempt. The disconnection that
  // this brings is held back: the count is still 0 after a millisecond, and the state is
  // Disconnected two seconds later, as no new attempt has followed.
  world.tunnel.connect();
  co_await async::sleep(milliseconds(1));
  EXPECT_EQ(reconnects, 1);
  EXPECT_EQ(times_disconnected, 0);

  // Somebody has disconnected the device by the command line.
  co_await async::sleep(seconds(2));
  EXPECT_TRUE(world.tunnel.state()->is<daemon_status::Disconnected>());
}

TEST(TunnelConnectionState, IsLoggedWithoutTheWholeSettings) {
  const TunnelConnectionState state = daemon_status::Disconnected{daemon_status::SettingsChanged()};
  EXPECT_EQ(state.to_text(), "Disconnected. Reason: Settings Changed");
}

ASYNC_TEST(TunnelConnectionLogic, ShowsNoDisconnectionBetweenTwoAttempts) {
  World world;
  const DaemonStatus connecting = daemon_status::Connecting{daemon_status::CheckingNetwork()};
  const DaemonStatus disconnected = daemon_status::Disconnected{daemon_status::Manual()};
  const DaemonStatus unable = daemon_status::Unable{daemon_status::ConnectivityCheckFailed()};
  co_await world.manager.initialize();
  world.daemon.tell(connecting);
  co_await async::sleep(milliseconds(1));
  int times_disconnected = 0;
  auto following = world.tunnel.state().follow([&](const TunnelConnectionState& state) {
    times_disconnected += state.is<daemon_status::Disconnected>();
  });
  // The first disconnection lasts 500 ms until the next attempt and must not show. The check
  // stands before each tell, so it covers the four statuses before the last one. The second
  // disconnection has had 1.5 s when the count is read below, and shows by then.
  for (const DaemonStatus& status : {unable, disconnected, connecting, unable, disconnected}) {
    EXPECT_EQ(times_disconnected, 0);
    world.daemon.tell(status);
    co_await async::sleep(milliseconds(500));
  }
  co_await async::sleep(seconds(1));
  EXPECT_EQ(times_disconnected, 1);  // by the command line

  world.daemon.tell(connecting);
  co_await async::sleep(milliseconds(1));
  world.tunnel.disconnect();
  world.daemon.tell(disconnected);
  co_await async::sleep(milliseconds(1));
  EXPECT_EQ(times_disconnected, 2);  // by the app's own button, and so at once
}

}  // namespace
}  // namespace home
