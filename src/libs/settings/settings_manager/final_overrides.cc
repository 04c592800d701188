/*
 * Holds the strongest layer of the settings: pauses, LAN access, suppressed policies and emergency
 * disconnects, several of them with an end. next_end() gives the time to wait for, and expired()
 * the update that undoes the override ending then. ConfigHolder feeds that update back into the
 * setters here. widen() turns the state into a layer, in which an admin override goes before an
 * emergency disconnect.
 */
#include "settings_manager/final_overrides.h"

#include <algorithm>

#include "events/log.h"
#include "record/describe.h"
#include "settings/optional_global_configuration.h"

namespace settings_manager {

using settings::EndTime;
using settings::LanAllowType;

DESCRIBE_RECORD(FinalOverrides) {
  record.field("admin_override_until", admin_override_until).without_key();
  record.field("unpause_time", unpause_time).without_key();
  record.leave_out(pause_started);
  record.field("operation_mode", operation_mode).without_key();
  record.field("lan_access_time", lan_access_time).without_key();
  record.field("emergency_disconnect", emergency_disconnect);
  record.field("enable_doh_mss_clamp", enable_doh_mss_clamp).without_key();
}

async::ContinuousInstant FinalOverrides::next_end() const {
  // A time that is not set counts as the latest possible instant, so it never wins the minimum.
  auto end = [](EndTime time) {
    return time.is_none() ? async::ContinuousInstant::max() : time.instant();
  };
  return std::min({end(lan_access_time), end(admin_override_until), end(unpause_time)});
}

// Call this once next_end() has been reached. It changes nothing itself; the update must be
// applied. If several end at the same instant, LAN access goes first, then the admin override,
// then the pause, one per call.
LayerUpdate FinalOverrides::expired() const {
  const async::ContinuousInstant end = next_end();
  if (lan_access_time.instant() == end) {
    LOG_INFO("LAN Access expired, reverting.");
    return update::LanAccessOverride{LanAllowType::not_allowed()};
  }
  if (admin_override_until.instant() == end) {
    LOG_INFO("Admin override expired, reverting back.");
    return update::SuppressPolicy{};
  }
  LOG_INFO("Pause expired, unpausing.");
  return update::Pause{};
}

// Clears ended times directly, without an update for each.
void FinalOverrides::check_timers() {
  for (EndTime* time : {&unpause_time, &admin_override_until, &lan_access_time}) {
    if (time->expired()) *time = EndTime();
  }
}

void FinalOverrides::pause(EndTime end) {
  unpause_time = end;
  // The start is kept so that a later change of auto_connect can count the time already paused.
  pause_started = end.is_none() ? std::nullopt : std::optional(async::continuous_now());
}

void FinalOverrides::modify_lan_access(LanAllowType access) {
  switch (access.kind()) {
    case LanAllowType::UntilReconnect:
      lan_access_time = EndTime::indefinitely();
      break;
    case LanAllowType::ForDuration:
      lan_access_time = EndTime::from_form(access.duration());
      break;
    case LanAllowType::NotAllowed:
      lan_access_time = EndTime();
  }
}

void FinalOverrides::set_admin_override_until(EndTime end) {
  LOG_INFO("Enforcing admin override.").with("end_time", end);
  admin_override_until = end;
}

void FinalOverrides::update_emergency_disconnect(
    const settings::EmergencyDisconnectUpdate& update) {
  LOG_INFO("Updating emergency disconnect settings").with("update", update);
  // The old state is kept to tell a real change from a repeated update.
  auto before = emergency_disconnect;
  if (emergency_disconnect) {
    emergency_disconnect->apply_update(update);
  } else {
    emergency_disconnect = settings::EmergencyDisconnect::from(update);
  }
  // A new disconnect cancels the admin override, which would otherwise unlock the switch in
  // widen(). The same update arriving again leaves alone an override granted in the meantime.
  if (emergency_disconnect->disconnect && emergency_disconnect != before) {
    set_admin_override_until(EndTime());
  }
}

void FinalOverrides::adjust_pause_for_auto_connect_change(
    std::optional<std::chrono::nanoseconds> duration) {
  using std::chrono::nanoseconds;
  if (unpause_time.is_none()) return;

  // With no duration, or zero, nothing ends the pause by itself, so it becomes indefinite.
  // pause_started stays, so a later duration still counts from the original start.
  if (!duration || *duration == nanoseconds::zero()) {
    if (unpause_time.is_indefinite()) return;
    if (duration) {
      LOG_INFO("auto_connect changed to 0, pause is now indefinite");
    } else {
      LOG_INFO("auto_connect disabled, pause is now indefinite");
    }
    unpause_time = EndTime::indefinitely();
    return;
  }

  // The new duration counts from the start of the pause. After 10 minutes, a change to 30 leaves
  // 20 more, while a change to 5 ends the pause at once. Without a known start, nothing counts as
  // elapsed and the whole duration is left.
  nanoseconds elapsed =
      pause_started ? async::continuous_now() - *pause_started : nanoseconds::zero();
  if (*duration > elapsed) {
    nanoseconds remaining = *duration - elapsed;
    LOG_INFO("auto_connect changed, adjusting pause timer")
        .with("elapsed", elapsed)
        .with("remaining", remaining);
    // Set directly, because pause() would move the start to now and the next change would count
    // too little.
    unpause_time = EndTime::after(remaining);
  } else {
    LOG_INFO("auto_connect changed, elapsed time exceeds new duration, unpausing")
        .with("elapsed", elapsed)
        .with("new_duration", *duration);
    pause(EndTime());
  }
}

settings::OptionalGlobalConfiguration FinalOverrides::widen(
    const settings::OptionalGlobalConfiguration&) const {
  settings::OptionalGlobalConfiguration layer;
  layer.emergency_disconnect = emergency_disconnect;
  layer.unpause_time = unpause_time;
  layer.lan_access_time = lan_access_time;
  layer.operation_mode = operation_mode;
  layer.enable_doh_mss_clamp = enable_doh_mss_clamp;

  // An admin override unlocks the switch against the policies below, and an emergency disconnect
  // locks it. With neither, switch_locked stays unset and the weaker layers decide.
  if (!admin_override_until.is_none()) {
    layer.switch_locked = false;
  } else if (emergency_disconnect && emergency_disconnect->disconnect) {
    layer.switch_locked = true;
  }
  return layer;
}

}  // namespace settings_manager
