#pragma once

#include "actor_configuration/api_requests.h"
#include "registration/messages.h"

namespace actor_configuration {

class KeyRotation;
class Posture;
class VirtualNetworks;

// Where a registration comes into force, is replaced by a newer copy, or is given up: in the store,
// in the state and in the settings, in that order when it comes. One that cannot be stored changes
// nothing.
class ActiveRegistration {
 public:
  using Registration = registration::Registration;

  ActiveRegistration(State& state, ApiRequests& api, KeyRotation& rotation, Posture& posture,
                     VirtualNetworks& virtual_networks, bus::Inbox& inbox);

  // ---- Coming ----

  // One that was put aside. The settings become those of its managed configuration.
  Task<IpcStatus> apply(Registration registration);
  // One that was just made. That which waits in the place of its organisation is retired.
  Task<IpcStatus> adopt(Registration registration);
  // A new one, or a newer copy. The actors hear of it only if it differs in what they care about.
  Task<IpcStatus> replace(Registration registration);
  // What the device API says of the one in force. Keys that are not ours are rotated instead.
  Task<IpcStatus> replace_with_updated(Registration registration);
  // Back into the active slot of the store, for the one in force that was put aside in vain.
  Task<> restore(SharedRegistration registration) const;
  Task<> update_config_name(settings::Config name);

  // ---- Waiting for a switch. An organisation has one place for that. ----

  // Moves its secrets there, out of the active slot of the store. False when the next to come into
  // that slot would overwrite them.
  Task<bool> put_aside(SharedRegistration registration) const;
  // Whether this one or another is listed as waiting in the place of its organisation.
  Task<bool> is_place_taken(SharedRegistration registration) const;

  // ---- Going ----

  // Leaves the state and the settings as a new enrolment needs them. The store keeps what it has.
  Task<> force_new_registration(registration::RegistrationInvalidatedReason reason);
  // The service no longer accepts it. The settings go on with `config`.
  Task<> handle_invalidated(registration::RegistrationSecrets secrets,
                            std::optional<settings::Config> config,
                            registration::RegistrationInvalidatedReason reason);
  // Has the device API delete it, and forgets its hardware key and its virtual network. The state
  // and the store are the caller's to clear.
  Task<> retire(registration::RegistrationSecrets secrets);
  // The certificates by which the mode that only reports posture is known, if that is the mode.
  Task<> delete_mtls_identities() const;

 private:
  Task<> on_invalidated(registration::DetectedInvalidatedRegistration command);
  Task<bool> store(Registration registration) const;
  Task<> clear_organization_slot(SharedRegistration registration) const;

  State& state_;
  ApiRequests& api_;
  KeyRotation& rotation_;
  Posture& posture_;
  VirtualNetworks& virtual_networks_;
};

// A copy that the next attempt to connect has fetched again.
SharedRegistration due_for_refresh(registration::Registration registration);

}  // namespace actor_configuration
