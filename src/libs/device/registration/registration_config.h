#pragma once

#include <optional>
#include <string>
#include <vector>

#include "cert_utils/keys.h"
#include "dex/dex_test_definition.h"
#include "identifiers/identifiers.h"
#include "ip/network.h"
#include "managed_networks/alternate_network.h"
#include "registration/account.h"
#include "registration/device_identifiers.h"
#include "registration/edge_endpoints.h"
#include "registration/tunnel_keys.h"
#include "secret/redacted.h"
#include "settings/config.h"
#include "settings/network_policy_settings.h"
#include "timing/date_time.h"

namespace registration {

// A device that connects a whole network to the service.
struct VaylConnectorConfig {
  std::vector<ip::Address> additional_interface_ips;
  bool nat_mode = false;
  std::vector<ip::Network> routes;
  RECORD(VaylConnectorConfig);
};

// The addresses of the organisation's identity provider.
struct EntraProperties {
  secret::Redacted<std::string> tenant_id;
  secret::Redacted<std::string> client_id;
  std::vector<std::string> scopes;
  RECORD(EntraProperties);
};

// The public half of a registration, as the device API described it; stored in a file. Two values
// are equal if they differ only in fields to which the daemon need not react.
struct RegistrationConfig {
  TunnelClientPublicKey own_public_key;
  identifiers::RegistrationId registration_id;
  timing::WallTime time_created;
  VaylEndpoint interface;
  std::vector<VaylSocketAddrPair> endpoints;
  std::string public_key;  // of the edge: Base64 for WireGuard, PEM for MASQUE
  VaylAccount account;
  std::optional<settings::NetworkPolicySettings> policy;
  std::optional<settings::PolicyVirtualNetworks> virtual_networks;
  std::optional<cert_utils::PublicKey> uninstall_protection_account_pubkey;
  timing::DateTime valid_until = get_next_refresh_time();
  std::optional<std::vector<managed_networks::AlternateNetwork>> alternate_networks;
  std::optional<std::vector<dex::DexTestDefinition>> dex_tests;
  std::optional<bool> install_root_ca;
  std::optional<settings::Config> stored_config_name;
  RegistrationTunnelKeys tunnel_key_data;
  DeviceIdentifiers device_identifiers;
  std::optional<VaylConnectorConfig> connector_config;
  std::optional<EntraProperties> entra_properties;
  RECORD(RegistrationConfig);

  // Also while the policy lacks settings: the next version, or another policy, may bring them.
  bool needs_refresh() const;
  static timing::DateTime get_next_refresh_time();  // a day from now

  std::optional<settings::Organization> organization() const;
  // The managed configuration for which the registration was made. Only organisations have them.
  std::optional<settings::Config> config_name() const;
};

}  // namespace registration
