// Reading the managed policy file for its layer.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "async/task.h"
#include "error/error.h"
#include "managed_policy/local_policy_settings.h"

namespace settings_manager {

// Larger policy files are refused: everybody's settings wait for the reader.
inline constexpr std::size_t largest_policy_file = 16 << 20;

// The configurations of the file; none when there is no file. Logs what it cannot parse.
async::Task<error::Result<std::optional<std::vector<managed_policy::LocalPolicySettings>>>>
read_policy_file(std::string path);

// The configuration with this name, or the first. Logs its failure.
error::Result<managed_policy::LocalPolicySettings> parse_local_policy(
    std::vector<managed_policy::LocalPolicySettings> configurations,
    const std::optional<settings::Config>& name);
// None when there is no file.
async::Task<error::Result<std::optional<managed_policy::LocalPolicySettings>>> read_local_policy(
    std::string path, std::optional<settings::Config> name);

}  // namespace settings_manager
