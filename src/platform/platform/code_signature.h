// Proves which program a process runs: who signed it, and that nobody has changed it since.
//
//   auto updater = platform::parse_requirement(
//       R"(anchor apple generic and identifier "a.b" and certificate leaf[subject.OU] = "TEAM")");
//   if (!platform::check_process(peer->process, *updater)) refuse();

#pragma once

#include <string>
#include <string_view>

#include "platform/result.h"

namespace platform {

enum class CodeError { unknown_requirement = 1, not_signed, requirement_not_met };
std::error_code make_error_code(CodeError error);

// The identifier and the team that a signature must have; an empty text allows any.
struct CodeRequirement {
  std::string identifier;
  std::string team;
};

// Understands the three clauses of the example, each at most once, joined by "and".
Result<CodeRequirement> parse_requirement(std::string_view text);

// Reads the whole program, so it blocks. std::errc::no_such_process when the process has gone.
[[nodiscard]] Result<> check_process(int process, const CodeRequirement& requirement);
[[nodiscard]] Result<> check_file(const std::string& file, const CodeRequirement& requirement);

// The SHA-1 of the certificate that signed the code, in lower-case hexadecimal digits, if the
// signature is whole and its signer trusted. Blocks.
Result<std::string> signer_thumbprint_of_process(int process);
Result<std::string> signer_thumbprint_of_file(const std::string& file);

// The last step of installing a program.
Result<> sign_file(const std::string& file, const std::string& identifier, const std::string& team);

}  // namespace platform

template <>
struct std::is_error_code_enum<platform::CodeError> : std::true_type {};
