#pragma once

#include <optional>
#include <set>

#include "actor_remote_dex_command/command_execution.h"
#include "async/spawn.h"
#include "user_jobs/messages.h"

namespace actor_remote_dex_command {

// The speed test that a user has started last. Each client that follows it hears once how it has
// ended, unless another has begun by then. For the actor's loop.
class LocalSpeedTests {
 public:
  bool is_running();
  void start(Runner runner, std::vector<std::string> interfaces, GuildSessionContext session);
  // Ends the test, if there is one, in favour of an administrator's: it has failed then.
  void supersede();
  // The client has gone. With the last one that follows it, the test ends.
  void forget(std::uint32_t process);
  // The client follows the test from then on, if one runs.
  user_jobs::SpeedTestLocalState state_for(std::uint32_t process);

 private:
  std::set<std::uint32_t> followers_;       // processes that were not told the outcome yet
  user_jobs::SpeedTestLocalState outcome_;  // of a test that has ended
  std::optional<async::WatchReceiver<speed_results::SpeedTestProgress>> progress_;
  async::TaskHandle<Executed<>> task_;  // while the test runs
};

}  // namespace actor_remote_dex_command
