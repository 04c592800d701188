#pragma once

#include "system_tools/tools.h"

namespace system_tools {

// Lists the network services, and turns one off and on again. It comes back as it was, as if the
// network had given it the same lease.
int networksetup(const Arguments& arguments);

}  // namespace system_tools
