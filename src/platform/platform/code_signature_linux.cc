// Linux programs carry no signature. In its place a file, named by the digest of the program's
// content, holds a line each for identifier and team: it goes with every copy of the program, and
// with no changed one.

#include "platform/code_signature.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <fmt/ranges.h>
#include <openssl/sha.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <vector>

#include "platform/descriptor.h"
#include "platform/launchd.h"
#include "platform/paths.h"

namespace platform {

namespace {

constexpr const char* records = "/var/db/platform/code_signatures";

Result<std::string> record_of(const std::string& program) {
  Descriptor file(open(program.c_str(), O_RDONLY | O_CLOEXEC));
  if (!file) return last_error();
  SHA256_CTX sha;
  SHA256_Init(&sha);
  std::vector<std::uint8_t> buffer(1 << 18);
  while (ssize_t size = read(file.get(), buffer.data(), buffer.size())) {
    if (size < 0) return last_error();
    SHA256_Update(&sha, buffer.data(), size);
  }
  std::uint8_t digest[SHA256_DIGEST_LENGTH];
  SHA256_Final(digest, &sha);
  return fmt::format("{}/{:02x}", resolve(records), fmt::join(digest, ""));
}

struct Signature {
  std::string identifier;
  std::string team;
};

Result<Signature> signature_of(const std::string& program) {
  auto record = record_of(program);
  if (!record) return std::unexpected(record.error());
  std::ifstream lines(*record);
  Signature signature;
  if (!std::getline(lines, signature.identifier) || !std::getline(lines, signature.team)) {
    return std::unexpected(CodeError::not_signed);
  }
  return signature;
}

bool allows(const std::string& wanted, const std::string& signed_as) {
  return wanted.empty() || wanted == signed_as;
}

}  // namespace

Result<> check_file(const std::string& file, const CodeRequirement& requirement) {
  auto signature = signature_of(file);
  if (!signature) return std::unexpected(signature.error());
  if (!allows(requirement.identifier, signature->identifier) ||
      !allows(requirement.team, signature->team)) {
    return std::unexpected(CodeError::requirement_not_met);
  }
  return {};
}

namespace {

// Only root may look at another user's process, so whoever is not asks somebody who is.
Result<> have_process_checked(int process, const CodeRequirement& requirement) {
  auto answer =
      ask_launchd({"check", std::to_string(process), requirement.identifier, requirement.team});
  if (answer && answer->status == 0) return {};
  return std::unexpected(CodeError::requirement_not_met);
}

}  // namespace

Result<> check_process(int process, const CodeRequirement& requirement) {
  // The link leads to the very file that runs, whatever lies at its path by now.
  auto checked = check_file(fmt::format("/proc/{}/exe", process), requirement);
  if (!checked && checked.error() == std::errc::no_such_file_or_directory) {
    return std::unexpected(make_error_code(std::errc::no_such_process));
  }
  if (!checked && checked.error() == std::errc::permission_denied)
    return have_process_checked(process, requirement);
  return checked;
}

// There are no certificates here: the name of the team stands for one.
Result<std::string> signer_thumbprint_of_file(const std::string& file) {
  auto signature = signature_of(file);
  if (!signature) return std::unexpected(signature.error());
  std::uint8_t digest[SHA_DIGEST_LENGTH];
  SHA1(reinterpret_cast<const std::uint8_t*>(signature->team.data()), signature->team.size(),
       digest);
  return fmt::format("{:02x}", fmt::join(digest, ""));
}

Result<std::string> signer_thumbprint_of_process(int process) {
  return signer_thumbprint_of_file(fmt::format("/proc/{}/exe", process));
}

Result<> sign_file(const std::string& file, const std::string& identifier,
                   const std::string& team) {
  if (identifier.empty() || team.empty()) {
    return std::unexpected(make_error_code(std::errc::invalid_argument));
  }
  auto record = record_of(file);
  if (!record) return std::unexpected(record.error());
  std::error_code failure;
  std::filesystem::create_directories(resolve(records), failure);
  if (failure) return std::unexpected(failure);
  std::ofstream signature(*record);
  signature << identifier << '\n' << team << '\n' << std::flush;
  if (!signature) return last_error();
  return {};
}

}  // namespace platform
