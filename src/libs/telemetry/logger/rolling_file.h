// A log file of limited size. When it is full it becomes FILE.1, that one FILE.2 and so on, the
// oldest is deleted, and FILE begins anew.

#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <string>

#include "logger/line_output.h"
#include "platform/descriptor.h"

namespace logger {

struct RollingLimits {
  std::uint64_t size = 10'485'760;  // the line that reaches it is the file's last
  int rolled_files = 3;
};

// Files hold whole lines: none is split between two files, and what is left of one that a full disk
// or the end of the process cut off is removed, at the latest when the file is next opened.
class RollingFile final : public LineOutput {
 public:
  // Appends to a file that exists. Only its owner can read one that is private.
  static platform::Result<std::unique_ptr<RollingFile>> open(std::string path,
                                                             RollingLimits limits = {},
                                                             bool is_private = false);

  struct Begun;
  // The same for a program that has to run without the file, too: its lines are lost while it
  // cannot be opened, which is tried again with the first line of each minute.
  static Begun begin(std::string path, RollingLimits limits = {}, bool is_private = false);

  void write(const Lines& lines) override;

 private:
  RollingFile(std::string path, RollingLimits limits, bool is_private)
      : path_(std::move(path)), limits_(limits), is_private_(is_private), full_at_(limits.size) {}
  platform::Result<> open_file();
  bool is_open();
  platform::Result<> roll();

  const std::string path_;
  const RollingLimits limits_;
  const bool is_private_;
  platform::Descriptor file_;
  std::uint64_t size_ = 0;
  std::uint64_t full_at_;
  std::chrono::steady_clock::time_point next_attempt_;  // to open a file that is not
};

struct RollingFile::Begun {
  std::unique_ptr<RollingFile> file;
  platform::Result<> opened;
};

}  // namespace logger
