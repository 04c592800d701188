// Under which account of the keychain a registration is kept.

#pragma once

#include "registration/registration.h"
#include "vayl_storage/storage_error.h"

namespace vayl_storage {

RegistrationKind kind_of(const registration::Registration& registration);
std::string user_for_registration(const registration::Registration& registration);
// Fails for MultiUser: this system does not tell who is meant.
Result<std::string> user_for_kind(RegistrationKind kind);

// Makes the user in the secrets agree with the account from which they were read.
void reconcile_user_id(registration::RegistrationSecrets& secrets, const std::string& account,
                       RegistrationKind kind);

}  // namespace vayl_storage
