// The help, the usage and the version of a program: whole lines, with styles. `path` is the command
// as it is typed, from the program's name on.

#pragma once

#include "command_line/command.h"

namespace command_line {

enum class Length : std::uint8_t { brief, full };  // -h and -V; --help and --version

std::string help(const Command& command, std::string_view path, Length length);
std::string usage(const Command& command, std::string_view path);
std::string version(const Command& program, Length length);

std::string words_of(const std::vector<Choice>& choices);  // full, malware, off

}  // namespace command_line
