// Running a tool that is found by its name, but never one that somebody has put in its way.

#pragma once

#include <expected>
#include <string>
#include <vector>

#include "async/child.h"

namespace child_process {

struct CommandError {
  enum class Kind {
    not_trusted,    // no such program lies in a trusted location
    search_failed,  // there is no search path
  };

  Kind kind;
  std::string program;
  std::vector<std::string> trusted_locations;

  std::string to_text() const;
};

// The first program of that name on the search path (PATH) whose folder really lies in one of the
// trusted ones, whatever ".." and links say. For root, nobody else may be able to change it either.
// Returns a command without arguments. Blocks.
std::expected<async::Child::Command, CommandError> create_command_from_trusted_locations(
    const std::string& program, const std::vector<std::string>& trusted_locations);

}  // namespace child_process
