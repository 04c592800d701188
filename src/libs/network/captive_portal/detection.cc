#include "captive_portal/detection.h"

namespace captive_portal {

std::string Detection::to_debug() const {
  if (trigger_url.empty()) return "OsDetectedCaptivePortal";
  return "CaptivePortal { trigger_url: \"" + trigger_url + "\", redirect_location: " +
         (redirect_location ? "Some(\"" + *redirect_location + "\")" : "None") + " }";
}

std::string_view to_text(DetectionError error) {
  if (error == DetectionError::NoDnsConnectivity) return "NoDnsConnectivity";
  return error == DetectionError::BadNetwork ? "BadNetwork" : "NoHttpsConnectivity";
}

async::Task<Verdict> check_captive_portal(Config config) {
  if (config.network_info && config.network_info->captive_network) co_return Detection{};
  co_return std::nullopt;
}

}  // namespace captive_portal
