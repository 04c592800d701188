// Finds out how the device is doing. It asks other actors, the system and its tools, and leaves out
// what none of them tells.

#pragma once

#include "api_uploads/device_state.h"
#include "async/task.h"
#include "load_meter/load_meter.h"
#include "settings/receivers.h"

namespace actor_device_state {

async::Task<machine::SystemLoad> collect_system_load(load_meter::LoadMeter meter);

// What the actor knows without asking.
struct KnownState {
  api_session::GuildSessionContext session;
  settings::SharedConfiguration settings;
  std::optional<api_uploads::TunnelStatsSnapshot> tunnel_stats;
};

async::Task<api_uploads::DeviceStateBuilder> collect_device_state(KnownState known,
                                                                  load_meter::LoadMeter meter);

}  // namespace actor_device_state
