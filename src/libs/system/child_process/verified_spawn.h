// Running a program as root only if it is the one that was installed.
//
//   auto child = co_await child_process::spawn_verified(program, {"--stop"}, requirement);
//   auto report = co_await child->wait();

#pragma once

#include <expected>
#include <string>
#include <vector>

#include "child_process/supervised.h"
#include "error/error.h"

namespace child_process {

struct VerifiedSpawnError {
  enum class Kind { spawn, code_signature };

  Kind kind;
  error::Error source;

  std::string to_text() const;
};

// Starts the program suspended, with pipes for its input and output, and checks the code that was
// loaded, not what lies at the path. A child that does not meet the requirement (of the form that
// platform/code_signature.h reads) is killed before it has executed one instruction.
async::Task<std::expected<SupervisedChild, VerifiedSpawnError>> spawn_verified(
    std::string program, std::vector<std::string> arguments, std::string requirement);

// The same for a child that was started suspended in another way.
async::Task<std::expected<SupervisedChild, VerifiedSpawnError>> resume_verified(
    async::Child child, std::string requirement);

}  // namespace child_process
