/*
 * Makes files and directories under random names and removes them in their destructors, unless
 * their path has been cleared by keep or a move. Both create functions let the system decide
 * whether a name is free: they try to make it and draw another if it is taken.
 */
#include "fs/temporary_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>

#include "fs/remove.h"
#include "platform/random.h"

namespace fs {

namespace {

// Bounds the search, so that it ends with an error if every name drawn is taken.
constexpr int most_attempts = 65536;

std::string random_name() {
  constexpr std::string_view alphabet =
      "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789";
  std::string name;
  while (name.size() < 6) {
    // Two bytes more than needed, so that a second draw is rare. Byte 247 gives 247 % 62 = 61, the
    // "9"; byte 250 is skipped.
    std::array<std::uint8_t, 8> bytes;
    platform::fill_random(bytes);
    for (std::uint8_t byte : bytes) {
      // The largest multiple of 62 in a byte, so that all characters are equally likely.
      if (byte < 248 && name.size() < 6) name += alphabet[byte % alphabet.size()];
    }
  }
  return name;
}

}  // namespace

Result<TemporaryFile> TemporaryFile::create(const std::string& directory, std::string_view prefix,
                                            std::string_view suffix) {
  for (int attempt = 0; attempt < most_attempts; ++attempt) {
    std::string path = directory + '/';
    path.append(prefix).append(random_name()).append(suffix);
    // O_EXCL checks and creates in one step and also refuses a link at this name, so the file is
    // new.
    int opened = ::open(path.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
    if (opened >= 0) return TemporaryFile(File(platform::Descriptor(opened)), std::move(path));
    // A taken name or an interruption is worth another try; other errors, such as a missing
    // directory, are returned at once.
    if (errno != EEXIST && errno != EINTR) return platform::last_error();
  }
  return std::unexpected(
      error::IoError(error::IoKind::already_exists, "too many temporary files exist"));
}

TemporaryFile::~TemporaryFile() {
  // Removes by name, so a file that was renamed needs keep first, or whatever has the old name by
  // then would go.
  if (!path_.empty()) ::unlink(path_.c_str());
}

Result<TemporaryDirectory> TemporaryDirectory::create(const std::string& directory,
                                                      std::string_view prefix) {
  for (int attempt = 0; attempt < most_attempts; ++attempt) {
    std::string path = directory + '/';
    path.append(prefix).append(random_name());
    // mkdir fails on a name that exists in whatever form, so here too success means a new
    // directory.
    if (::mkdir(path.c_str(), 0700) == 0) return TemporaryDirectory(std::move(path));
    if (errno != EEXIST) return platform::last_error();
  }
  return std::unexpected(
      error::IoError(error::IoKind::already_exists, "too many temporary files exist"));
}

TemporaryDirectory::~TemporaryDirectory() {
  if (!path_.empty()) std::ignore = remove_dir_all_nofollow(path_);
}

}  // namespace fs
