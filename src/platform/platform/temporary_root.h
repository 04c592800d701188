// For tests: a root of their own.

#pragma once

#include <string>

namespace platform {

// While it lives, this process and the programs that it starts have a new, empty directory as their
// root. Declare it before anything that runs on other threads and asks for paths.
class TemporaryRoot {
 public:
  TemporaryRoot();
  TemporaryRoot(const TemporaryRoot&) = delete;
  ~TemporaryRoot();

 private:
  std::string directory_;
  const std::string* outer_;
};

}  // namespace platform
