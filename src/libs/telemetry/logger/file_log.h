#pragma once

#include <string>

#include "events/call_site.h"

namespace logger {

// For clients, since the daemon has more logs than a file: writes the events of this process, from
// this level on, to a file. Returns false, and does nothing, if they are logged somewhere already
// or the file's directory does not exist. Blocks.
bool log_to_file(const std::string& path, events::Level least);

}  // namespace logger
