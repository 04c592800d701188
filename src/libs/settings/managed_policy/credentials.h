#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "plist/value.h"

// Helpers of redaction.h.
namespace managed_policy {

inline constexpr std::string_view mask = "REDACTED";

// Puts the mask in place of whatever stands under a credential's key. Returns whether that changed
// anything.
bool redact_credentials(plist::Value& value);

// Collects the texts under such keys.
void collect_credential_values(const plist::Value& value, std::vector<std::string>& texts);

// Masks credentials in a text that is no property list, or not a whole one: what follows the name
// of such a key, up to the next key.
std::string mask_credential_values(std::string_view text);

// Masks runs of 64 and more hexadecimal digits, which may be keys.
std::string mask_hex_secrets(std::string_view text);

void replace_all(std::string& text, std::string_view from, std::string_view to);

}  // namespace managed_policy
