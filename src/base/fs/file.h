// Files in directories that other users can write to.
//
// The daemon is root. Whoever may put a symbolic link where it reads or writes could direct it to
// any file, so the functions named nofollow fail with ELOOP when the last component of the path is
// one. Links further up are followed. A pipe in place of a file does not make them wait either.
//
// These functions block; fs/async.h has the same for tasks.

#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "fs/result.h"
#include "platform/descriptor.h"

namespace fs {

inline constexpr std::size_t unlimited = std::size_t{1} << 62;

// An open file; dropping it closes it.
class File {
 public:
  explicit File(platform::Descriptor opened) : descriptor_(std::move(opened)) {}

  Result<std::size_t> read(std::span<std::uint8_t> buffer);  // 0 at the end of the file
  // Fails with file_too_large when there are more than `most` bytes.
  Result<std::vector<std::uint8_t>> read_to_end(std::size_t most = unlimited);
  Result<> write_all(std::span<const std::uint8_t> bytes);
  Result<> write_all(std::string_view bytes);

  int descriptor() const { return descriptor_.get(); }

 private:
  platform::Descriptor descriptor_;
};

Result<File> open_nofollow(const std::string& path);         // never waits for the writer of a pipe
Result<File> create_file_nofollow(const std::string& path);  // empties one that exists
Result<File> open_append_nofollow(const std::string& path);  // creates one that is missing

Result<std::vector<std::uint8_t>> read_nofollow(const std::string& path,
                                                std::size_t most = unlimited);
// Fails with IoKind::invalid_data when the file is not UTF-8.
Result<std::string> read_to_string_nofollow(const std::string& path);

// Returns the number of bytes. A copy that fails half way stays.
Result<std::uint64_t> copy_nofollow(const std::string& from, const std::string& to);

}  // namespace fs
