/*
 * Decides whether a network deserves another attempt, first by HTTPS and then by the portal
 * detections. The result's verdict carries the whole state: its absence means that HTTPS worked,
 * and both methods read only that.
 */
#include "captive_portal/connectivity.h"

#include "captive_portal/checks.h"
#include "captive_portal/detection.h"
#include "events/log.h"
#include "events/span.h"

namespace captive_portal {
namespace {

constexpr const char* log_target = "captive_portal::connectivity";

}  // namespace

bool CaptivePortalConnectivityResult::should_reconnect() const {
  // The second test asks only whether the verdict is free of an error. "No portal" therefore gives
  // true as well, even though HTTPS has failed.
  if (!verdict || *verdict) return true;
  LOG_WARN_TO(log_target,
              "Encountered connectivity error during captive portal connectivity checks")
      .with("detection_error", verdict->error());
  return false;
}

std::string CaptivePortalConnectivityResult::to_debug() const {
  if (!verdict) return "ChecksSuccessful";
  // Stands for any verdict without an error, so this prefix also appears when no portal was found.
  if (*verdict) return "CaptivePortalDetected(" + captive_portal::to_debug(**verdict) + ")";
  return "CaptivePortalDetectionFailed(" + std::string(to_text(verdict->error())) + ")";
}

async::Task<CaptivePortalConnectivityResult> check_connectivity(Config config) {
  SPAN_DEBUG_TO(log_target, span, "check_connectivity");
  CaptivePortalConnectivityResult result;
  if (!co_await have_https(probe_hosts(), Transport::for_config(config)))
    result.verdict = co_await check_captive_portal(std::move(config));
  LOG_DEBUG_TO(log_target, "").with("return", result);
  co_return result;
}

}  // namespace captive_portal
