#include <algorithm>
#include <filesystem>
#include <fstream>
#include <string>

#include "platform/paths.h"
#include "power/battery.h"

namespace power {

namespace {

std::string first_word(const std::filesystem::path& path) {
  std::string word;
  std::ifstream(path) >> word;
  return word;
}

std::optional<Battery> read(const std::string& charge, const std::string& state,
                            const std::string& cycles) {
  char* end = nullptr;
  const float percent = std::strtof(charge.c_str(), &end);
  if (end == charge.c_str() || !(percent >= 0)) return std::nullopt;
  Battery battery{.charge = std::min(percent / 100, 1.F),
                  .is_charging = state == "charging" || state == "Charging"};
  // A battery that does not count them says 0.
  if (const unsigned long count = std::strtoul(cycles.c_str(), nullptr, 10); count > 0)
    battery.cycles = static_cast<std::uint32_t>(count);
  return battery;
}

}  // namespace

std::optional<Battery> battery() {
  if (std::ifstream file(platform::resolve("/var/db/platform/battery")); file) {
    std::string charge, state, cycles;
    file >> charge >> state >> cycles;
    return read(charge, state, cycles);
  }
  std::error_code failure;
  std::filesystem::directory_iterator supply("/sys/class/power_supply", failure);
  for (; !failure && supply != std::filesystem::directory_iterator(); supply.increment(failure)) {
    const auto& path = supply->path();
    // The battery of a mouse or a keyboard has the scope "Device".
    if (first_word(path / "type") == "Battery" && first_word(path / "scope") != "Device")
      return read(first_word(path / "capacity"), first_word(path / "status"),
                  first_word(path / "cycle_count"));
  }
  return std::nullopt;
}

}  // namespace power
