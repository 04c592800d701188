#pragma once

#include <expected>
#include <string>
#include <string_view>
#include <variant>

#include "record/record.h"
#include "secret/secret.h"

namespace settings {

// The credentials with which a device enrols as a connector.
struct VaylConnectorToken {
  std::string account_tag;
  std::string tunnel_id;
  secret::Text tunnel_secret;
  RECORD(VaylConnectorToken);

  // Reads the text that administrators hand out, which is the JSON form in Base64.
  static std::expected<VaylConnectorToken, std::string> try_from(const secret::Text& text);
};

// The original text together with its content.
struct ConnectorTokenV1 {
  secret::Text text;
  VaylConnectorToken token;
};

// The older form. Its text is read but never written: REDACTED stands in its place.
struct ConnectorTokenV0 {
  secret::Text text;

  bool operator==(const ConnectorTokenV0&) const = default;
  static const record::Type& record_type();
};

struct VaylConnectorTokenParam : std::variant<ConnectorTokenV1, ConnectorTokenV0> {
  using variant::variant;
  UNION(VaylConnectorTokenParam);

  // A copy for output that may not hold secrets.
  VaylConnectorTokenParam redacted() const;
};

}  // namespace settings
