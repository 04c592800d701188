// For the stand-ins: asking the program that stands for the Mac's launchd (src/stand_ins/launchd).

#pragma once

#include <optional>
#include <string>
#include <vector>

namespace platform {

struct LaunchdAnswer {
  int status = 0;  // an exit status
  std::string text;
};

// Nothing when no such program runs, or it runs no jobs. Blocks.
std::optional<LaunchdAnswer> ask_launchd(const std::vector<std::string>& words);

}  // namespace platform
