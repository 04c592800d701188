#include "settings/local_network.h"

#include <algorithm>

#include "record/describe.h"
#include "timing/duration.h"

namespace settings {

std::string LanAllowType::to_text() const {
  switch (kind_) {
    case UntilReconnect:
      return "until reconnect";
    case ForDuration:
      return "for " +
             std::to_string(std::chrono::duration_cast<std::chrono::seconds>(duration_).count()) +
             " seconds";
    case NotAllowed:
      break;
  }
  return "not allowed";
}

std::string LanAllowType::to_debug() const {
  switch (kind_) {
    case UntilReconnect:
      return "UntilReconnect";
    case ForDuration:
      return "ForDuration(" + timing::duration_text(duration_) + ")";
    case NotAllowed:
      break;
  }
  return "NotAllowed";
}

LanAllowType LanAllowMinutes::get() const {
  constexpr std::uint64_t most = 120;
  if (minutes == 0) return LanAllowType::until_reconnect();
  return LanAllowType::for_duration(std::chrono::minutes(std::min(minutes, most)));
}

std::string LanAllowMinutes::to_debug() const {
  return "LanAllowMinutes(" + std::to_string(minutes) + ")";
}

std::uint32_t SubnetSize::get() const { return std::clamp(prefix, 8u, 31u); }

std::string SubnetSize::to_text() const { return "/" + std::to_string(prefix); }

std::string SubnetSize::to_debug() const { return "SubnetSize(" + std::to_string(prefix) + ")"; }

DESCRIBE_RECORD(LanAllowSettings) {
  record.field("minutes", minutes).key("lan_allow_minutes");
  record.field("subnet_size", subnet_size).key("lan_allow_subnet_size").or_default();
}

}  // namespace settings
