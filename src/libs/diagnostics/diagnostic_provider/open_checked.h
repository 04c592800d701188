#pragma once

#include <cstdint>
#include <expected>
#include <string>

#include "diagnostic_provider/log_item.h"
#include "fs/file.h"

namespace diagnostic_provider {

struct OpenFile {
  fs::File file;
  std::uint64_t size = 0;
};

// Fails with the text that stands in the file's place.
std::expected<OpenFile, std::string> open_checked(const ReadPath& path);

// Moves to the last `most` bytes, and tells what is left out in a line for people; empty when it is
// nothing.
std::string skip_to_end(OpenFile& opened, std::uint64_t most);

// The text for a file that was opened, but could not be read to its end.
std::string read_failure(const ReadPath& path, const error::IoError& failure);

// Whether the entry is the file's own bytes.
bool is_copied(const FileToRead& file);

}  // namespace diagnostic_provider
