// The owner of the settings and of the registration. It publishes their changes, answers questions
// about them, and makes those changes that must not overlap.
//
// Each subject is a type of its own (subjects.h), which is given the State (state.h) and adds its
// handlers to the inbox: connect_switch.h is the model. One that waits for more than messages also
// gets an arm in the run loop. Handlers run one after the other, each to its end, so what takes
// long is answered later (state_request.h), by a task or by the device API (api_requests.h).

#pragma once

#include "async/channel.h"
#include "async/watch.h"
#include "bus/bus.h"
#include "registration/messages.h"
#include "settings_manager/settings_manager.h"
#include "users/user_session_event.h"

namespace actor_configuration {

// What actors that are created later need from this one.
struct ConfigurationActorInitOutput {
  // Has the configuration and the end of the administrator's override, to read and to follow. Any
  // task may make a change through it that depends on nothing else.
  settings_manager::VaylSettingsManager settings;
  async::WatchReceiver<registration::RegistrationState> registration;
  // The virtual network of the stored registration, if an organisation's. Changes are published as
  // VnetChanged.
  std::optional<registration::VirtualNetworkAnnouncement> vnet_announcement;
};

// Registers the actor, and waits until it has read the stored settings and registration. The daemon
// ends when `sessions` does.
async::Task<error::Result<ConfigurationActorInitOutput>> init(
    bus::Bus* bus, async::Receiver<users::UserSessionEvent> sessions);

}  // namespace actor_configuration
