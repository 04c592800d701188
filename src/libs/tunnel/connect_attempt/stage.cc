/*
 * Moves the captive portal state on by one detection at a time, and writes it as text.
 */
#include "connect_attempt/stage.h"

#include "events/log.h"

namespace connect_attempt {

void ConnectAttemptStage::detected_portal() {
  // Asked before the assignment below, which resets the authenticated flag.
  if (has_passed_portal()) LOG_WARN("Detected captive portal again after authentication");
  *this = {DetectedCaptivePortal, kind == DetectedCaptivePortal ? detection_counter + 1 : 1};
}

void ConnectAttemptStage::detected_no_portal() {
  if (kind == DetectedCaptivePortal) {
    // Only the kind changes, so the counter survives: after two sightings it stays 2. The next
    // detection without a portal clears it and sets authenticated.
    kind = CaptivePortalNoLongerDetected;
  } else {
    *this = {.kind = NoCaptivePortalDetected, .authenticated = has_passed_portal()};
  }
}

std::string ConnectAttemptStage::to_debug() const {
  if (kind == FirstRun) return "FirstRun";
  if (kind == NoCaptivePortalDetected)
    return std::string("NoCaptivePortalDetected { authenticated: ") +
           (authenticated ? "true }" : "false }");
  return (kind == DetectedCaptivePortal ? "DetectedCaptivePortal"
                                        : "CaptivePortalNoLongerDetected") +
         (" { detection_counter: " + std::to_string(detection_counter) + " }");
}

}  // namespace connect_attempt
