#pragma once

#include <functional>
#include <optional>

#include "actor_remote_dex_command/command_execution.h"
#include "async/spawn.h"
#include "user_jobs/messages.h"

namespace actor_remote_dex_command {

using vayl_ipc::DiagnosticsCollectionState;

// The diagnostics collection that a user has started from a client, and the archive of the last
// one. One runs at a time for all clients; only the client that has started it learns what has
// become of it. One whose client has gone gives way to the next. For the actor's loop.
class LocalDiagnostics {
 public:
  // Returns that one runs, perhaps for another client.
  DiagnosticsCollectionState start(const Runner& runner, vayl_ipc::DiagnosticsCollection collection,
                                   user_jobs::Client client);
  DiagnosticsCollectionState state_for(std::uint32_t process);
  // The client needs its archive no more. One that is still being made goes when it is finished.
  void forget(std::uint32_t process);

 private:
  struct Running {
    std::string bundle;
    std::uint32_t process = 0;  // of the client
    users::UserId user;         // who may read the archive
    vayl_ipc::DiagnosticsCollection collection{};
    bool is_forgotten = false;
  };
  struct Finished {
    std::expected<std::string, std::string> bundle;  // or why there is none
    std::uint32_t process = 0;
  };

  void reap();

  std::optional<Finished> finished_;
  std::optional<Running> running_;
  async::TaskHandle<Executed<void>> task_;  // of `running_`
};

}  // namespace actor_remote_dex_command
