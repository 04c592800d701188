#pragma once

#include <string>
#include <utility>

#include "fs/result.h"

namespace fs {

// A new directory that only its owner may enter. Removed with all that is in it when this goes.
class TemporaryDirectory {
 public:
  static Result<TemporaryDirectory> create(const std::string& parent);  // blocks, as its end does
  TemporaryDirectory(TemporaryDirectory&& other) noexcept : path_(std::exchange(other.path_, {})) {}
  TemporaryDirectory& operator=(TemporaryDirectory other) noexcept {
    std::swap(path_, other.path_);
    return *this;
  }
  ~TemporaryDirectory();

  const std::string& path() const { return path_; }

 private:
  explicit TemporaryDirectory(std::string path) : path_(std::move(path)) {}

  std::string path_;  // empty after a move
};

}  // namespace fs
