#pragma once

#include <chrono>
#include <optional>

#include "settings/emergency_disconnect.h"

namespace actor_emergency_disconnect {

// The last signal of one source.
struct Signal {
  std::optional<std::chrono::nanoseconds> poll_interval;
  timing::DateTime timestamp;
  bool disconnect = false;
  // False when it was restored from a decision that another source had made: the time is that
  // one's.
  bool has_own_time = true;

  bool operator==(const Signal&) const = default;
};

std::string flag_of(const std::optional<Signal>& signal);  // for logs: Some(true), None

// The sources that have spoken.
struct Signals {
  std::optional<Signal> api;
  std::optional<Signal> external;
  std::optional<Signal> local_file;

  bool any_disconnects() const { return !active_sources().empty(); }
  settings::EmergencyDisconnectSources active_sources() const;
  // If one source says disconnect, the device disconnects, whatever the others say.
  settings::EmergencyDisconnectUpdate decide() const;
};

// Until a source says otherwise.
inline constexpr auto default_api_interval = std::chrono::hours(4);

}  // namespace actor_emergency_disconnect
