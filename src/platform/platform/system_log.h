// The system's own log, for processes that have no log file: the app and its extension.

#pragma once

#include <string_view>

namespace platform {

// From any thread. What cannot be written is lost.
struct SystemLog {
  enum class Level { debug, info, notice, error, fault };

  void write(Level level, std::string_view message) const;
  void info(std::string_view message) const { write(Level::info, message); }
  void error(std::string_view message) const { write(Level::error, message); }

  std::string_view subsystem;
  std::string_view category;
};

}  // namespace platform
