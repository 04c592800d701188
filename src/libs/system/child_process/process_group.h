#pragma once

#include "platform/result.h"

namespace child_process {

// Signals all members of a process group that is led by a child of this process. Succeeds if the
// group no longer exists or only its exited leader is left.
platform::Result<> signal_process_group(int group, int signal);

}  // namespace child_process
