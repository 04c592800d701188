// The settings on the bus. The configuration actor sends the updates and answers the requests.

#pragma once

#include <optional>

#include "async/continuous_time.h"
#include "async/time.h"
#include "bus/names.h"
#include "settings/emergency_disconnect.h"
#include "settings/receivers.h"

namespace settings_manager {

struct SettingsChanged {
  static constexpr auto kind = bus::ActorUpdateName::SettingsChanged;
  settings::SharedConfiguration configuration;
};

// An administrator's override code has unlocked the switch until then, or no longer does.
struct AdminOverrideChanged {
  static constexpr auto kind = bus::ActorUpdateName::AdminOverrideChanged;
  std::optional<async::ContinuousInstant> until;
};

// To the configuration actor, which makes a setting of it.
struct EmergencyDisconnectChanged {
  static constexpr auto kind = bus::ActorUpdateName::EmergencyDisconnectChanged;
  settings::EmergencyDisconnectUpdate update;
};

struct GetSettings {
  static constexpr auto kind = bus::ActorRequest::Config;
  using Answer = settings::SharedConfiguration;
};

// When the administrator's override ends, if there is one.
struct GetSuppressionPolicy {
  static constexpr auto kind = bus::ActorRequest::Config;
  using Answer = std::optional<async::ContinuousInstant>;
};

}  // namespace settings_manager
