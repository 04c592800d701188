#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>

#include "record/record.h"
#include "secret/secret.h"

namespace registration {

// The secret behind the codes of seven digits with which an administrator lets a user switch the
// client off. A code belongs to one hour and is good until `seconds` after it.
struct DisableForTimeOverride {
  std::uint32_t seconds = 0;  // only whole hours count
  secret::Text secret;

  // The hours that a valid code still grants: all of them in its own hour, one less in the next.
  std::optional<std::uint32_t> verify(std::uint32_t code) const;
  std::optional<std::uint32_t> verify_at(std::uint32_t code, std::chrono::sys_seconds time) const;

  RECORD(DisableForTimeOverride);
};

struct OverrideCodes {
  DisableForTimeOverride disable_for_time;

  // The code that grants `duration` seconds from now; none grants more than the whole time.
  std::optional<std::string> generate_code(std::uint32_t duration) const;

  RECORD(OverrideCodes);
};

// The secret that protects the client against being uninstalled.
struct UninstallProtectionDeviceSecret {
  DisableForTimeOverride totp;
  RECORD(UninstallProtectionDeviceSecret);
};

}  // namespace registration
