// Whether the network is behind a captive portal.

#pragma once

#include <expected>
#include <optional>
#include <string>

#include "async/task.h"
#include "captive_portal/config.h"

namespace captive_portal {

// A portal that was found.
struct Detection {
  // The request that it took for itself. Empty when only the operating system knows of it.
  std::string trigger_url = {};
  std::optional<std::string> redirect_location = {};  // the host to which it sent the probe

  std::string to_debug() const;
};

enum class DetectionError : std::uint8_t { NoDnsConnectivity, BadNetwork, NoHttpsConnectivity };
std::string_view to_text(DetectionError error);

// A portal, none, or why that cannot be told.
using Verdict = std::expected<std::optional<Detection>, DetectionError>;

// Asks the operating system.
async::Task<Verdict> check_captive_portal(Config config);

}  // namespace captive_portal
