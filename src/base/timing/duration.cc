#include "timing/duration.h"

namespace timing {

std::string duration_text(std::chrono::nanoseconds duration) {
  struct Unit {
    std::uint64_t size;
    const char* name;
  };
  constexpr Unit units[] = {{1'000'000'000, "s"}, {1'000'000, "ms"}, {1'000, "µs"}, {1, "ns"}};

  // Unsigned, so that the shortest duration has an opposite.
  auto count = static_cast<std::uint64_t>(duration.count());
  if (duration.count() < 0) count = -count;
  const Unit* unit = units;
  while (count < unit->size && unit->size > 1) ++unit;

  std::string text = duration.count() < 0 ? "-" : "";
  text += std::to_string(count / unit->size);
  if (std::uint64_t rest = count % unit->size; rest != 0) {
    // The 1 in front keeps the zeros at the start of the fraction, and gives way to the point.
    std::string fraction = std::to_string(unit->size + rest);
    fraction[0] = '.';
    text += fraction.substr(0, fraction.find_last_not_of('0') + 1);
  }
  return text + unit->name;
}

}  // namespace timing
