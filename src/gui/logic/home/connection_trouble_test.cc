/*
 * Feeds ConnectionTrouble a series of daemon states and checks how long an error stays, when
 * loading the registration becomes trouble, and which attempts have their outcome told. The waits
 * are measured against its limits of 15 seconds for an attempt and six minutes for loading.
 */
#include "home/connection_trouble.h"

#include <gmock/gmock.h>

#include "async/testing.h"
#include "ipc_manager/test_daemon.h"

namespace home {
namespace {

using namespace daemon_status;
using std::chrono::seconds;
using testing::ElementsAre;
using testing::IsEmpty;

struct World {
  World() {
    daemon.calls.set_always_on = [](bool) { return ipc_manager::done(); };
    daemon.calls.reconnect = [] { return ipc_manager::done(); };
  }
  async::Sleep tell(DaemonStatus status) {
    daemon.tell(std::move(status));
    return async::sleep(std::chrono::milliseconds(1));
  }
  bool has_error() const { return trouble.state()->reason.has_value(); }

  ipc_manager::TestDaemon daemon;
  ipc_manager::IpcManager manager{daemon};
  TunnelConnectionLogic tunnel{manager};
  ConnectionTrouble trouble{tunnel};
  std::vector<bool> results;
  // Declared after results, because the callback writes to it.
  state::Following following =
      trouble.results().follow([this](bool is_restored) { results.push_back(is_restored); });
};

// The network check does not yet refute NoNetwork, while establishing a connection does. The tests
// use the two stages for that difference.
const DaemonStatus checking = Connecting{CheckingNetwork()};
const DaemonStatus racing = Connecting{EstablishingConnection{{ip::Address(192, 0, 2, 1), 443}}};

ASYNC_TEST(ConnectionTrouble, StaysWhileTheDaemonTriesAgain) {
  World world;
  co_await world.manager.initialize();
  co_await world.tell(Unable{HappyEyeballsFailed()});
  // No stage refutes HappyEyeballsFailed, so the error stays through all three attempts.
  for (const DaemonStatus& status : {checking, racing, checking}) {
    co_await world.tell(status);
    EXPECT_TRUE(world.has_error());
    EXPECT_TRUE(world.trouble.state()->is_trying);
  }
  co_await world.tell(Connected());
  EXPECT_FALSE(world.has_error());

  // Until an attempt has proven it wrong, or lasts long.
  co_await world.tell(Unable{NoNetwork()});
  co_await world.tell(checking);
  EXPECT_TRUE(world.has_error());
  co_await world.tell(racing);
  EXPECT_FALSE(world.has_error());
  co_await world.tell(Unable{HappyEyeballsFailed()});
  co_await world.tell(racing);
  // The 15 seconds run from the start of the attempt: after 14 the error still shows, and one more
  // second passes the limit.
  co_await async::sleep(seconds(14));
  EXPECT_TRUE(world.has_error());
  co_await async::sleep(seconds(1));
  EXPECT_FALSE(world.has_error());
}

ASYNC_TEST(ConnectionTrouble, IsNoneWhileTheDaemonLoadsTheRegistration) {
  World world;
  co_await world.manager.initialize();
  const DaemonStatus loading = Unable{RegistrationMissing{registration::DaemonStartup()}};
  // Neither the repeated reports nor the user's attempts restart the six minutes, which run from
  // the first report. After five rounds the limit is still ahead; the two minutes that follow pass
  // it.
  for (int minute = 0; minute < 5; ++minute) {
    co_await world.tell(loading);
    world.tunnel.connect();  // as from the menu bar
    co_await async::sleep(std::chrono::minutes(1));
    EXPECT_TRUE(world.trouble.state()->is_loading);
    EXPECT_FALSE(world.has_error());
  }
  co_await async::sleep(std::chrono::minutes(2));
  EXPECT_FALSE(world.trouble.state()->is_loading);
  EXPECT_TRUE(world.has_error());
  // An attempt at any stage refutes a missing registration, so the state is empty again at once.
  co_await world.tell(checking);
  EXPECT_EQ(*world.trouble.state(), TroubleState());
}

ASYNC_TEST(ConnectionTrouble, TellsTheOutcomeToThoseWhoHaveAsked) {
  World world;
  co_await world.manager.initialize();
  // Nobody calls connect() here, so the failure of these attempts is not told.
  for (int time = 0; time < 2; ++time) {  // the daemon, by itself
    co_await world.tell(Unable{NoNetwork()});
    co_await world.tell(checking);
  }
  EXPECT_THAT(world.results, IsEmpty());
  for (const DaemonStatus& outcome :
       {DaemonStatus(Unable{NoNetwork()}), DaemonStatus(Connected())}) {
    // The request counts only because an error is shown at that moment. The first round ends in a
    // failure, which leaves one for the second.
    world.tunnel.connect();
    EXPECT_TRUE(world.has_error());
    co_await world.tell(checking);
    co_await world.tell(outcome);
  }
  EXPECT_THAT(world.results, ElementsAre(false, true));
}

}  // namespace
}  // namespace home
