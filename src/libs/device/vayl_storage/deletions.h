// The deletions that the service has still to carry out, of registrations that this Mac has given
// up. Nobody else could ask for them, so the secrets stay in an item of the keychain until it is
// done. These functions block; what fails is logged. While the keychain does not answer, nothing is
// changed.

#pragma once

#include <vector>

#include "registration/secrets.h"

namespace vayl_storage::deletions {

void add(const registration::RegistrationSecrets& secrets);
void remove(const identifiers::RegistrationId& id);
std::vector<registration::RegistrationSecrets> list();

}  // namespace vayl_storage::deletions
