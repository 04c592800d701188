// Files that the user asks for, and that lie where the user finds them.

#pragma once

#include <optional>
#include <string>

#include "async/task.h"
#include "fs/result.h"
#include "timing/date_time.h"

namespace connection_quality {

// The user's desktop, or the folder for downloads when there is none. Made if it is missing; fails,
// with a line in the log, when it cannot be. Blocks.
std::optional<std::string> output_folder();

// Begins with the words and ends with the time, in that folder; nothing without one.
async::Task<std::optional<std::string>> new_output_path(std::string begin, std::string extension);

// Whole or not at all, and for the user alone.
async::Task<fs::Result<>> save_private_copy(std::string from, std::string to);

// Tells where the report lies, or nothing when it could not be written.
async::Task<std::optional<std::string>> save_report(std::string report);

}  // namespace connection_quality
