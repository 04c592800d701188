#pragma once

#include <variant>

#include "identifiers/identifiers.h"
#include "secret/secret.h"

namespace api_session {

// The identity that is sent beside the token.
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
