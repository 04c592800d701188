// Notes of the commands that run. The service knows of a command only what it is told, so a daemon
// that starts after a crash reports those that were cut off.

#pragma once

#include <string>
#include <vector>

#include "async/task.h"
#include "fs/result.h"
#include "uuid/identifier.h"

namespace actor_remote_dex_command {

// The folder of the notes, which is made if it is missing. Commands also capture there, so that
// nothing of a capture outlasts a crash. Blocks.
fs::Result<std::string> commands_folder();

async::Task<> note_command(uuid::Uuid command, uuid::Uuid registration);
// In the background.
void forget_command(uuid::Uuid command);

// Returns the registration's commands that were cut off, and deletes all that any have left behind.
async::Task<std::vector<uuid::Uuid>> take_cut_off_commands(uuid::Uuid registration);

}  // namespace actor_remote_dex_command
