// A registration as the device API describes it, and how that becomes the one that is stored.
//
//   auto pieces = VaylRegistrationResponseSecrets::from_response(response);
//   auto config = TRY(std::move(response).into_registration_config(config_name));
//   auto registration = build_registration(std::move(config), inputs, std::move(pieces));

#pragma once

#include <expected>
#include <optional>
#include <string>
#include <vector>

#include "json/value.h"
#include "registration/registration.h"
#include "settings/version_config.h"

namespace api_endpoints {

struct TunnelConfigurationResponse {
  registration::VaylInterface interface;
  std::vector<registration::VaylServer> peers;
  RECORD(TunnelConfigurationResponse);
};

struct UninstallProtectionPayload {
  cert_utils::PublicKey account_pubkey;
  secret::Text device_secret;
  std::uint32_t device_seconds = 0;
  RECORD(UninstallProtectionPayload);
};

struct RegistrationOverrideCodes {
  registration::DisableForTimeOverride disable_for_time;
  std::optional<UninstallProtectionPayload> uninstall_protection;
  RECORD(RegistrationOverrideCodes);
};

// Issued for a key in the hardware. The text is not checked.
struct MtlsCertificate {
  std::string certificate;
  RECORD(MtlsCertificate);
};

struct ConnectorInterfaces {
  std::vector<ip::Address> ipv4;
  std::vector<ip::Address> ipv6;
  RECORD(ConnectorInterfaces);
};

struct SubnetCidrs {
  std::optional<std::vector<ip::Network>> ipv4;
  std::optional<std::vector<ip::Network>> ipv6;
  RECORD(SubnetCidrs);
};

struct ConnectorConfig {
  ConnectorInterfaces additional_interfaces;
  std::optional<SubnetCidrs> routes;
  bool nat_mode = false;
  RECORD(ConnectorConfig);
};

struct RegistrationConversionError {
  enum class Kind : std::uint8_t { Base64, NoPeers, DeviceId, Unreadable } kind;
  std::string text;

  const std::string& to_text() const { return text; }
};

struct VaylRegistrationResponse {
  std::string id;
  std::string key;  // the device's own public one
  std::optional<identifiers::ApiToken> token;
  TunnelConfigurationResponse config;
  registration::VaylAccount account;
  std::optional<settings::NetworkPolicySettings> policy;
  std::optional<RegistrationOverrideCodes> override_codes;
  std::optional<std::vector<managed_networks::AlternateNetwork>> alternate_networks;
  std::optional<std::vector<dex::DexTestDefinition>> dex_tests;
  std::optional<json::Value> custom_cert_settings;  // only whether it is there counts
  std::optional<std::string> physical_device_id;
  std::optional<std::string> hardware_id;
  bool is_connector = false;
  std::optional<ConnectorConfig> connector;
  std::optional<MtlsCertificate> mtls;
  std::optional<settings::VersionConfig> version_config;
  std::optional<registration::EntraProperties> entra_properties;
  std::optional<registration::RegistrationTunnelKeys> tunnel_key_data;
  // Why only `id`, `key`, `token`, `config`, `mtls` and `tunnel_key_data` could be read, if so.
  std::optional<std::string> fault = {};
  RECORD(VaylRegistrationResponse);

  // For answers to requests that have changed the registration at the service. If the whole cannot
  // be read, this reads only the members that the device cannot do without.
  static VaylRegistrationResponse read_what_counts(const json::Value& result);

  // Changes what a tunnel needs, with the device's own key. False if that is not in the response.
  bool update_tunnel(registration::RegistrationConfig& config) const;

  // `config_name` is the managed configuration that the registration is for.
  std::expected<registration::RegistrationConfig, RegistrationConversionError>
  into_registration_config(std::optional<settings::Config> config_name) &&;
};

// The parts of a response that are stored as secrets.
struct VaylRegistrationResponseSecrets {
  std::optional<registration::OverrideCodes> override_codes;
  std::optional<registration::UninstallProtectionDeviceSecret> uninstall_protection_device_secret;
  std::optional<std::string> mtls_certificate;
  std::optional<identifiers::ApiToken> api_token;

  static VaylRegistrationResponseSecrets from_response(const VaylRegistrationResponse& response);

  // Takes the two secrets for the administrator's codes from the response; a missing one is
  // cleared.
  void apply_override_codes(registration::RegistrationSecrets& secrets) const;
};

// The secrets that the device itself adds to a registration.
struct RegistrationInputs {
  registration::TunnelClientKeys keys;
  registration::RegistrationPersistence registration_persistence;
  std::optional<registration::RegistrationAuthMethod> auth_method;
  std::optional<users::UserId> user_id;
  settings::ComplianceEnvironment compliance_environment = settings::ComplianceEnvironment::Normal;
  // Kept if the response has no token: it is that of the registration whose keys were rotated.
  identifiers::ApiToken api_token = {};
};

registration::Registration build_registration(registration::RegistrationConfig config,
                                              RegistrationInputs inputs,
                                              VaylRegistrationResponseSecrets pieces);

}  // namespace api_endpoints
