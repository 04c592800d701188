/*
 * Runs sequences of detections from a fresh stage and compares the final state and the number of
 * warnings.
 */
#include "connect_attempt/stage.h"

#include <gtest/gtest.h>

#include "events/capture.h"

namespace connect_attempt {
namespace {

TEST(ConnectAttemptStage, FollowsTheDetections) {
  struct Case {
    std::string_view detections;  // P: a portal, -: none
    std::string_view stage;
    std::size_t warnings;
  };
  // In "P--PP" the two misses lead to an authenticated stage. The next P warns and restarts the
  // counter at 1, which also clears the flag, so the last P counts to 2 without a second warning.
  for (auto [detections, expected, warnings] : {
           Case{"PPP", "DetectedCaptivePortal { detection_counter: 3 }", 0},
           {"--", "NoCaptivePortalDetected { authenticated: false }", 0},
           {"-P", "DetectedCaptivePortal { detection_counter: 1 }", 0},
           {"PP-", "CaptivePortalNoLongerDetected { detection_counter: 2 }", 0},
           {"PP-P", "DetectedCaptivePortal { detection_counter: 1 }", 1},
           {"P---", "NoCaptivePortalDetected { authenticated: true }", 0},
           {"P--PP", "DetectedCaptivePortal { detection_counter: 2 }", 1},
       }) {
    // A new capture for each case, so warnings do not add up across cases.
    events::Capture log("connect_attempt");
    ConnectAttemptStage stage;
    for (char found : detections)
      found == 'P' ? stage.detected_portal() : stage.detected_no_portal();
    EXPECT_EQ(stage.to_debug(), expected) << detections;
    EXPECT_EQ(log.lines().size(), warnings) << detections;
  }
}

}  // namespace
}  // namespace connect_attempt
