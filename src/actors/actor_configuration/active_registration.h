#pragma once

#include "actor_configuration/device_deletions.h"
#include "registration/messages.h"

namespace actor_configuration {

class KeyRotation;
class Posture;
class VirtualNetworks;

// Activates a registration, takes newer copies of it, or gives it up. Activation stores the
// registration before it changes the state or takes over the policy, so that one that cannot be
// stored leaves both as they are. A newer copy counts at once, because the service goes by it
// already: if it cannot be stored, that is tried again with pauses that grow.
class ActiveRegistration {
 public:
  using Registration = registration::Registration;

  ActiveRegistration(State& state, DeviceDeletions& device_deletions, KeyRotation& rotation,
                     Posture& posture, VirtualNetworks& virtual_networks, bus::Inbox& inbox);

  // ---- Activating ----

  // Activates a registration that was parked. The settings of its managed configuration come with
  // it.
  Task<IpcStatus> activate_parked(Registration registration);
  // Activates a new enrolment. Deletes a parked registration of the same organisation.
  Task<IpcStatus> activate_new(Registration registration);
  // Returns a copy of the active registration with what the device API has answered.
  std::expected<Registration, api_endpoints::RegistrationConversionError> updated_by(
      api_endpoints::VaylRegistrationResponse response) const;
  // Takes the device API's answer about the active registration. The keys that it names come into
  // force; if the device does not have them, the keys are rotated instead.
  Task<IpcStatus> take_answer(Registration registration);
  // Moves the active registration back into the store's active slot after a switch that failed.
  Task<> restore(SharedRegistration registration);
  Task<> update_config_name(settings::Config name);
  // Puts a changed copy in the place of the active registration. False if it could not be stored.
  Task<bool> update(Registration changed);

  // The event that the run loop waits for: another try to store the registration.
  auto next() {
    return async::on(async::Sleep(next_store_), [this] { return store_again(); });
  }

  // ---- Giving up ----

  // Leaves the state and the settings as a new enrolment needs them. The store keeps what it has.
  Task<> force_new_registration(registration::RegistrationInvalidatedReason reason);
  // Removes the organisation from the user's preferences, unless a policy names one. Without a
  // registration, that preference would only keep the user from enrolling elsewhere.
  Task<> leave_organization() const;
  // Deletes a registration that the service no longer accepts, also because its hardware key is
  // lost or its certificate has expired. The service is not told. The settings continue with
  // `config`.
  Task<> handle_invalidated(registration::RegistrationSecrets secrets,
                            std::optional<settings::Config> config,
                            registration::RegistrationInvalidatedReason reason);
  // Deletes the client certificates of the posture-only mode, if that mode is on.
  Task<> delete_mtls_identities() const;

 private:
  // Puts a new registration, or a newer copy, in the place of the active one. Publishes it only if
  // it differs in what actors use.
  Task<IpcStatus> replace(Registration registration);
  Task<std::optional<registration::RegistrationSecrets>> note_unread(
      SharedRegistration successor) const;
  Task<> on_invalidated(registration::DetectedInvalidatedRegistration command);
  Task<bool> store(Registration registration);
  Task<> store_again();

  State& state_;
  DeviceDeletions& device_deletions_;
  KeyRotation& rotation_;
  Posture& posture_;
  VirtualNetworks& virtual_networks_;
  async::Instant next_store_ = async::never;  // unless all is stored
  backoff::Delays store_pauses_;
};

std::optional<device_keys::KeyId> hardware_key_of(const registration::RegistrationSecrets& secrets);

// Whether the keys were rotated after the service had made this answer. The answer to the rotation
// is newer, and has brought all that this one could.
bool is_outdated(const registration::Registration& updated,
                 const registration::TunnelClientPublicKey& key_when_asked);

// Returns a copy that expires now, so that the next attempt to connect fetches the registration
// again.
SharedRegistration due_for_refresh(registration::Registration registration);

}  // namespace actor_configuration
