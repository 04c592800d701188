#pragma once

#include <cstdint>

#include "record/record.h"

namespace settings {

// Where the value of a setting comes from. Of the layers, each replaces what those before it set:
// Default, ApiDefaults, RegistrationDefaults, UserSet, NetworkPolicy, ConsumerOverrides,
// LocalPolicy, Override.
enum class SettingsSource : std::uint8_t {
  Derived,  // computed from other settings
  NetworkPolicy,
  LocalPolicy,
  ConsumerOverrides,
  UserSet,
  Default,
  RegistrationDefaults,
  ApiDefaults,
  Override,
  NetworkDefaults,
  NotSet,
};
ENUMERATION(SettingsSource);

}  // namespace settings
