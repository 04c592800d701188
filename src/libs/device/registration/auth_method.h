#pragma once

#include <string>
#include <variant>

#include "record/record.h"
#include "secret/secret.h"

namespace registration {

struct Access {};    // a login of the organisation
struct Consumer {};  // no organisation
struct ServiceToken {
  std::string id;
  secret::Text key;
  RECORD(ServiceToken);
};
struct VaylConnectorToken {};

// How the device authenticated when it registered.
struct RegistrationAuthMethod : std::variant<Access, Consumer, ServiceToken, VaylConnectorToken> {
  using variant::variant;
  std::string_view to_text() const;  // Service Token
  UNION(RegistrationAuthMethod);
};

}  // namespace registration
