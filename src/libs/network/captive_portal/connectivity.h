// Whether a network on which connecting has failed is worth another try.

#pragma once

#include <optional>
#include <string>

#include "async/task.h"
#include "captive_portal/config.h"
#include "captive_portal/verdict.h"

namespace captive_portal {

struct CaptivePortalConnectivityResult {
  std::optional<Verdict> verdict;  // none when HTTPS works, and no detection had to run

  // Whether to try again. Also true behind a portal, because the attempts let its login page
  // through. Logs when the answer is no.
  bool should_reconnect() const;
  // ChecksSuccessful, CaptivePortalDetected(...) or CaptivePortalDetectionFailed(...)
  std::string to_debug() const;
};

// Tries HTTPS, and looks for a portal only when that fails.
async::Task<CaptivePortalConnectivityResult> check_connectivity(Config config);

}  // namespace captive_portal
