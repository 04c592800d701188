#pragma once

#include <cstdint>

#include "record/record.h"

namespace settings {

// Which of the service's environments the organisation belongs to.
enum class ComplianceEnvironment : std::uint8_t { FedrampHigh, Normal };
ENUMERATION(ComplianceEnvironment);

}  // namespace settings
