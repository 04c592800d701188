#pragma once

#include "managed_policy/local_policy_settings.h"
#include "managed_policy/mdm_map.h"
#include "managed_policy/organization_wide.h"

namespace managed_policy {

// Reads the settings of one configuration. Never fails: an invalid key is logged and ignored.
LocalPolicySettings settings_of(
    const MdmMap& configuration, const std::optional<UniversalLocalPolicySettings>& universal = {},
    const OrganizationWideLocalPolicySettings::ByOrganization& organization_wide = {});

}  // namespace managed_policy
