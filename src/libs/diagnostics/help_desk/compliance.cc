/*
 * Finds whether at least one managed policy configuration asks for the FedRAMP High environment. A
 * missing policy file means no, whereas one that cannot be read or parsed, or that yields no
 * configurations, is an error.
 */
#include "help_desk/compliance.h"

#include <algorithm>

#include "error/try.h"
#include "fs/file.h"
#include "managed_policy/policy_file.h"

namespace help_desk {

namespace {

constexpr std::size_t largest_policy = 8 << 20;

}  // namespace

error::Result<bool> policy_wants_fedramp_high() {
  const auto file = fs::read_nofollow(managed_policy::get_mdm_path(), largest_policy);
  // Must come before TRY(file), which would return this case as an error.
  if (!file && file.error().kind() == error::IoKind::not_found) return false;
  const auto policies = TRY(managed_policy::get_unique_mdm_configs(TRY(file)));
  if (policies.empty()) return std::unexpected(error::Error("no configuration has a display_name"));
  return std::ranges::count(policies, settings::ComplianceEnvironment::FedrampHigh,
                            &managed_policy::LocalPolicySettings::compliance_environment) > 0;
}

}  // namespace help_desk
