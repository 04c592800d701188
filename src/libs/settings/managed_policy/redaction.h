// The managed policy file for diagnostics archives, which support staff read. It may hold two
// credentials, the secret of the service token and the connector token, and others in URLs.

#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "error/error.h"
#include "managed_policy/local_policy_settings.h"

namespace managed_policy {

// The file's own text, with its layout and comments where that is safe, and "REDACTED" in place of
// every credential. Always a text, whatever the file holds.
std::string redact_local_policy_source(std::span<const std::uint8_t> file);

// The same for the tool that lists the system's configuration profiles, which prints what they hold
// as `key = value;`.
std::string redact_profile_listing(std::string_view listing);

// Reads the file's settings. Print them in their form for logs, which hides the credentials.
error::Result<std::vector<LocalPolicySettings>> get_local_policy_for_diag(
    std::span<const std::uint8_t> file);

}  // namespace managed_policy
