// What the device API is told about this Mac. What cannot be read is left out.

#pragma once

#include "actor_configuration/state.h"
#include "api_endpoints/new_registration.h"
#include "api_endpoints/registration_upkeep.h"

namespace actor_configuration {

// Collects the description of the device, without its hardware address.
Task<api_endpoints::VaylApiRegistrationPatchPayload> read_device_facts();
// The hardware address of the primary interface for the address's family.
Task<std::optional<std::string>> primary_mac_address(ip::Address source);

// For an enrolment with `organization`, or as a connector. Makes the hardware key if the settings
// ask for one; only that can fail.
Task<Outcome<api_endpoints::RegistrationSetupContext>> build_registration_context(
    const State* state, registration::RegistrationOwner owner,
    std::optional<settings::Organization> organization);

}  // namespace actor_configuration
