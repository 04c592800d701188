/*
 * Holds what clients are told of a registration, as plain values that can be written as JSON or
 * text. It carries the public key but neither the secret key nor the API token.
 */
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "identifiers/identifiers.h"
#include "managed_networks/alternate_network.h"
#include "record/record.h"
#include "registration/account.h"

namespace registration {

struct RegistrationVirtualNetwork {
  std::string id;
  // The id again if the policy gives no details for this network.
  std::string name;
  std::string comment;
  bool is_default = false;
  RECORD(RegistrationVirtualNetwork);
};

// The description of the registration for clients.
struct RegistrationInfo {
  identifiers::RegistrationId id;
  // Equals the UUID of `id` unless a physical device is stored.
  identifiers::PhysicalDeviceId device_id;
  std::vector<std::uint8_t> public_key;
  // True for a managed account or if a policy file exists.
  bool managed = false;
  VaylAccount account;
  std::optional<std::vector<managed_networks::AlternateNetwork>> alternate_networks;
  std::vector<RegistrationVirtualNetwork> virtual_networks;
  std::optional<std::string> virtual_network_in_use;  // its id
  RECORD(RegistrationInfo);

  std::string to_text() const;
};

}  // namespace registration
