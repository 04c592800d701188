#include "settings/managed_network.h"

namespace settings {

std::string ManagedNetworkProbeCount::to_text() const {
  return limit_ ? std::to_string(*limit_) : "continuous";
}

std::string ManagedNetworkProbeCount::to_debug() const {
  return limit_ ? "Limited(" + std::to_string(*limit_) + ")" : "Continuous";
}

std::expected<ManagedNetworkProbeCount, std::string> ManagedNetworkProbeCount::from_form(
    std::int64_t number) {
  if (number == -1) return ManagedNetworkProbeCount();
  if (!std::in_range<std::uint32_t>(number)) {
    return std::unexpected(std::to_string(number) + " is not -1 (continuous) or a count");
  }
  return ManagedNetworkProbeCount(static_cast<std::uint32_t>(number));
}

}  // namespace settings
