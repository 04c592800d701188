// Starting other programs.
//
//   auto child = platform::spawn({.program = tool, .output = pipe->writer.get()});
//
// A child gets what it is given and nothing else: no environment, no descriptor beyond its first
// three, no ignored or blocked signal. It leads a process group of its own, whose id is its process
// id. The caller reaps it, also after killing it.

#pragma once

#include <string>
#include <vector>

#include "platform/result.h"

namespace platform {

struct Command {
  std::string program;                   // a path; the search path is not used
  std::vector<std::string> arguments;    // without the program itself
  std::vector<std::string> environment;  // each "NAME=value"
  // The child's descriptors 0, 1 and 2; -1 is the null device.
  int input = -1;
  int output = -1;
  int error = -1;
  std::string directory;  // where it starts; empty: where this process is

  // The process runs the program already, for anyone who looks at it, but executes no instruction
  // of it before resume().
  bool suspended = false;
};

// The child's process id. If the program cannot be loaded, no child is left behind.
Result<int> spawn(const Command& command);

Result<> resume(int child);

// Puts the program in place of this process and returns only the error that prevented it.
std::error_code exec(const std::string& program, const std::vector<std::string>& arguments,
                     const std::vector<std::string>& environment);

}  // namespace platform
