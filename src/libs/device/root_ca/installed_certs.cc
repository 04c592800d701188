/*
 * Reads back the world-readable list of the account's certificates. A missing file means an empty
 * list; any other read failure is an error.
 */
#include "root_ca/installed_certs.h"

#include "fs/async.h"
#include "paths/paths.h"
#include "text/bytes.h"
#include "text/lines.h"

namespace root_ca {

std::string installed_certs_path() { return paths::app_data_path() + "/installed_cert.pem"; }

async::Task<Result<std::set<cert_utils::CertPem>>> get_installed_certs() {
  auto bytes = co_await fs::async_::read_nofollow(installed_certs_path());
  if (bytes) {
    // Content that holds no certificates gives no error, as only reading the file can fail.
    co_return cert_utils::CertPem::read_all(
        text::with_trailing_newline(text::characters_of(*bytes)));
  }
  if (bytes.error().kind() == error::IoKind::not_found) co_return std::set<cert_utils::CertPem>();
  co_return std::unexpected(
      CustomCertError{CustomCertError::Kind::FailedToReadInstalledCerts, bytes.error()});
}

}  // namespace root_ca
