#include "shell/power_events.h"

namespace shell {

namespace {

// Counted while the computer is awake: so long after its announcement, the sleep is not coming.
constexpr auto longest_way_to_sleep = std::chrono::seconds(60);

}  // namespace

PowerEvents::PowerEvents(ipc_manager::IpcManager& manager,
                         const state::Events<host::PowerEvent>& events)
    : manager_(manager), events_(events.follow([this](host::PowerEvent event) {
        if (event == host::PowerEvent::sleep)
          work_ = async::spawn_local("going to sleep", go_to_sleep());
        if (event == host::PowerEvent::wake) work_ = async::spawn_local("waking up", wake_up());
      })) {}

async::Task<> PowerEvents::go_to_sleep() {
  co_await manager_.set_suppress_broadcast(true);
  co_await async::sleep(longest_way_to_sleep);
  co_await wake_up();
}

async::Task<> PowerEvents::wake_up() {
  co_await manager_.set_suppress_broadcast(false);
  co_await manager_.catch_up();
}

}  // namespace shell
