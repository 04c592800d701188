#pragma once

#include "command_line/command.h"

namespace command_line {

enum class Shell : std::uint8_t { bash, elvish, fish, powershell, zsh };

// A script that teaches the shell the program's subcommands, options and choices. What is hidden is
// not offered; what follows it is.
std::string completions(const Command& program, Shell shell);

}  // namespace command_line
