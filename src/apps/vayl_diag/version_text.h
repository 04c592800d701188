#pragma once

#include <string>

#include "async/task.h"

namespace vayl_diag {

// This program's version and revision, and the version of the installed app or why it is unknown.
async::Task<std::string> get_version();

}  // namespace vayl_diag
