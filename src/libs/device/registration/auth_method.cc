/*
 * Ties each way of authenticating to its tag in JSON and to a text for people, which is picked by
 * the variant's index.
 */
#include "registration/auth_method.h"

#include <array>

#include "record/describe.h"

namespace registration {

DESCRIBE_RECORD(ServiceToken) {
  record.field("id", id);
  record.field("key", key);
}

DESCRIBE_UNION(RegistrationAuthMethod) {
  choice.tagged_by("type");
  choice.variant<Access>("Access");
  choice.variant<Consumer>("Consumer");
  choice.variant<ServiceToken>("ServiceToken");
  choice.variant<VaylConnectorToken>("VaylConnectorToken");
}

std::string_view RegistrationAuthMethod::to_text() const {
  // Follows the order of the variant's alternatives. The assertion catches a missing text, but not
  // two that are swapped.
  constexpr std::array texts = {"Access", "Consumer", "Service Token", "Vayl Connector Token"};
  static_assert(texts.size() == std::variant_size_v<variant>);
  return texts[index()];
}

}  // namespace registration
