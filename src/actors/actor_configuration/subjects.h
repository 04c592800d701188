/*
 * Builds the parts of the configuration actor and wires them together by reference, all around one
 * shared State and one inbox. Members are constructed from top to bottom, so the order of
 * declaration is the order of dependency: a part may use in its constructor only what stands above
 * it. Parts hold references to their siblings, so a copied or moved Subjects would still point
 * into the old one.
 */
#pragma once

#include "actor_configuration/account_queries.h"
#include "actor_configuration/active_registration.h"
#include "actor_configuration/certificate_renewal.h"
#include "actor_configuration/connect_switch.h"
#include "actor_configuration/deletion.h"
#include "actor_configuration/device_deletions.h"
#include "actor_configuration/device_description.h"
#include "actor_configuration/enrolment.h"
#include "actor_configuration/handshake_times.h"
#include "actor_configuration/key_rotation.h"
#include "actor_configuration/lan_access.h"
#include "actor_configuration/lost_key.h"
#include "actor_configuration/managed_configurations.h"
#include "actor_configuration/posture.h"
#include "actor_configuration/registration_fetch.h"
#include "actor_configuration/settings_sync.h"
#include "actor_configuration/virtual_networks.h"

namespace actor_configuration {

// The parts of the configuration actor, and who calls whom. `active` and `rotation` call each
// other, so `active` is given a part that is constructed after it.
struct Subjects {
  State& state;
  bus::Inbox& inbox;

  ApiRequests api{state};
  DeviceDeletions device_deletions{state, api};
  Posture posture{state, api, inbox};
  VirtualNetworks virtual_networks{state, api, inbox};
  // `rotation` is only a reference to storage here, as its constructor runs next. The constructor
  // of `active` may keep that reference but must not call through it.
  ActiveRegistration active{state, device_deletions, rotation, posture, virtual_networks, inbox};
  KeyRotation rotation{state, api, active, inbox};
  HandshakeTimes handshake_times{state, rotation};
  RegistrationFetch fetch{state, api, active, rotation, inbox};
  DeviceDescription description{state, api, active, inbox};
  CertificateRenewal renewal{state, api, active, inbox};
  LostKey lost_key{state, active};
  Enrolment enrolment{state, api, active, device_deletions, posture, inbox};
  // Needs `enrolment` and `rotation`, and is itself needed by `deletion`, so it cannot move above
  // the first two or below the last.
  SettingsSync sync{state, active, device_deletions, enrolment, rotation};
  Deletion deletion{state, active, device_deletions, enrolment, sync, posture, inbox};
  ManagedConfigurations managed{state, api, active, device_deletions, inbox};
  AccountQueries queries{state, api, virtual_networks, inbox};
  ConnectSwitch connect_switch{state, fetch, inbox};
  LanAccess lan_access{state, inbox};
};

}  // namespace actor_configuration
