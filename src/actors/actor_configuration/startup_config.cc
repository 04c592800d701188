#include "actor_configuration/startup_config.h"

#include "async/blocking.h"
#include "events/log.h"
#include "managed_policy/policy_file.h"
#include "settings_manager/local_policy.h"
#include "vayl_storage/config_file.h"

namespace actor_configuration {

using settings_manager::MdmConfig;

async::Task<std::optional<MdmConfig>> get_org_and_config_for_daemon_startup() {
  auto stored = co_await async::blocking(vayl_storage::read_config_file);
  auto name = stored ? stored->config_name() : std::nullopt;
  // An only configuration has no name to choose it by. If the file has got a list since then,
  // asking for the only one would leave the Mac without a policy.
  if (!name || !std::holds_alternative<settings::NamedConfig>(*name)) co_return std::nullopt;

  auto policy = co_await settings_manager::read_policy_file(managed_policy::get_mdm_path());
  if (!policy || !*policy || (**policy).empty()) {
    LOG_ERROR("Failed to read local MDM policy")
        .with("err", policy ? error::Error("there is none") : policy.error());
    // The user's choice holds again when the file comes back, or its mistake is corrected.
    co_return stored->organization().transform(
        [&](const auto& organization) { return MdmConfig(*name, organization); });
  }
  for (const MdmConfig& offered : managed_policy::enumerate_mdm_configs(**policy)) {
    if (offered.first == *name) co_return offered;
  }
  co_return std::nullopt;
}

}  // namespace actor_configuration
