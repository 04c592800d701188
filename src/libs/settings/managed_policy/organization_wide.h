#pragma once

#include <map>
#include <optional>
#include <string>

#include "managed_policy/mdm_map.h"
#include "settings/compliance_environment.h"

namespace managed_policy {

// Settings that a file makes for all configurations of one organisation. They override those of the
// single configurations.
struct OrganizationWideLocalPolicySettings {
  std::optional<settings::ComplianceEnvironment> compliance_environment;
  std::optional<bool> hardware_backed_registration;

  using ByOrganization = std::map<std::string, OrganizationWideLocalPolicySettings>;  // lower case
  static ByOrganization map_from_top_level_config(const MdmMap& file);
};

}  // namespace managed_policy
