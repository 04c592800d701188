/*
 * Reads stored secrets strictly first, and only after a failure with a description that forgives
 * unreadable values in six optional fields. If that fails too, the caller gets the error of the
 * strict reading.
 */
#include "registration/stored_secrets.h"

#include "record/describe.h"

namespace registration {

namespace {

struct SecretsOfLaterVersion : RegistrationSecrets {
  SecretsOfLaterVersion() = default;
  RECORD(SecretsOfLaterVersion);
};

DESCRIBE_RECORD(SecretsOfLaterVersion) {
  RegistrationSecrets::describe(record);
  record[override_codes].lenient();
  record[uninstall_protection_device_secret].lenient();
  record[stored_auth_method].lenient();
  record[user_id].lenient();
  record[account_id].lenient();
  record[spare_keys].lenient();
}

}  // namespace

std::expected<RegistrationSecrets, record::ReadError> read_stored_secrets(std::string_view json) {
  auto secrets = record::from_json<RegistrationSecrets>(json);
  if (secrets) return secrets;
  // The derived type adds no fields, so moving only its base part loses nothing.
  if (auto readable = record::from_json<SecretsOfLaterVersion>(json)) return *std::move(readable);
  return secrets;
}

}  // namespace registration
