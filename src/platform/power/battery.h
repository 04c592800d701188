// The computer's battery.
//
// On Linux it is the first of /sys/class/power_supply, unless /var/db/platform/battery below the
// root says something else in three words: the charge in percent, "charging" or "discharging", and
// the number of cycles or "-".

#pragma once

#include <cstdint>
#include <optional>

namespace power {

struct Battery {
  float charge = 0;  // from 0 to 1
  bool is_charging = false;
  std::optional<std::uint32_t> cycles;
};

std::optional<Battery> battery();  // none without one

}  // namespace power
