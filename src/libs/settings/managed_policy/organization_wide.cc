/*
 * Reads the top-level organization_configs dictionary into a map from organisation to settings; an
 * entry that is not a dictionary is logged and skipped.
 */
#include "managed_policy/organization_wide.h"

#include "events/log.h"
#include "record/describe.h"
#include "text/ascii.h"

namespace managed_policy {

OrganizationWideLocalPolicySettings::ByOrganization
OrganizationWideLocalPolicySettings::map_from_top_level_config(const MdmMap& file) {
  ByOrganization organizations;
  auto entries = file.get_map_warn("organization_configs");
  if (!entries) return organizations;
  for (const auto& [organization, value] : entries->entries()) {
    const plist::Dictionary* members = value.as_dictionary();
    if (!members) {
      LOG_WARN_TO("vayl_settings::raw_settings::util",
                  "organization_configs couldn't be deserialized")
          .with("organization", organization);
      continue;
    }
    using Environment = settings::ComplianceEnvironment;
    MdmMap map(*members);
    auto environment = map.get_deserialize_warn<Environment>("environment");
    // Also reached when "environment" is present but unreadable: with "none" there and "normal"
    // here, the result is Normal.
    if (!environment) environment = map.get_deserialize_warn<Environment>("compliance_environment");
    // Lower case lets an "Acme" entry apply to a configuration of "ACME". Of keys that differ just
    // in case, the one visited last replaces the others.
    organizations[text::to_lower(organization)] = {
        .compliance_environment = environment,
        .hardware_backed_registration =
            map.get_deserialize_warn<bool>("hardware_backed_registration")};
  }
  return organizations;
}

}  // namespace managed_policy
