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

// From the managed-deployment actor. Freezes the registration while an update is installed.
struct PackageUpdateStateChanged {
  static constexpr auto kind = bus::ActorUpdateName::PackageUpdateStateChanged;
  machine::PackageUpdateState state;
};

// Whether the updater is installing one, also when that takes so long that the registration is free
// again.
struct GetPackageUpdateInProgress {
  static constexpr auto kind = bus::ActorRequest::GetPackageUpdateInProgress;
  using Answer = bool;
};

struct GetRegistrationState {
  static constexpr auto kind = bus::ActorRequest::Config;
  using Answer = RegistrationState;
};

// ---- What has the configuration actor fetch the registration again, or give it up ----

// The service reports that the registration has changed.
struct PullNewRegistrationConfig {
  static constexpr auto kind = bus::ActorUpdateName::PullNewRegistrationConfig;
};

// Fetches the registration within ten seconds. All commands in that time cause only one fetch.
struct ForceFetchRegistration {
  static constexpr auto kind = bus::ActorCommand::Configuration;
};

struct ForceFetchRegistrationImmediate {
  static constexpr auto kind = bus::ActorCommand::Configuration;
};

// The service no longer knows the registration. It is deleted if it is the active one and still has
// the token that was refused, if one was sent.
struct DetectedInvalidatedRegistration {
  static constexpr auto kind = bus::ActorCommand::Configuration;
  identifiers::RegistrationId registration_id;
  RegistrationInvalidatedReason reason{};
  std::optional<identifiers::ApiToken> api_token = {};
};

// From the configuration actor: it has applied the answer to a rotation, or found it superseded.
struct RotateKeysProcessed {
  static constexpr auto kind = bus::ActorCommand::RegistrationVerifier;
  RegistrationState state;
};

// ---- Virtual networks ----

// The organisation's virtual network into which the device connects.
struct VirtualNetworkAnnouncement {
  identifiers::RegistrationId registration_id;
  // Both are empty when the policy allows no virtual network.
  std::optional<identifiers::VirtualNetworkId> virtual_network;
  std::optional<identifiers::VirtualNetworkId> default_network;
  bool operator==(const VirtualNetworkAnnouncement&) const = default;
};

// A VnetChanged may come before the RegistrationChanged of its registration.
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

// The edge has refused the virtual network. The registration is fetched again, since its policy may
// have changed.
struct VirtualNetworkRefused {
  static constexpr auto kind = bus::ActorCommand::Configuration;
  identifiers::RegistrationId registration_id;
  identifiers::VirtualNetworkId refused;
};

}  // namespace registration
