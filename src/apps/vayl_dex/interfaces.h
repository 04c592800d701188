#pragma once

#include <expected>
#include <string>
#include <vector>

#include "api_dex/capture_results.h"
#include "dex_commands/interface.h"

namespace vayl_dex {

using dex_commands::DexCommandInterfaceArg;

// The names of the interfaces that are meant, or why one is not there. Each has a name of the
// system's own, whatever was asked for.
std::expected<std::vector<std::string>, api_dex::CaptureError> find_interfaces(
    const DexCommandInterfaceArg& wanted);

}  // namespace vayl_dex
