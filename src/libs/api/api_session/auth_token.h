#pragma once

#include <variant>

#include "identifiers/identifiers.h"
#include "secret/secret.h"

namespace api_session {

// Says beside the token whose it is.
struct ExpandedToken {
  identifiers::RegistrationId registration_id;
  identifiers::AccountId account_id;
  identifiers::ApiToken api_token;
};

// What authenticates a request to the device API.
struct AuthToken : std::variant<identifiers::ApiToken, ExpandedToken> {
  using variant::variant;
  secret::Text bearer_token() const;  // the value of the Authorization header
};

}  // namespace api_session
