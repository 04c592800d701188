// The hardware-bound key with which a registration can authenticate to the device API.

#pragma once

#include "actor_configuration/state.h"
#include "api_endpoints/new_registration.h"
#include "tpm/tpm_error.h"

namespace actor_configuration {

// Creates a key. The table lists it as orphaned until a registration takes it.
Task<tpm::Result<api_endpoints::PendingHardwareKey>> generate_registration_persistence();
// Makes another certificate signing request for an existing key.
Task<tpm::Result<api_endpoints::PendingHardwareKey>> request_for_key(device_keys::KeyId key_id);

// The certificate that the service has issued, if it belongs to that key.
error::Result<cert_utils::CertPem> validate_server_mtls_cert(
    const std::optional<std::string>& certificate, const std::vector<std::uint8_t>& public_key_der);

// Gives the key to the new registration. Logs its failure.
Task<Outcome<registration::Hardware>> upgrade_registration_persistence(
    api_endpoints::PendingHardwareKey key, std::optional<std::string> certificate,
    identifiers::RegistrationId registration);

}  // namespace actor_configuration
