#pragma once

#include "platform/result.h"

namespace child_process {

// Signals all members of a group that a child of this process leads. A group that has gone, or of
// which only the exited leader is left, has nothing to be told: that is no error.
platform::Result<> signal_process_group(int group, int signal);

}  // namespace child_process
