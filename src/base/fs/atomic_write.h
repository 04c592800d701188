// Replacing a file as a whole.

#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "fs/result.h"

namespace fs {

struct AtomicWriteOptions {
  bool world_readable = false;  // 0644, else 0600, whatever the umask
  bool keep_existing = false;   // fail with IoKind::already_exists rather than replace a file
};

// Whoever reads the target finds the old content or the new one, even if this process is killed or
// the computer loses power; a temporary file named .tmp* may then be left beside it. Of several
// writers at once, the last one wins. A symbolic link at the target is replaced, not followed. On
// failure the target is what it was. Blocks.
Result<> atomic_write_with(const std::string& target, std::span<const std::uint8_t> content,
                           AtomicWriteOptions options = {});
Result<> atomic_write_with(const std::string& target, std::string_view content,
                           AtomicWriteOptions options = {});

}  // namespace fs
