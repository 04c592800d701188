#pragma once

#include <cstdint>
#include <expected>
#include <string>
#include <string_view>

#include "identifiers/identifiers.h"
#include "record/record.h"
#include "secret/secret.h"
#include "settings/organization.h"

namespace registration {

// Why a token cannot be used, with the invalid text.
struct JwtError {
  enum class Kind : std::uint8_t { InvalidAccount, InvalidIss, MissingClaim } kind;
  std::string cause;

  std::string to_text() const;
  bool operator==(const JwtError&) const = default;
};

// The token that the access layer gives to a device of an organisation. The device does not verify
// it, that is for the service to do: it only asks for whom the token is.
struct AccessJwt {
  secret::Text jwt;  // as it came
  settings::Organization organization;
  identifiers::AccountId account_id;

  static std::expected<AccessJwt, JwtError> parse(std::string_view token);

  RECORD(AccessJwt);
};

}  // namespace registration
