#pragma once

#include <expected>
#include <memory>
#include <string>
#include <variant>

#include "api_dex/command_requests.h"
#include "async/task.h"
#include "async/watch.h"
#include "fs/temporary_file.h"
#include "users/users.h"

namespace actor_remote_dex_command {

using api_dex::RemoteDexCommandError;
using api_session::GuildSessionContext;
using dex_commands::ExecutionStatus;

// The result of a command: an archive, whose file is deleted with this, or the results of a speed
// test.
using CommandArtifactContent = std::variant<fs::TemporaryFile, speed_results::SpeedTestResults>;

struct CommandArtifact {
  CommandArtifactContent content;
  ExecutionStatus status = ExecutionStatus::Success;
};

template <class T = CommandArtifact>
using Executed = std::expected<T, RemoteDexCommandError>;

// Shows a speed test's progress to the user who has started it; null for an administrator's test.
using SpeedTestRequester = std::shared_ptr<async::WatchSender<speed_results::SpeedTestProgress>>;

// Does the work of the commands, each on a task of its own. Dropping the task ends it.
class CommandRunner {
 public:
  virtual ~CommandRunner() = default;

  virtual async::Task<Executed<>> execute_pcap_command(dex_commands::PcapCmdArgs args) const = 0;
  virtual async::Task<Executed<>> execute_speedtest_command(dex_commands::SpeedTestCmdArgs args,
                                                            GuildSessionContext session,
                                                            SpeedTestRequester requester) const = 0;
  virtual async::Task<Executed<>> execute_vayl_diag_command(
      dex_commands::VaylDiagCmdArgs args) const = 0;
  // The archive becomes the file at `bundle`, which only this user can read.
  virtual async::Task<Executed<void>> execute_local_vayl_diag(std::string bundle,
                                                              bool is_captive_portal,
                                                              users::UserId user) const = 0;
};

}  // namespace actor_remote_dex_command
