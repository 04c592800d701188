#pragma once

#include <atomic>
#include <cstdint>
#include <string>

#include "terminal/console.h"

namespace vayl_diag {

// A line on the standard error that fills. It shows nothing unless that is a terminal.
class ProgressBar {
 public:
  // `shows_bytes` adds how much of how many: "1.5 MiB/3.0 MiB".
  ProgressBar(const terminal::Console& console, std::uint64_t length, bool shows_bytes = false);
  ProgressBar(const ProgressBar&) = delete;
  ~ProgressBar();

  // By any thread, one at a time.
  void advance_to(std::uint64_t position);

 private:
  const terminal::Console& console_;
  const std::uint64_t length_;
  const bool shows_bytes_;
  std::string shown_;
};

}  // namespace vayl_diag
