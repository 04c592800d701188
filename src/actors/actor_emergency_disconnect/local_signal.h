#pragma once

#include <optional>
#include <string>

#include "async/task.h"

namespace actor_emergency_disconnect {

// Whether the file orders the device to disconnect; a missing file does not. None when it cannot be
// told: then what was known before goes on.
async::Task<std::optional<bool>> check_local_file(std::string path);

}  // namespace actor_emergency_disconnect
