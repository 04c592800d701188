#pragma once

#include "actor_remote_dex_command/command_runner.h"
#include "dex_commands/remote_command.h"

namespace actor_remote_dex_command {

using Runner = std::shared_ptr<const CommandRunner>;

// Fails with the first of: CommandExpired, UnknownCommand, UnsupportedCommandVersion.
Executed<void> validate_command(const dex_commands::RemoteDexCommand& command);

// Checks the command, runs it, and checks what has come of it. What may pass is tried again, up to
// five times with five seconds between.
async::Task<Executed<>> validate_and_execute_remote_command(Runner runner,
                                                            dex_commands::RemoteDexCommand command,
                                                            GuildSessionContext session,
                                                            SpeedTestRequester requester);

}  // namespace actor_remote_dex_command
