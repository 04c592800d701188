#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace actor_ipc {

// The time of the first line that a log still has, in milliseconds since 1970. Its older parts
// stand beside the file, up to ".3". Blocks.
std::optional<std::int64_t> oldest_log_time(const std::string& log);

}  // namespace actor_ipc
