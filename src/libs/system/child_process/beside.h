#pragma once

#include <string>

#include "error/error.h"

namespace child_process {

// The path of a program that is installed beside the running one, as the daemon's tools are.
error::Result<std::string> program_beside(const std::string& name);

}  // namespace child_process
