#include "settings/non_zero_seconds.h"

namespace settings {

std::expected<NonZeroSeconds, std::string> NonZeroSeconds::from_form(std::uint64_t count) {
  if (count == 0) return std::unexpected("invalid value: integer `0`, expected a nonzero u64");
  NonZeroSeconds seconds;
  seconds.count_ = count;
  return seconds;
}

}  // namespace settings
