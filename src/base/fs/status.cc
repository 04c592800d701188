/*
 * Thin calls on an open file's descriptor, and a bounded read.
 */
#include "fs/status.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include "error/try.h"
#include "text/bytes.h"

namespace fs {

Result<FileStatus> status_of(const File& file) {
  struct stat status = {};
  // Asks the open descriptor, so the answer holds for this file even if its path now leads
  // elsewhere.
  if (::fstat(file.descriptor(), &status) != 0) return platform::last_error();
  return FileStatus{.is_regular = S_ISREG(status.st_mode),
                    .owner = status.st_uid,
                    .size = static_cast<std::uint64_t>(status.st_size)};
}

Result<> set_owner(const File& file, std::uint32_t user) {
  // A group of -1 leaves the group as it is.
  if (::fchown(file.descriptor(), user, static_cast<gid_t>(-1)) != 0) return platform::last_error();
  return {};
}

Result<> seek(File& file, std::uint64_t position) {
  if (::lseek(file.descriptor(), static_cast<off_t>(position), SEEK_SET) < 0)
    return platform::last_error();
  return {};
}

// Grows by at most 64 KiB a step, so a large `most` costs little for a small file. With 100000,
// the buffer is first 65536 bytes long. Short reads go on; only a read of nothing ends it early.
Result<std::string> read_most(File& file, std::uint64_t most) {
  constexpr std::uint64_t chunk = 64 << 10;
  std::string read;
  while (read.size() < most) {
    std::size_t size = read.size();
    read.resize(std::min(most, size + chunk));
    std::size_t more = TRY(file.read(text::writable_bytes_of(std::span(read).subspan(size))));
    read.resize(size + more);
    if (more == 0) break;
  }
  return read;
}

}  // namespace fs
