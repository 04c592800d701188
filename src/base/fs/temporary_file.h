// Files that go when they have served.

#pragma once

#include <string>
#include <string_view>
#include <utility>

#include "fs/file.h"

namespace fs {

// A new file with a name that was free, open for reading and writing. Removed when this goes.
class TemporaryFile {
 public:
  // Six random letters and digits stand between `prefix` and `suffix`. Only the owner may open the
  // file, until its mode is changed.
  static Result<TemporaryFile> create(const std::string& directory,
                                      std::string_view prefix = ".tmp",
                                      std::string_view suffix = "");
  TemporaryFile(TemporaryFile&& other) noexcept
      : file_(std::move(other.file_)), path_(std::exchange(other.path_, {})) {}
  TemporaryFile& operator=(TemporaryFile other) noexcept {
    std::swap(file_, other.file_);
    std::swap(path_, other.path_);
    return *this;
  }
  ~TemporaryFile();

  File& file() { return file_; }
  const std::string& path() const { return path_; }

  // The file stays where it is, or has been moved away.
  void keep() { path_.clear(); }

 private:
  TemporaryFile(File file, std::string path) : file_(std::move(file)), path_(std::move(path)) {}

  File file_;
  std::string path_;  // empty when there is nothing to remove
};

// A new directory with a name that was free, for its owner alone. Removed with all in it when this
// goes.
class TemporaryDirectory {
 public:
  static Result<TemporaryDirectory> create(const std::string& directory,
                                           std::string_view prefix = ".tmp");
  TemporaryDirectory(TemporaryDirectory&& other) noexcept : path_(std::exchange(other.path_, {})) {}
  TemporaryDirectory& operator=(TemporaryDirectory other) noexcept {
    std::swap(path_, other.path_);
    return *this;
  }
  ~TemporaryDirectory();

  const std::string& path() const { return path_; }

  // The directory stays where it is.
  void keep() { path_.clear(); }

 private:
  explicit TemporaryDirectory(std::string path) : path_(std::move(path)) {}

  std::string path_;
};

}  // namespace fs
