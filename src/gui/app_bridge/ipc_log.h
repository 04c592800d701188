#pragma once

#include <string>

namespace app_bridge {

// Writes what the library logs to this file, unless it is logged somewhere already or the file's
// directory does not exist. Blocks. True if it did.
bool setup_ipc_logger(const std::string& path);

}  // namespace app_bridge
