#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>

#include "record/record.h"

namespace settings {

// Milliseconds in place of those that a timeout has normally, and while high timeouts are on.
struct TimeoutOverride {
  std::optional<std::uint64_t> normal;
  std::optional<std::uint64_t> high;
  RECORD(TimeoutOverride);
};

using TimeoutOverrides = std::map<std::string, TimeoutOverride>;  // by the name of the timeout

}  // namespace settings
