// Any administrator can switch the packet filter off, so code that relies on it checks
// periodically.

#pragma once

#include <expected>
#include <string>

#include "packet_filter/control.h"

namespace firewall {

struct FirewallWatcherError {
  enum Kind { NoHandleToPf, UnableToDetermineIfPfIsEnabled, UnableToEnablePf };

  Kind kind;
  std::string detail;

  std::string to_text() const;  // UnableToEnablePf("...")
};

// Switches the filter on if it is off, and reports that to the crash reporter: once, until a check
// has found it on. From any thread. Blocks.
std::expected<void, FirewallWatcherError> ensure_firewall_enabled();
std::expected<void, FirewallWatcherError> ensure_firewall_enabled(packet_filter::Control& filter);

}  // namespace firewall
