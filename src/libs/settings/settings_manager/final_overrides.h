#pragma once

#include <chrono>
#include <optional>

#include "async/continuous_time.h"
#include "async/time.h"
#include "record/record.h"
#include "settings/emergency_disconnect.h"
#include "settings/end_time.h"
#include "settings/local_network.h"
#include "settings/operation_mode.h"
#include "settings_manager/layer_update.h"

namespace settings {
struct OptionalGlobalConfiguration;
}

namespace settings_manager {

// The strongest layer, which overrides every other setting. Only the emergency disconnect is stored
// in a file and survives the process.
//
// The owner of this record sleeps until next_end() and then applies the update that expired()
// returns.
struct FinalOverrides {
  settings::EndTime admin_override_until;  // the user may switch although the switch is locked
  settings::EndTime unpause_time;
  std::optional<async::ContinuousInstant>
      pause_started;  // stays when only the end of the pause is moved
  std::optional<settings::OperationMode> operation_mode;
  settings::EndTime lan_access_time;
  std::optional<settings::EmergencyDisconnect> emergency_disconnect;
  std::optional<bool> enable_doh_mss_clamp;
  RECORD(FinalOverrides);

  async::ContinuousInstant next_end() const;  // the last one there is when nothing is timed
  LayerUpdate expired() const;                // called when next_end() has come
  // Removes all overrides whose time has passed.
  void check_timers();

  void pause(settings::EndTime end);
  void modify_lan_access(settings::LanAllowType access);
  void set_admin_override_until(settings::EndTime end);
  // A new or changed order to disconnect ends the administrator's override.
  void update_emergency_disconnect(const settings::EmergencyDisconnectUpdate& update);
  // A pause lasts as long as `auto_connect` says, from its start; without a duration, until the
  // user ends it.
  void adjust_pause_for_auto_connect_change(std::optional<std::chrono::nanoseconds> duration);

  settings::OptionalGlobalConfiguration widen(
      const settings::OptionalGlobalConfiguration& weaker) const;
};

}  // namespace settings_manager
