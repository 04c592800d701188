#pragma once

#include <expected>
#include <string_view>

#include "registration/secrets.h"

namespace registration {

// Reads secrets that a later version may have stored. Values that only that version knows are left
// out where the service gives them again or where they follow from others.
std::expected<RegistrationSecrets, record::ReadError> read_stored_secrets(std::string_view json);

}  // namespace registration
