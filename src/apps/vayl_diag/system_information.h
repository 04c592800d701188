#pragma once

#include <string>

#include "async/task.h"
#include "load/hardware.h"

namespace vayl_diag {

// "sysinfo.json": the computer's processors, memory and system. Takes 200 milliseconds, in which it
// measures how busy the processors are.
async::Task<std::string> system_information();

// The same, with the use of the processors since they were looked at before. Blocks.
std::string system_information_since(const platform::Result<load::Processors>& before);

}  // namespace vayl_diag
