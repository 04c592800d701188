/*
 * Gets the confidential headers of an HTTP test from the service, sealed with HPKE so that only
 * this run can open them. fetch_secret_headers() creates a key pair, sends its public half with
 * the request and passes the answer to get_secret_headers(), which decodes, opens and parses it.
 * The contents are either headers or a list of errors, and the latter becomes an error here too.
 */
#include "dex_runner/secret_headers.h"

#include "api_client/api_client.h"
#include "api_dex/dex_test_requests.h"
#include "dynamic_timeouts/dynamic_timeouts.h"
#include "error/try.h"
#include "events/log.h"
#include "hpke/receiver.h"
#include "text/base64.h"
#include "text/bytes.h"
#include "text/quote.h"

namespace dex_runner {

namespace {

// The service uses the same text when it seals the headers.
constexpr std::string_view info = "vayl dex http test secret headers v1";

constexpr const char* x_wing_key_type = "2";

// Tells a key of the wrong size apart from all other failures to open the text.
error::Error as_error(hpke::Error failure) {
  std::string context = failure == hpke::Error::EncapsulatedKeySize
                            ? "Failed to deserialize encapsulated key: "
                            : "Failed to decrypt: ";
  return context.append(hpke::to_text(failure));
}

}  // namespace

std::string DexHttpSecrets::get_public_key_str() const {
  return text::to_base64(key_.public_key());
}

error::Result<http::RedactedHeaders> DexHttpSecrets::get_secret_headers(
    const dex::DexTestEncryptedHeadersResponse& answer, const uuid::Uuid& test_id) const {
  auto encapsulated_key =
      TRY(text::from_base64(answer.encapsulated_key), "Failed to decode encapsulated_key");
  auto cipher_text = TRY(text::from_base64(answer.cipher_text), "Failed to decode ciphertext");
  auto aad = TRY(text::from_base64(answer.aad), "Failed to decode aad");
  // Opening succeeds only with the same info and aad that were used for sealing; the aad is
  // authenticated but not encrypted.
  auto plain = hpke::open(
      key_, info, {.encapsulated_key = encapsulated_key, .cipher_text = cipher_text, .aad = aad});
  if (!plain) return std::unexpected(as_error(plain.error()));

  auto result = TRY(record::from_json<dex::DexHeaderResult>(text::characters_of(plain->reveal())),
                    "Failed to parse decrypted DEX headers response");
  if (auto* failed = std::get_if<dex::DexHeaderErrors>(&result)) {
    std::string shown, quoted;
    for (const std::string& error : failed->errors) {
      // Compares addresses, not texts, so a repeat of the first error still gets its comma.
      const char* separator = &error == &failed->errors.front() ? "" : ", ";
      shown += separator + error;
      // Quoting keeps the entries apart in the log even if one contains a comma or a quote.
      quoted += separator + text::quoted(error);
    }
    LOG_WARN_TO("dex", "DEX headers endpoint returned errors for test {}: [{}]", test_id, quoted);
    return std::unexpected("DEX headers endpoint returned errors: " + shown);
  }
  return http::RedactedHeaders{std::get<dex::DexHeaders>(std::move(result)).headers};
}

async::Task<error::Result<http::RedactedHeaders>> fetch_secret_headers(
    api_session::GuildSessionContext session, uuid::Uuid test_id) {
  // Must live until the answer is opened, as the private half exists nowhere else and is not sent.
  DexHttpSecrets secrets;
  auto response = co_await api_client::spawn_and_wait(
      api_dex::DexHttpTestSecretHeadersRequest{
          .gf_session_ctx = std::move(session),
          .test_id = test_id,
          .headers = {{"X-VAYL-Api-Public-Key", secrets.get_public_key_str()},
                      {"X-VAYL-Api-Key-Type", x_wing_key_type}}},
      dynamic_timeouts::get(dynamic_timeouts::TimeoutKind::api_request));
  auto answer = CO_TRY(std::move(response.result), "Failed to fetch secret headers");
  co_return CO_TRY(secrets.get_secret_headers(answer, test_id), "Failed to get secret headers");
}

}  // namespace dex_runner
