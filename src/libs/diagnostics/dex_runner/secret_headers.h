#pragma once

#include <string>

#include "api_session/session_context.h"
#include "async/task.h"
#include "dex/sealed_headers.h"
#include "error/error.h"
#include "hpke/x_wing.h"
#include "http/redacted_headers.h"
#include "uuid/identifier.h"

namespace dex_runner {

// The key pair for which the service seals the headers of one test, for one run of it.
class DexHttpSecrets {
 public:
  explicit DexHttpSecrets(hpke::XWingKey key = hpke::XWingKey::generate()) : key_(std::move(key)) {}

  std::string get_public_key_str() const;  // in Base64
  error::Result<http::RedactedHeaders> get_secret_headers(
      const dex::DexTestEncryptedHeadersResponse& answer, const uuid::Uuid& test_id) const;

 private:
  hpke::XWingKey key_;
};

// Asks the service for the headers of a test's next run.
async::Task<error::Result<http::RedactedHeaders>> fetch_secret_headers(
    api_session::GuildSessionContext session, uuid::Uuid test_id);

}  // namespace dex_runner
