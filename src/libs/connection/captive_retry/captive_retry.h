// Trying to connect again and again, on a network that may have a captive portal.
//
// Beside each attempt runs a detection, for which the firewall is opened a little. An attempt that
// succeeds ends the loop at once. One that fails waits for the verdict:
//
//   verdict         the firewall        clients                    another attempt, after 2 s?
//   a portal        opened for login    reminded every 2 minutes   unless that cannot help
//   no portal       closed again        no longer reminded         only after a timeout
//   none possible   stays               told of a timeout          no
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
  // None: a single attempt, without any detection.
  settings::EndTime until;
  // One that is held already.
  std::optional<firewall::CaptiveLock> captive_lock = {};
  // Is told the stage and the name of the Wi-Fi.
  connect_attempt::ConnectionAttemptContext context = {};
};

using Detect = std::function<async::Task<captive_portal::Verdict>(captive_portal::Config)>;

// `attempt` outlives the task.
async::Task<std::expected<void, CaptivePortalRetryError>> retry_with_captive_portal_until(
    connection_config::SharedConnectionConfig config, connect_attempt::ConnectAttempt* attempt,
    RetryParameters parameters, Detect detect = captive_portal::check_captive_portal);

}  // namespace captive_retry
