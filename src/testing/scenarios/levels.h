#pragma once

#include <cstddef>

namespace scenarios {

// What a process takes of the system.
struct Levels {
  std::size_t kilobytes = 0;  // without the pages of files, which the system takes and gives freely
  std::size_t descriptors = 0;
  std::size_t threads = 0;

  // Throws when it has ended.
  static Levels of(int process);
};

// For programs that are started later: what the sanitizer keeps of freed memory, of frames and of
// call stacks would hide a leak.
void limit_what_sanitizer_keeps();

}  // namespace scenarios
