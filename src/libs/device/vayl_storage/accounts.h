// Chooses the keychain account in which a registration is stored.

#pragma once

#include "registration/registration.h"
#include "vayl_storage/storage_error.h"

namespace vayl_storage {

RegistrationKind kind_of(const registration::Registration& registration);
std::string user_for_registration(const registration::Registration& registration);
// Fails for MultiUser, because the user is unknown then.
Result<std::string> user_for_kind(RegistrationKind kind);

// Corrects the user in the secrets to the account from which they were read.
void reconcile_user_id(registration::RegistrationSecrets& secrets, const std::string& account,
                       RegistrationKind kind);

}  // namespace vayl_storage
