#pragma once

#include <expected>
#include <string>
#include <vector>

#include "api_dex/capture_results.h"
#include "dex_commands/interface.h"

namespace vayl_dex {

using dex_commands::DexCommandInterfaceArg;

// The names of the interfaces that are meant, or why one is not there. Each has a name of the
// system's own, whatever was asked for. Only root may see what the programs of all users say to
// each other on the loopback interface.
std::expected<std::vector<std::string>, api_dex::CaptureError> find_interfaces(
    const DexCommandInterfaceArg& wanted, bool for_root);

}  // namespace vayl_dex
