// Repeats attempts to connect on a network that may have a captive portal.
//
// A portal detection runs beside each attempt, and the firewall lets its probes through. A
// successful attempt ends the loop immediately. A failed one waits for the detection's verdict:
//
//   verdict         the firewall        clients                    another attempt?
//   a portal        opened for login    reminded every 2 minutes   after 2 s, unless that cannot help
//   no portal       closed again        no longer reminded         only after a timeout
//   none possible   stays               told of a timeout          no
//
// After a timeout the edge may be down for long: these pauses grow from 2 s to a minute, and end
// when the Mac gets another network.
//
// However the loop ends, also by being dropped, the firewall is closed and the reminders stop.

#pragma once

#include <functional>
#include <optional>

#include "captive_portal/detection.h"
#include "connect_attempt/attempt.h"
#include "connect_attempt/context.h"
#include "connection_config/connection_config.h"
#include "firewall/captive_lock.h"
#include "settings/end_time.h"

namespace captive_retry {

enum class CaptivePortalRetryError : std::uint8_t {
  AttemptFailed,  // the attempt has the error
  RetriesTimedOut,
};
std::string_view to_text(CaptivePortalRetryError error);

struct RetryParameters {
  // Empty for a single attempt without a detection.
  settings::EndTime until;
  // A lock that the caller already holds.
  std::optional<firewall::CaptiveLock> captive_lock = {};
  // Given what the attempts find out: their stage, a portal, and the name of the Wi-Fi network.
  connect_attempt::ConnectionAttemptContext context = {};
};

using Detect = std::function<async::Task<captive_portal::Verdict>(captive_portal::Config)>;

// `attempt` outlives the task.
async::Task<std::expected<void, CaptivePortalRetryError>> retry_with_captive_portal_until(
    connection_config::SharedConnectionConfig config, connect_attempt::ConnectAttempt* attempt,
    RetryParameters parameters, Detect detect = captive_portal::check_captive_portal);

}  // namespace captive_retry
