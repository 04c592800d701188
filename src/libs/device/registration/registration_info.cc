/*
 * Builds the description of a registration for clients and writes it as JSON or as text.
 * Registration::to_registration_info copies most values from the config and the public key from
 * the secrets, and uses the helpers for what must be derived. Besides the registration itself, the
 * result depends on the virtual network that the caller passes in and on whether a policy file
 * exists at that moment.
 */
#include "registration/registration_info.h"

#include <fmt/format.h>

#include <filesystem>

#include "managed_policy/policy_file.h"
#include "record/describe.h"
#include "registration/registration.h"
#include "text/format.h"
#include "text/hex.h"

namespace registration {

DESCRIBE_RECORD(RegistrationVirtualNetwork) {
  record.field("id", id);
  record.field("name", name);
  record.field("comment", comment);
  record.field("is_default", is_default);
}

DESCRIBE_RECORD(RegistrationInfo) {
  record.field("id", id);
  record.field("device_id", device_id);
  record.field("public_key", public_key);
  record.field("managed", managed);
  record.field("account", account);
  record.field("alternate_networks", alternate_networks);
  record.field("virtual_networks", virtual_networks).or_default();
  record.field("virtual_network_in_use", virtual_network_in_use);
}

// The key is written in hex here, so the bytes 97 and 98 give 6162, while JSON lists them as
// numbers.
std::string RegistrationInfo::to_text() const {
  return fmt::format(
      "ID: {}\nDevice ID: {}\nPublic Key: {}\nManaged: {}\n"
      "Account: {};Alternate networks: {};Virtual networks: {};Virtual network in use: {};",
      id, device_id, text::to_hex(public_key), managed, record::to_debug(account),
      record::to_debug(alternate_networks), record::to_debug(virtual_networks),
      record::to_debug(virtual_network_in_use));
}

namespace {

// With an error code the check does not throw: a path that is missing or cannot be examined counts
// as no policy, and so does a directory.
bool has_managed_policy() {
  std::error_code ignored;
  return std::filesystem::is_regular_file(managed_policy::get_mdm_path(), ignored);
}

// The physical device is known only for a multi-user installation that has stored its id.
// Otherwise the UUID of the registration stands in for it.
identifiers::PhysicalDeviceId device_of(const RegistrationConfig& config) {
  auto* user = std::get_if<MultiUser>(&config.device_identifiers);
  if (user && user->physical_device_id) return *user->physical_device_id;
  return {config.registration_id.uuid()};
}

// Follows the order of the allowed ids. An id without details still gets an entry, with the id as
// its name and no comment.
std::vector<RegistrationVirtualNetwork> list(const settings::PolicyVirtualNetworks& networks) {
  std::vector<RegistrationVirtualNetwork> list;
  for (const auto& id : networks.allowed) {
    auto* known = networks.named(id);
    list.push_back({.id = id.to_text(),
                    .name = known ? known->name : id.to_text(),
                    .comment = known ? known->comment : "",
                    .is_default = id == networks.default_network});
  }
  return list;
}

}  // namespace

RegistrationInfo Registration::to_registration_info(
    std::optional<identifiers::VirtualNetworkId> selected) const {
  RegistrationInfo info{
      .id = config.registration_id,
      .device_id = device_of(config),
      .public_key = secrets.public_key.as_bytes(),
      .managed = config.account.is_managed() || has_managed_policy(),
      .account = config.account,
      .alternate_networks = config.alternate_networks,
  };
  if (const auto& networks = config.virtual_networks) {
    info.virtual_networks = list(*networks);
    // A selection that the policy does not contain is left out rather than reported as in use.
    // Without virtual networks the selection is ignored and the list stays empty.
    if (selected && networks->contains(*selected))
      info.virtual_network_in_use = selected->to_text();
  }
  return info;
}

}  // namespace registration
