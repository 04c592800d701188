#pragma once

#include <functional>

#include "actor_remote_dex_command/command_runner.h"
#include "child_process/supervised.h"
#include "daemon_status/daemon_status.h"

namespace settings {
struct GlobalConfiguration;
}

namespace actor_remote_dex_command {

// Runs `vayl-dex` with these arguments and this input; `on_error_line` hears its progress.
using SpeedTestTool = std::function<async::Task<error::Result<child_process::ChildOutput>>(
    std::vector<std::string> arguments, secret::Text input,
    std::function<void(std::string_view)> on_error_line)>;

// As "nobody".
SpeedTestTool speed_test_tool();

// Leaves out interfaces that cannot be tested now: "tunnel" needs one that is connected.
std::vector<std::string> testable_interfaces(std::vector<std::string> interfaces,
                                             const settings::GlobalConfiguration& settings,
                                             const daemon_status::DaemonStatus& status);

// Measures one interface after the other, each once: "default" and "tunnel" are those that have
// servers to be tested with, and any other fails the command. It succeeds in part when one of them
// has failed or cannot be tested, and fails when none has a result.
async::Task<Executed<>> run_speedtest_command(SpeedTestTool tool,
                                              dex_commands::SpeedTestCmdArgs args,
                                              GuildSessionContext session,
                                              SpeedTestRequester requester);

}  // namespace actor_remote_dex_command
