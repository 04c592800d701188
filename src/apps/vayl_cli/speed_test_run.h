#pragma once

#include "vayl_cli/run.h"

namespace vayl_cli {

// Has the daemon start a speed test, and asks each second how it stands, for five minutes at most.
Task<CliResult> run_speed_test(Run* run, std::vector<std::string> interfaces);

}  // namespace vayl_cli
