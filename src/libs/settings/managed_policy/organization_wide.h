#pragma once

#include <map>
#include <optional>
#include <string>

#include "managed_policy/mdm_map.h"
#include "settings/compliance_environment.h"

namespace managed_policy {

// What a file with several configurations sets for all of an organisation's. It goes before what
// they say themselves.
struct OrganizationWideLocalPolicySettings {
  std::optional<settings::ComplianceEnvironment> compliance_environment;
  std::optional<bool> hardware_backed_registration;

  using ByOrganization = std::map<std::string, OrganizationWideLocalPolicySettings>;  // lower case
  static ByOrganization map_from_top_level_config(const MdmMap& file);
};

}  // namespace managed_policy
