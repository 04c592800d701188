#pragma once

#include "async/time.h"
#include "command_line/parse.h"

namespace vayl_cli {

// The options that stand before the command.
struct GlobalOptions {
  bool listen = false;
  async::Duration ipctimeout{};  // of each request
  std::size_t verbose = 0;
  bool json = false;
  bool no_paginate = false;
  bool no_ansi = false;

  static std::vector<command_line::Argument> arguments();
  static GlobalOptions of(const command_line::Invocation& invocation);
};

}  // namespace vayl_cli
