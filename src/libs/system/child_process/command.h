// Commands whose output is shown to people.

#pragma once

#include <string>

#include "async/child.h"
#include "async/task.h"
#include "async/time.h"

namespace child_process {

// A command and its text, as reports show it.
struct CommandLine {
  explicit CommandLine(async::Child::Command to_run);

  async::Child::Command command;
  std::string display;
};

struct CommandResult {
  enum class Outcome { completed, timed_out, no_exit_status };

  std::string output;
  std::string error;  // ends with what went wrong, unless the command completed
  async::ExitStatus status;
  async::Duration elapsed{};
  Outcome outcome = Outcome::no_exit_status;
};

// Reads the first 8 MiB of each output stream; the command shares this process's input. Kills it at
// the limit, and keeps what it had written by then.
async::Task<CommandResult> run_command_with_timeout(CommandLine line, async::Duration limit);

}  // namespace child_process
