/*
 * Describes the stored form of a registration's secrets, works out how the registration was
 * authenticated and puts spare tunnel keys to use. The public and the secret key belong together
 * and are replaced together.
 */
#include "registration/secrets.h"

#include <algorithm>

#include "record/describe.h"

namespace registration {

DESCRIBE_RECORD(Hardware) {
  record.field("key_id", key_id);
  record.field("certificate", certificate);
}

DESCRIBE_UNION(RegistrationPersistence) {
  choice.variant<Hardware>("hardware");
  choice.variant<KeyStoreOnly>("key_store_only");
}

DESCRIBE_RECORD(RegistrationSecrets) {
  record.field("registration_id", registration_id);
  record.field("api_token", api_token);
  record.field("secret_key", secret_key);
  record.field("public_key", public_key);
  record.field("override_codes", override_codes);
  record.field("uninstall_protection_device_secret", uninstall_protection_device_secret);
  record.field("auth_method", stored_auth_method);
  record.field("compliance_environment", compliance_environment).or_default();
  record.field("registration_persistence", registration_persistence).or_default();
  record.field("user_id", user_id).omit_unset();
  record.field("account_id", account_id).omit_unset();
  // Spare keys are stored but do not make two values differ.
  record.field("spare_keys", spare_keys).omit_unset().not_compared();
}

// Without a stored method the kind of the registration id decides: a team's means Access, any
// other Consumer.
RegistrationAuthMethod RegistrationSecrets::auth_method() const {
  if (stored_auth_method) return *stored_auth_method;
  if (registration_id.is_team()) return Access();
  return Consumer();
}

// Does nothing if no spare pair has this public key, so a second call with the same key changes
// nothing unless the pair was there twice.
void RegistrationSecrets::use_spare_keys(const TunnelClientPublicKey& key) {
  auto found = std::ranges::find(spare_keys, key, &TunnelClientKeys::public_key);
  if (found == spare_keys.end()) return;
  public_key = std::move(found->public_key);
  secret_key = std::move(found->secret_key);
  // Comes last, as the pair is moved from through this iterator. The other spare keys stay.
  spare_keys.erase(found);
}

}  // namespace registration
