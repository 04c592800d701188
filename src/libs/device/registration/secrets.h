#pragma once

#include <optional>
#include <variant>

#include "cert_utils/cert_pem.h"
#include "device_keys/key_id.h"
#include "identifiers/identifiers.h"
#include "registration/auth_method.h"
#include "registration/override_codes.h"
#include "registration/tunnel_keys.h"
#include "settings/compliance_environment.h"
#include "users/users.h"

namespace registration {

// The device proves its identity by a key in its hardware.
struct Hardware {
  device_keys::KeyId key_id;
  cert_utils::CertPem certificate;  // issued for the key
  RECORD(Hardware);
};
struct KeyStoreOnly {};

struct RegistrationPersistence : std::variant<KeyStoreOnly, Hardware> {
  using variant::variant;
  bool is_hardware() const { return std::holds_alternative<Hardware>(*this); }
  UNION(RegistrationPersistence);
};

// The secret half of a registration, kept in the system's key store.
struct RegistrationSecrets {
  identifiers::RegistrationId registration_id;
  identifiers::ApiToken api_token;
  TunnelClientSecretKey secret_key;
  TunnelClientPublicKey public_key;
  std::optional<OverrideCodes> override_codes;
  std::optional<UninstallProtectionDeviceSecret> uninstall_protection_device_secret;
  std::optional<RegistrationAuthMethod> stored_auth_method;  // older versions stored none
  settings::ComplianceEnvironment compliance_environment = settings::ComplianceEnvironment::Normal;
  RegistrationPersistence registration_persistence;
  std::optional<users::UserId> user_id;              // where each user has a registration
  std::optional<identifiers::AccountId> account_id;  // older versions stored none
  // Pairs that the service may have in place of the one above: those of rotations without an
  // answer, the latest last.
  TunnelClientKeyList spare_keys;
  RECORD(RegistrationSecrets);

  // The stored one, or the one that the kind of the registration implies.
  RegistrationAuthMethod auth_method() const;
  // Puts the spare pair with this public key in the place of the tunnel's pair, if there is one.
  void use_spare_keys(const TunnelClientPublicKey& key);
};

}  // namespace registration
