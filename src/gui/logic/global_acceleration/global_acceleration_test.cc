/*
 * Runs the keeper against a simulated daemon and checks the choices it offers, the overrides it
 * sends and the failures it tells. A test changes the daemon's answers in World, tells an update
 * so that they are read again, and sleeps briefly so that the keeper's tasks can run before it
 * looks at the state.
 */
#include <gmock/gmock.h>

#include "async/testing.h"
#include "global_acceleration/global_acceleration_keeper.h"
#include "repositories/test_registered_daemon.h"

namespace global_acceleration {
namespace {

using ipc_manager::answer;
using settings::GlobalAccelerationOverride;
using std::chrono::milliseconds;
using testing::ElementsAre;
using testing::IsEmpty;
using vayl_ipc::GlobalAccelerationStatus;
using enum GlobalAccelerationSelection;
using Override = std::optional<GlobalAccelerationOverride>;

struct World {
  World() {
    daemon.registration->account = registration::VaylAccount::Team{};
    status.global_acceleration.emplace().allow_manual_override = true;
    // Both handlers look at the members when they are called, so a test can change status or reply
    // between two steps.
    daemon.calls.get_global_acceleration_status = [this] {
      ++reads;
      return answer<GlobalAccelerationStatus>(status);
    };
    daemon.calls.set_global_acceleration_override = [this](Override wanted) {
      asked.push_back(wanted);
      return answer(reply);
    };
  }
  async::Sleep soon() { return async::sleep(milliseconds(1)); }
  // Tells the app that something has changed.
  async::Sleep tell(vayl_ipc::TransientUpdate update) {
    daemon.tell(std::move(update));
    return soon();
  }

  GlobalAccelerationStatus status;
  int reads = 0;
  std::vector<Override> asked;
  vayl_ipc::IpcResult<> reply;
  repositories::RegisteredDaemon daemon;
  ipc_manager::IpcManager manager{daemon};
  repositories::Repositories repositories{manager};
  // Comes last because it uses the manager and the repositories, which must outlive it; members
  // are destroyed in reverse order.
  GlobalAccelerationKeeper keeper{manager.calls(), repositories};
};

ASYNC_TEST(GlobalAcceleration, OffersWhatTheDaemonCanDo) {
  World world;
  co_await world.soon();
  EXPECT_THAT(world.keeper.state()->selections(), ElementsAre(global_acceleration, anycast));
  EXPECT_EQ(world.keeper.state()->selected(), global_acceleration);
  // Without autoswitch this selection means an empty override, which equals the current one, so
  // nothing is sent.
  world.keeper.select(global_acceleration);  // holds already
  co_await world.soon();
  EXPECT_THAT(world.asked, IsEmpty());

  world.status.global_acceleration->autoswitch = true;
  co_await world.tell(vayl_ipc::update::SettingsUpdated());
  EXPECT_THAT(world.keeper.state()->selections(),
              ElementsAre(automatic, global_acceleration, anycast));
  EXPECT_EQ(world.keeper.state()->selected(), automatic);
  // The same selection as before is now a real override, since the daemon would otherwise switch
  // by itself.
  world.keeper.select(global_acceleration);
  co_await world.soon();
  EXPECT_THAT(world.asked, ElementsAre(GlobalAccelerationOverride::GlobalAcceleration));

  world.status.global_acceleration->allow_manual_override = false;
  co_await world.tell(vayl_ipc::update::SettingsUpdated());
  EXPECT_THAT(world.keeper.state()->selections(), IsEmpty());
}

ASYNC_TEST(GlobalAcceleration, TellsEachFailure) {
  World world;
  co_await world.soon();
  world.reply = std::unexpected(vayl_ipc::IpcError::of(vayl_ipc::IpcStatus::NotAuthorized));
  int failures = 0;
  // Counts the state changes that carry an error. The keeper clears the error before each call, so
  // the same error appears as a new change the second time.
  auto following = world.keeper.state().follow_changes(
      [&](const GlobalAccelerationState& state) { failures += state.update_error.has_value(); });
  for (int time = 0; time < 2; ++time) {
    // The failed call leaves the status without an override, so anycast still differs from it and
    // is sent in both rounds.
    world.keeper.select(anycast);
    co_await world.soon();
  }
  EXPECT_EQ(failures, 2);
}

ASYNC_TEST(GlobalAcceleration, ConsumersHaveNone) {
  World world;
  co_await world.soon();
  EXPECT_TRUE(world.keeper.state()->status);
  world.daemon.registration->account = registration::VaylAccount::Free{};
  // Forgets the reads made for the team account, so that the last check counts only those after
  // the change.
  world.reads = 0;
  co_await world.tell(vayl_ipc::update::ConfigurationUpdated());
  EXPECT_FALSE(world.keeper.state()->status);
  EXPECT_EQ(world.reads, 0);
}

}  // namespace
}  // namespace global_acceleration
