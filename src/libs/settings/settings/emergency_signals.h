#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <vector>

#include "record/record.h"
#include "url/ip_url.h"

namespace json {
class Value;
}

// The sources of emergency disconnects other than the device API.
namespace settings {

struct ExternalEmergencyDisconnectConfiguration {
  url::IpUrl signal_url;
  std::vector<std::uint8_t> certificate_fingerprint;  // of the certificate that must be presented
  std::optional<std::chrono::seconds> polling_interval;  // at least 30 when read
  RECORD(ExternalEmergencyDisconnectConfiguration);

  ip::Address get_signal_ip() const { return signal_url.ip(); }
};

struct LocalEmergencyDisconnectConfiguration {
  bool enabled = false;  // the signal file is watched
  RECORD(LocalEmergencyDisconnectConfiguration);
};

// Reads the object of a managed policy. Invalid keys are logged.
std::optional<ExternalEmergencyDisconnectConfiguration> extract_external_emergency_signal_settings(
    const json::Value& policy);

}  // namespace settings
