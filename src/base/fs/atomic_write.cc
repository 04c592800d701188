/*
 * Writes the content to a temporary file, flushes it and only then renames it to the target, so
 * the target changes in a single step. A return before keep() leaves the temporary file to its
 * owner for removal.
 */
#include "fs/atomic_write.h"

#include <stdio.h>
#include <sys/stat.h>

#include "error/try.h"
#include "fs/path.h"
#include "fs/temporary_file.h"
#include "platform/files.h"
#include "text/bytes.h"
#include "text/quote.h"

namespace fs {

namespace {

// The same kind of failure, saying which file it was about.
error::IoError at_path(const error::IoError& error, const std::string& path) {
  return {error.kind(), error.to_text() + " at path " + text::quoted(path)};
}

platform::Result<> move_into_place(const std::string& file, const std::string& target,
                                   bool keep_existing) {
  if (keep_existing) return platform::rename_to_new(file, target);
  // A plain rename replaces what is there in one step, so it serves only when the target need not
  // be kept.
  if (::rename(file.c_str(), target.c_str()) != 0) return platform::last_error();
  return {};
}

}  // namespace

Result<> atomic_write_with(const std::string& target, std::span<const std::uint8_t> content,
                           AtomicWriteOptions options) {
  auto directory = parent_directory(target);
  if (!directory) {
    return std::unexpected(
        error::IoError(error::IoKind::invalid_input, "path has no parent directory"));
  }
  // Made beside the target because a rename cannot cross file systems.
  auto temporary = TRY(TemporaryFile::create(*directory));
  File& file = temporary.file();
  // Unlike a mode given to open, this one is not cut by the umask.
  if (::fchmod(file.descriptor(), options.world_readable ? 0644 : 0600) != 0) {
    return platform::last_error();
  }
  if (auto written = file.write_all(content); !written) {
    return std::unexpected(at_path(written.error(), temporary.path()));
  }
  // Must come before the rename, or a power loss could leave the new name on a file whose content
  // never reached the disk.
  TRY(platform::flush(file.descriptor()));
  if (auto moved = move_into_place(temporary.path(), target, options.keep_existing); !moved) {
    return std::unexpected(at_path(moved.error(), temporary.path()));
  }
  temporary.keep();
  return {};
}

Result<> atomic_write_with(const std::string& target, std::string_view content,
                           AtomicWriteOptions options) {
  return atomic_write_with(target, text::bytes_of(content), options);
}

}  // namespace fs
