#pragma once

#include "managed_policy/local_policy_settings.h"
#include "managed_policy/mdm_map.h"
#include "managed_policy/organization_wide.h"

namespace managed_policy {

// What one configuration sets. Never fails: a key that cannot be used is logged and sets nothing.
LocalPolicySettings settings_of(
    const MdmMap& configuration, const std::optional<UniversalLocalPolicySettings>& universal = {},
    const OrganizationWideLocalPolicySettings::ByOrganization& organization_wide = {});

}  // namespace managed_policy
