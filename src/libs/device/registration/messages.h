// The registration on the bus. The configuration actor sends the update and answers the request.

#pragma once

#include <optional>

#include "bus/names.h"
#include "identifiers/identifiers.h"
#include "machine/package_update.h"
#include "registration/registration_state.h"

namespace registration {

struct RegistrationChanged {
  static constexpr auto kind = bus::ActorUpdateName::RegistrationChanged;
  RegistrationState state;
};

// From the managed-deployment actor. The registration stays as it is while an update is installed.
struct PackageUpdateStateChanged {
  static constexpr auto kind = bus::ActorUpdateName::PackageUpdateStateChanged;
  machine::PackageUpdateState state;
};

struct GetRegistrationState {
  static constexpr auto kind = bus::ActorRequest::Config;
  using Answer = RegistrationState;
};

// ---- What has the configuration actor fetch the registration again, or give it up ----

// The service says that it has changed.
struct PullNewRegistrationConfig {
  static constexpr auto kind = bus::ActorUpdateName::PullNewRegistrationConfig;
};

// Within ten seconds; all that come until then make one fetch.
struct ForceFetchRegistration {
  static constexpr auto kind = bus::ActorCommand::Configuration;
};

struct ForceFetchRegistrationImmediate {
  static constexpr auto kind = bus::ActorCommand::Configuration;
};

// The service no longer knows it. Only the active registration is deleted for that.
struct DetectedInvalidatedRegistration {
  static constexpr auto kind = bus::ActorCommand::Configuration;
  identifiers::RegistrationId registration_id;
  RegistrationInvalidatedReason reason{};
};

// From the configuration actor: it has applied the answer to a rotation, or found it superseded.
struct RotateKeysProcessed {
  static constexpr auto kind = bus::ActorCommand::RegistrationVerifier;
  RegistrationState state;
};

// ---- Virtual networks ----

// Into which of its organisation's networks the device connects.
struct VirtualNetworkAnnouncement {
  identifiers::RegistrationId registration_id;
  // Both absent when the policy allows none.
  std::optional<identifiers::VirtualNetworkId> virtual_network;
  std::optional<identifiers::VirtualNetworkId> default_network;
  bool operator==(const VirtualNetworkAnnouncement&) const = default;
};

// It may come before the RegistrationChanged of its registration.
struct VnetChanged {
  static constexpr auto kind = bus::ActorUpdateName::VnetChanged;
  VirtualNetworkAnnouncement announcement;
  std::optional<identifiers::VirtualNetworkId> user_selection;  // if that is why it is sent
};

// Asks for a VnetChanged, which comes if that is the active registration, and an organisation's.
struct VirtualNetworkNeeded {
  static constexpr auto kind = bus::ActorCommand::Configuration;
  identifiers::RegistrationId registration_id;
};

// By the edge. The registration is fetched again, since its policy may have changed.
struct VirtualNetworkRefused {
  static constexpr auto kind = bus::ActorCommand::Configuration;
  identifiers::RegistrationId registration_id;
  identifiers::VirtualNetworkId refused;
};

}  // namespace registration
