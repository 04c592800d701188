/*
 * Brings the system's trusted roots in line with the account's list. `install` compares three
 * sets: the account's roots, those listed in the managed file, and those that the system trusts
 * now. From these follow the stale roots to delete and the missing ones to add. The managed file
 * is written before the trust store changes, so an interrupted run leaves no added root unlisted.
 * The files for readers come last.
 */
#include "root_ca/account_cert_store.h"

#include "error/try.h"
#include "events/log.h"
#include "fs/async.h"
#include "paths/paths.h"
#include "root_ca/installed_certs.h"
#include "root_ca/pem_files.h"
#include "root_ca/system_store.h"

namespace root_ca {

namespace {

using cert_utils::CertPem;
using enum CustomCertError::Kind;

constexpr const char* target = "root_ca::store";

std::string managed_path() { return paths::app_data_path() + "/trust_store.pem"; }

// A file that was not there counts as removed, which lets an operation be repeated after a partial
// failure.
Result<> gone(const fs::Result<>& removed, CustomCertError::Kind on_failure) {
  if (removed || removed.error().kind() == error::IoKind::not_found) return {};
  return std::unexpected(CustomCertError{on_failure, removed.error()});
}

async::Task<Result<std::set<CertPem>>> get_managed_certs() {
  auto text = co_await fs::async_::read_to_string_nofollow(managed_path());
  if (!text && text.error().kind() == error::IoKind::not_found) co_return std::set<CertPem>();
  if (!text)
    co_return std::unexpected(CustomCertError{FailedToParseSavedCertificate, text.error()});
  auto managed = CertPem::try_read_all(*text);
  if (!managed) co_return std::unexpected(CustomCertError{Pem, managed.error()});
  co_return *std::move(managed);
}

Result<> installed(const fs::Result<>& written) {
  if (written) return {};
  return std::unexpected(CustomCertError{InstallFailed, written.error()});
}

async::Task<Result<>> write_managed_file(AccountCertificates wanted, std::set<CertPem> stale) {
  // The account no longer describes a stale root, so its entry is made from the certificate alone.
  for (const auto& certificate : stale) wanted[certificate].certificate = certificate;
  LOG_TRACE_TO(target, "Writing certs to managed file").with("total", wanted.size());
  if (wanted.empty())
    co_return gone(co_await fs::async_::remove_file_nofollow(managed_path()), RemovalFailed);
  co_return installed(
      co_await fs::async_::atomic_write(managed_path(), format_multiple_cert_for_pem_file(wanted)));
}

async::Task<Result<>> write_to_cached_file(AccountCertificates account) {
  auto folder = paths::app_data_path() + "/installed_certs";
  // The whole folder goes first, as files named after withdrawn certificates would otherwise stay
  // behind.
  CO_TRY(
      gone(co_await fs::async_::remove_dir_all_nofollow(folder), FailedToRemoveInstalledCertDir));
  if (account.empty())
    co_return gone(co_await fs::async_::remove_file_nofollow(installed_certs_path()),
                   RemovalFailed);
  CO_TRY(installed(co_await fs::async_::atomic_write_world_readable(
      installed_certs_path(), format_multiple_cert_for_pem_file(account))));
  // Failures here are only logged, so these copies cannot fail the installation.
  co_await attempt_writing_certs_as_separate_pem_files(folder, account);
  co_return {};
}

}  // namespace

async::Task<Result<>> AccountCertStore::install(
    std::vector<cert_utils::AccountCertificate> certificates) {
  AccountCertificates account;
  // Keyed by certificate: of duplicates the last entry stays.
  for (const auto& entry : certificates) account[entry.certificate] = entry;
  auto managed = co_await get_managed_certs();
  if (!managed) LOG_WARN_TO(target, "Failed to fetch managed certs").with("err", managed.error());
  // If the system's roots cannot be read, all of the account's count as missing and are added.
  auto trusted = (co_await system_roots()).value_or(std::set<CertPem>());

  auto stale = managed.value_or(std::set<CertPem>());
  std::set<CertPem> missing;
  AccountCertificates ours;
  for (const auto& [pem, entry] : account) {
    if (!trusted.contains(pem)) {
      LOG_TRACE_TO(target, "No match found in system store").with("cert", pem);
      missing.insert(pem);
    }
    // The erase must run for each certificate of the account, since what remains in `stale` is
    // deleted below. A root trusted by other means and not listed gets into neither set, so it is
    // never claimed as ours. With `a` listed and trusted and an account of only `b`, `ours`
    // becomes {b} and `stale` {a}.
    if (stale.erase(pem) > 0 || missing.contains(pem)) ours[pem] = entry;
  }

  CO_TRY(co_await write_managed_file(ours, stale));
  LOG_TRACE_TO(target, "Deleting certs from store").with("total", stale.size());
  // Deletion comes before addition, so a withdrawn root goes even when a new one cannot be added.
  const std::set<CertPem> left = co_await delete_from_store(stale);
  // Roots that are still trusted stay listed for the next run. If none could be deleted, the file
  // already says so.
  if (left != stale) CO_TRY(co_await write_managed_file(ours, left));
  LOG_TRACE_TO(target, "Writing certs to store").with("total", missing.size());
  CO_TRY(co_await write_to_store(missing));
  LOG_TRACE_TO(target, "Writing certs to cached file").with("total", account.size());
  CO_TRY(co_await write_to_cached_file(account));
  // Reported only now, so that a failed removal does not hold up the additions or the files.
  if (!left.empty())
    co_return std::unexpected(CustomCertError{RemovalFailed, "the system still trusts it"});
  LOG_DEBUG_TO(target, "Done installing certificate(s)").with("total", certificates.size());
  co_return {};
}

}  // namespace root_ca
