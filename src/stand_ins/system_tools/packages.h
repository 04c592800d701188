// The installer of packages, and the receipts that it leaves.

#pragma once

#include "system_tools/tools.h"

namespace system_tools {

// installer -verboseR -pkg FILE -target /
//
// Runs the package's preinstall script, puts its files into place, each by renaming it, and runs
// its postinstall script. Files that only the version before had stay.
int installer(const Arguments& arguments);

// pkgutil --pkg-info IDENTIFIER | --forget IDENTIFIER
int pkgutil(const Arguments& arguments);

}  // namespace system_tools
