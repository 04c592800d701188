// The system's jobs, and programs on behalf of its users.

#pragma once

#include "system_tools/tools.h"

namespace system_tools {

// launchctl bootstrap system PLIST
// launchctl bootout | kickstart | kill SIGKILL system/LABEL
// launchctl asuser ID PROGRAM ARGUMENTS...
//
// All but the last are the business of launchd (src/stand_ins/launchd).
int launchctl(const Arguments& arguments);

// sudo -n -H -u #ID -- PROGRAM ARGUMENTS...
int sudo(const Arguments& arguments);

// defaults delete DOMAIN
int defaults(const Arguments& arguments);

}  // namespace system_tools
