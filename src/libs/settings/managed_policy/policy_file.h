// The managed policy file: a property list with the settings that an organisation's administrators
// give their Macs. It holds one configuration or a list of them.
//
// Reading takes about a tenth of a second for a megabyte of the worst content; tasks call it
// through async::blocking.

#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "error/error.h"
#include "managed_policy/local_policy_settings.h"

namespace managed_policy {

// The path of the file in the data directory if that exists, else of the one that device management
// installs, which may be missing.
std::string get_mdm_path();
std::optional<std::string> mdm_override_file_exists();  // its path
bool mdm_file_exists();  // at get_mdm_path(), whether or not it can be read

// Further configurations are ignored.
inline constexpr std::size_t most_configurations = 100;

// The configurations of a file in their order, each with a `config_name` of its own; perhaps none.
// Fails with an IoError of the kind invalid_data.
error::Result<std::vector<LocalPolicySettings>> get_unique_mdm_configs(
    std::span<const std::uint8_t> file);

// The configuration with this name, or the first. Fails with an IoError of the kind not_found.
error::Result<LocalPolicySettings> load_local_policy(
    std::vector<LocalPolicySettings> configurations, const std::optional<settings::Config>& name);

// The configurations that users can choose from, which are those with an organisation.
std::vector<std::pair<settings::Config, settings::Organization>> enumerate_mdm_configs(
    const std::vector<LocalPolicySettings>& configurations);

}  // namespace managed_policy
