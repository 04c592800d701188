#pragma once

#include <cstdint>
#include <string>

namespace connect_attempt {

// The state of a series of attempts with respect to captive portals. Each detection changes it:
//
//                                     a portal is there          none is
//   FirstRun                          Detected (1)               NoCaptivePortalDetected
//   DetectedCaptivePortal (n)         Detected (n + 1)           CaptivePortalNoLongerDetected (n)
//   CaptivePortalNoLongerDetected     Detected (1), a warning    NoCaptive..., authenticated
//   NoCaptivePortalDetected           Detected (1), a warning    unchanged
//                                     if it was authenticated
struct ConnectAttemptStage {
  enum Kind : std::uint8_t {
    FirstRun,
    DetectedCaptivePortal,
    CaptivePortalNoLongerDetected,
    NoCaptivePortalDetected,
  };

  Kind kind = FirstRun;
  std::uint64_t detection_counter = 0;  // of the second and third
  bool authenticated = false;           // of the last

  void detected_portal();
  void detected_no_portal();
  // A portal that was there and is gone is taken to have let the user pass.
  bool has_passed_portal() const { return kind == CaptivePortalNoLongerDetected || authenticated; }

  std::string to_debug() const;
  bool operator==(const ConnectAttemptStage&) const = default;
};

}  // namespace connect_attempt
