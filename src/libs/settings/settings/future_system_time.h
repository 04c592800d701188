#pragma once

#include <optional>
#include <string>

#include "timing/date_time.h"

namespace settings {

// Until when something is switched on. Once the time has passed it counts as not set. So does one
// that is further ahead than anybody may ask for: it was set while the clock was wrong.
struct FutureSystemTime {
  static constexpr std::chrono::days longest{7};

  std::optional<timing::WallTime> time;

  bool enabled() const { return end_time().has_value(); }
  std::optional<timing::WallTime> end_time() const;

  std::string to_debug() const;
  std::optional<timing::WallTime> to_form() const { return time; }
  static FutureSystemTime from_form(std::optional<timing::WallTime> time) { return {time}; }
  bool operator==(const FutureSystemTime&) const = default;
};

}  // namespace settings
