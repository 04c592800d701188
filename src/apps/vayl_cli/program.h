// One run of the client. It keeps nothing for the next.

#pragma once

#include "async/task.h"
#include "command_line/parse.h"
#include "vayl_cli/options.h"

namespace vayl_cli {

command_line::Command command_tree();

// Connects to the daemon, has it do what the command line says, and prints what came of it. With
// --listen that comes last: before it stands what the daemon broadcasts, until it is lost. Returns
// the exit status.
async::Task<int> carry_out(command_line::Invocation invocation, terminal::Console console);

}  // namespace vayl_cli
