// Finds out how the device is doing. It asks other actors, the system and its tools, and leaves out
// what none of them tells.

#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "api_uploads/device_state.h"
#include "async/task.h"
#include "ip/address.h"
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

// Asks the edge, at addresses that stay outside the tunnel, from which address the Mac reaches it.
using FindPublicAddress =
    std::function<async::Task<std::optional<ip::Address>>(std::vector<ip::Address> edge)>;
async::Task<std::optional<ip::Address>> find_public_address(std::vector<ip::Address> edge);

async::Task<api_uploads::DeviceStateBuilder> collect_device_state(KnownState known,
                                                                  load_meter::LoadMeter meter,
                                                                  FindPublicAddress find_address);

}  // namespace actor_device_state
