/*
 * Reads, extends and reduces the set of roots that the system trusts. Reading goes through the
 * platform; changes are made by running the `security` tool on the system keychain, with a time
 * limit. Additions run together and report one error, whereas deletions run one after another and
 * return the certificates that are still trusted. Blocking file work is handed to
 * `async::blocking`, which keeps it off the coroutine's thread.
 */
#include "root_ca/system_store.h"

#include <cstdlib>

#include "async/blocking.h"
#include "async/join.h"
#include "cert_utils/certificate.h"
#include "child_process/command.h"
#include "error/try.h"
#include "events/log.h"
#include "fs/temporary_file.h"
#include "platform/paths.h"
#include "platform/trusted_roots.h"
#include "text/utf8.h"

namespace root_ca {

namespace {

using cert_utils::CertPem;
using enum CustomCertError::Kind;

constexpr const char* target = "root_ca";
constexpr const char* system_keychain = "/Library/Keychains/System.keychain";
constexpr auto tool_time_limit = std::chrono::minutes(2);

async::Task<Result<>> run_security(std::vector<std::string> arguments,
                                   CustomCertError::Kind on_failure) {
  child_process::CommandLine line(
      {.program = platform::resolve("/usr/bin/security"), .arguments = std::move(arguments)});
  auto ran = co_await child_process::run_command_with_timeout(std::move(line), tool_time_limit);
  // A run that hit the time limit fails just like one with a bad exit status. The tool's error
  // output becomes the cause, which `write_to_store` searches later.
  if (ran.outcome == child_process::CommandResult::Outcome::completed && ran.status.success()) {
    co_return {};
  }
  co_return std::unexpected(CustomCertError{on_failure, text::lossy_utf8(ran.error)});
}

Result<fs::TemporaryFile> installation_file(const CertPem& certificate) {
  // The tool takes a path, not text, so the certificate has to be put in a file first.
  const char* directory = std::getenv("TMPDIR");
  auto file = fs::TemporaryFile::create(directory ? directory : "/tmp", "cert-", ".pem");
  if (!file) return std::unexpected(CustomCertError{FailedToCreateTempFile, file.error()});
  auto written = file->file().write_all(certificate.to_text());
  if (!written) return std::unexpected(CustomCertError{InstallFailed, written.error()});
  return *std::move(file);
}

async::Task<Result<>> add_cert_to_store(CertPem certificate) {
  auto file = co_await async::blocking([certificate] { return installation_file(certificate); });
  if (!file) co_return std::unexpected(file.error());
  // `file` stays in this coroutine until the tool has ended, so that the tool can still open the
  // path.
  co_return co_await run_security(
      {"add-trusted-cert", "-d", "-r", "trustRoot", "-k", system_keychain, file->path()},
      InstallFailed);
}

// Tells only whether the deletion worked and logs the reason if not. The SHA-1 fingerprint picks
// out exactly this certificate, where a name could match several; without one nothing is deleted.
async::Task<bool> delete_cert_from_store(CertPem certificate) {
  auto fingerprint = cert_utils::cert_sha1(certificate);
  if (!fingerprint) {
    LOG_ERROR_TO(target, "Failed to get fingerprint")
        .with("err", fingerprint.error())
        .with("cert", certificate);
    co_return false;
  }
  LOG_INFO_TO(target, "Removing cert from trust store").with("fingerprint", *fingerprint);
  auto deleted = co_await run_security({"delete-certificate", "-Z", *fingerprint, system_keychain},
                                       RemovalFailed);
  if (!deleted) {
    LOG_WARN_TO(target, "Failed to delete certificate from keystore")
        .with("fingerprint", *fingerprint)
        .with("err", deleted.error());
  }
  co_return deleted.has_value();
}

std::optional<std::set<CertPem>> read_system_roots() {
  auto pem = platform::trusted_roots();
  if (pem) return CertPem::read_all(*pem);
  LOG_DEBUG_TO(target, "native cert load error (non-fatal)").with("err", pem.error());
  // No value means that the roots are unknown, which differs from an empty set.
  // `delete_from_store` relies on this.
  return std::nullopt;
}

}  // namespace

async::Task<std::optional<std::set<CertPem>>> system_roots() {
  co_return co_await async::blocking(read_system_roots);
}

async::Task<Result<>> write_to_store(std::set<CertPem> certificates) {
  if (certificates.empty()) co_return {};
  LOG_INFO_TO(target, "Installing new root CA certificate").with("total", certificates.size());
  std::vector<async::Task<Result<>>> additions;
  for (const auto& certificate : certificates) additions.push_back(add_cert_to_store(certificate));
  // All additions are waited for, so one failure does not stop the rest.
  auto results = co_await async::join_all(std::move(additions));

  Result<> outcome;
  for (const Result<>& added : results) {
    if (added) continue;
    // Here the tool failed at setting the trust, which is logged but does not fail the
    // installation. The text comes from the tool's error output, so the match depends on its
    // wording.
    if (added.error().source.to_text().contains("SecTrustSettingsSetTrustSettings")) {
      LOG_WARN_TO(target, "Failed to automatically trust certificates installed")
          .with("err", added.error());
    } else if (outcome) {
      // The first other failure is returned and later ones are only logged. Results of a trust
      // refusal followed by `broken` therefore give `broken`.
      outcome = added;
    } else {
      LOG_WARN_TO(target, "Failed to install a further certificate").with("err", added.error());
    }
  }
  co_return outcome;
}

async::Task<std::set<CertPem>> delete_from_store(std::set<CertPem> certificates) {
  std::set<CertPem> left;
  for (const auto& certificate : certificates) {
    if (!co_await delete_cert_from_store(certificate)) left.insert(certificate);
  }
  if (left.empty()) co_return left;
  // The tool also fails for one that somebody else has removed.
  if (auto trusted = co_await system_roots()) {
    std::erase_if(left,
                  [&](const CertPem& certificate) { return !trusted->contains(certificate); });
  }
  co_return left;
}

}  // namespace root_ca
