// Running programs without any of the daemon's rights.
//
// The daemon starts itself again with a first argument of its own; that process gives up everything
// and becomes the program.

#pragma once

#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "async/task.h"
#include "child_process/supervised.h"
#include "error/error.h"
#include "fs/temporary_file.h"
#include "secret/secret.h"

namespace child_process {

// Belongs at the very start of the daemon's main, before anything is set up. Does not return if the
// process was started for this.
void exec_as_nobody_if_requested(std::span<char* const> arguments);

// Waits for the program without a time limit; dropping the task kills it. `on_error_line` hears
// each line of standard error as it comes, without its line end. The program reads `input`, and
// then the end: a command line is no place for secrets, since every user can list those.
async::Task<error::Result<ChildOutput>> launch_command_as_nobody_following_stderr(
    std::string program, std::vector<std::string> arguments,
    std::function<void(std::string_view)> on_error_line, secret::Text input = {});
// `on_start` is told the program's process id before that executes anything.
async::Task<error::Result<ChildOutput>> launch_command_as_nobody(
    std::string program, std::vector<std::string> arguments,
    std::function<void(int process)> on_start = {});

// In /tmp, where "nobody" can open it once the caller has set its mode or owner.
error::Result<fs::TemporaryFile> get_named_temp_file_for_nobody();

}  // namespace child_process
