/*
 * Decodes connector tokens from Base64 and JSON and describes how they are stored. try_from runs
 * the two decoding steps in order and gives a failure of either the same opening sentence. A
 * stored parameter is a union: V1 keeps the text beside its parsed content, while V0 is written
 * through to_written.
 */
#include "settings/connector_token.h"

#include "record/describe.h"
#include "secret/base64.h"

namespace settings {
namespace {

secret::Text redacted_text() { return secret::Text("REDACTED"); }

// The argument is ignored, so a V0 that is read and written again has lost its text for good.
secret::Text to_written(const ConnectorTokenV0&) { return redacted_text(); }
ConnectorTokenV0 from_written(secret::Text text) { return {.text = std::move(text)}; }

std::unexpected<std::string> not_parsed(std::string_view cause) {
  return std::unexpected("The VAYL Connector token could not be parsed. Error: " +
                         std::string(cause));
}

}  // namespace

DESCRIBE_RECORD(VaylConnectorToken) {
  record.secret();
  record.field("account_tag", account_tag).key("a");
  record.field("tunnel_id", tunnel_id).key("t");
  record.field("tunnel_secret", tunnel_secret).key("s");
}

std::expected<VaylConnectorToken, std::string> VaylConnectorToken::try_from(
    const secret::Text& text) {
  auto json = secret::from_base64(text);
  if (!json) return not_parsed(to_text(json.error()));
  auto token = record::from_json<VaylConnectorToken>(secret::Text(*std::move(json)).reveal());
  if (!token) return not_parsed(token.error().to_text());
  return *std::move(token);
}

const record::Type& ConnectorTokenV0::record_type() {
  return record::written_as<ConnectorTokenV0, to_written, from_written>();
}

DESCRIBE_UNION(VaylConnectorTokenParam) {
  choice.secret();
  choice.variant<ConnectorTokenV1>("V1", &ConnectorTokenV1::text, &ConnectorTokenV1::token)
      .named("V1");
  choice.variant<ConnectorTokenV0>("V0").named("V0");
}

VaylConnectorTokenParam VaylConnectorTokenParam::redacted() const {
  const auto* v1 = std::get_if<ConnectorTokenV1>(this);
  if (!v1) return ConnectorTokenV0{.text = redacted_text()};
  // V1 holds the secret twice, within the encoded text and in the parsed token, so both are
  // replaced. account_tag and tunnel_id stay readable.
  ConnectorTokenV1 copy{.text = redacted_text(), .token = v1->token};
  copy.token.tunnel_secret = redacted_text();
  return copy;
}

}  // namespace settings
