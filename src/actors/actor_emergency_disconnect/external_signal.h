#pragma once

#include <expected>
#include <functional>
#include <string>

#include "async/task.h"
#include "settings/emergency_signals.h"

namespace actor_emergency_disconnect {

struct ExternalEmergencySignalError {
  enum Kind : std::uint8_t {
    RequestError,
    InvalidUrl,
    HttpError,  // another status than success
    InvalidJson,
    NetworkError,
    FingerprintMismatched,
    Timeout,
    Other,
  };
  Kind kind;
  std::string detail = "";  // what stands in the parentheses of its text

  std::string to_text() const;  // NetworkError(FailedToConnect(TcpConnectionFailed(...)))
};

using ExternalSignal = std::expected<bool, ExternalEmergencySignalError>;

// Asks the organisation's server once whether to disconnect. The server is known by the fingerprint
// of its certificate alone, and sees no request before it has shown that.
async::Task<ExternalSignal> check_signal(settings::ExternalEmergencyDisconnectConfiguration signal);

using ExternalSignalChecker = std::function<async::Task<ExternalSignal>(
    settings::ExternalEmergencyDisconnectConfiguration signal)>;

}  // namespace actor_emergency_disconnect
