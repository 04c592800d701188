#pragma once

#include <optional>

#include "actor_remote_dex_command/command_execution.h"
#include "async/spawn.h"
#include "user_jobs/messages.h"

namespace actor_remote_dex_command {

// The speed test that a user has started, until its end has been told. For the actor's loop.
class LocalSpeedTests {
 public:
  bool is_known() const { return task_ || superseded_; }

  void start(Runner runner, std::vector<std::string> interfaces, GuildSessionContext session);
  // Ends the test, if there is one, in favour of an administrator's: it has failed then.
  void supersede();
  // Forgets a test that it tells the end of.
  user_jobs::SpeedTestLocalState take_state();

 private:
  bool superseded_ = false;
  std::optional<async::WatchReceiver<speed_results::SpeedTestProgress>> progress_;
  async::TaskHandle<Executed<>> task_;  // of none when there is no test
};

}  // namespace actor_remote_dex_command
