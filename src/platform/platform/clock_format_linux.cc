/*
 * Reads a number from a file; anything but 24 or 12, or no file, is no choice.
 */
#include "platform/clock_format.h"

#include <fstream>

#include "platform/paths.h"

namespace platform {

std::optional<bool> has_24_hour_clock() {
  int hours = 0;
  std::ifstream(resolve("/var/db/platform/clock_hours")) >> hours;
  return hours == 24 || hours == 12 ? std::optional(hours == 24) : std::nullopt;
}

}  // namespace platform
