#pragma once

#include <string>

#include "events/call_site.h"

namespace logger {

// Writes what this process logs, from this level on, to a file, unless it is logged somewhere
// already or the file's directory does not exist. For clients; the daemon has more than a file.
// Blocks. True if it did.
bool log_to_file(const std::string& path, events::Level least);

}  // namespace logger
