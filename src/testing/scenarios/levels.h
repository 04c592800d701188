#pragma once

#include <cstddef>

namespace scenarios {

// The resources that a process takes of the system.
struct Levels {
  std::size_t kilobytes = 0;  // without the pages of files, which the system takes and gives freely
  std::size_t descriptors = 0;
  std::size_t threads = 0;

  // Throws when it has ended.
  static Levels of(int process);
};

}  // namespace scenarios
