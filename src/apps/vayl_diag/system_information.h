#pragma once

#include <string>

#include "async/task.h"

namespace vayl_diag {

// "sysinfo.json": the computer's processors, memory and system. Takes 200 milliseconds, in which it
// measures how busy the processors are.
async::Task<std::string> system_information();

}  // namespace vayl_diag
