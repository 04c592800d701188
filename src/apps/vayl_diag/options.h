#pragma once

#include <optional>
#include <string>
#include <variant>

#include "command_line/parse.h"

namespace vayl_diag {

struct Feedback {};

struct CaptivePortal {
  std::uint64_t packet_size = 0;  // bytes that are kept of each packet
  std::uint64_t size_limit_mb = 0;
  std::uint64_t time_limit_sec = 0;
  bool accept_current_ssid = false;
};

// The parsed command line.
struct Options {
  std::string output;  // a directory or a file
  bool has_comment = false;
  std::optional<std::string> comment;  // not set: it is asked for
  bool enable_all_routes = false;
  std::size_t verbose = 0;
  bool no_ansi = false;
  std::variant<std::monostate, Feedback, CaptivePortal> command;

  static command_line::Command command_tree();
  static Options of(const command_line::Invocation& invocation);
};

}  // namespace vayl_diag
