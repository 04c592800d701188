// Where the Mac's files lie.
//
//   std::filesystem::path data = platform::resolve("/Library/Application Support/Quorvane");
//
// The environment variable PLATFORM_ROOT names the directory that stands for the Mac's "/"; unset,
// it is "/" itself. A path is resolved once, where it enters the system: where it is written down
// as a literal, or read from a message or a settings file. From there on every path is one that any
// function of the operating system takes, and that is also what this layer takes and returns.

#pragma once

#include <string>

namespace platform {

// Absolute, without symbolic links and without a slash at its end, unless it is "/".
const std::string& root();

// Leaves relative paths as they are, and those that lie under the root already.
std::string resolve(const std::string& path);

// The path as it is written on the Mac, to be shown or sent. Leaves paths outside the root as they
// are.
std::string unresolve(const std::string& path);

}  // namespace platform
