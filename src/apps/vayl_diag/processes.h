#pragma once

#include <string>
#include <string_view>

#include "async/task.h"

namespace vayl_diag {

// "processes.txt": all processes with their arguments.
async::Task<std::string> processes();

// People give tokens and codes to the command-line client, and browsers give the app links with
// tokens. Those arguments are cut off, wherever they stand in a line.
std::string without_secrets(std::string_view listing);

}  // namespace vayl_diag
