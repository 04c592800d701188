#pragma once

#include <chrono>

namespace bed {

// The file that tells the Mac's daemon another time (src/testing/mac_clock), with two numbers. A
// daemon that is started once the file is there sees each later change at once.
inline constexpr const char* clock_file = "/var/db/mac_clock";

enum class ClockNumber {
  ahead,  // by how much the Mac's date is ahead of this computer's
  slept,  // as if the Mac had slept for so long, all its sleeps together; its date stays right
};
void write_clock(ClockNumber number, std::chrono::seconds value);

}  // namespace bed
