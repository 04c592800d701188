#pragma once

#include <expected>
#include <string>
#include <string_view>
#include <variant>

#include "record/record.h"
#include "secret/secret.h"

namespace settings {

// What a device needs to enrol as a connector.
struct VaylConnectorToken {
  std::string account_tag;
  std::string tunnel_id;
  secret::Text tunnel_secret;
  RECORD(VaylConnectorToken);

  // Of the text that administrators hand out: Base64 around the JSON form.
  static std::expected<VaylConnectorToken, std::string> try_from(const secret::Text& text);
};

// The text as it was given, with what it says.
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
