/*
 * Tests how connector tokens are read, written, shown and reported in errors. encoded() makes
 * Base64 input from plain JSON, and outcome() folds a token or its error into one string, so that
 * both can be compared with expected text. The value 5ecret stands wherever a secret can occur, so
 * a leak is found by searching the output for it.
 */
#include "settings/connector_token.h"

#include <gtest/gtest.h>

#include "record/describe.h"
#include "record/outcome.h"
#include "text/base64.h"
#include "text/bytes.h"
#include "toml/toml.h"

using namespace settings;
using record::rewritten;

namespace {

secret::Text encoded(std::string_view json) {
  return secret::Text(text::to_base64(text::bytes_of(json)));
}

std::string outcome(const secret::Text& text) {
  auto token = VaylConnectorToken::try_from(text);
  return token ? record::to_json(*token) : token.error();
}

TEST(ConnectorToken, IsReadFromWhatAdministratorsHandOut) {
  // The unknown key x and the space after the brace are skipped. The output follows the order of
  // the record's description, not that of the input.
  EXPECT_EQ(outcome(encoded(R"({"s":"5ecret","x":[],"a":"acc","t":"tun"} )")),
            R"({"a":"acc","t":"tun","s":"5ecret"})");
  constexpr std::string_view failed = "The VAYL Connector token could not be parsed. Error: ";
  // The exclamation mark is not in the Base64 alphabet, so this fails before any JSON is read.
  EXPECT_TRUE(outcome(secret::Text("5ecret!")).starts_with(failed));
  EXPECT_EQ(outcome(encoded(R"({"a":"acc","t":"tun"})")),
            std::string(failed) + "missing field `s` at line 1 column 21");
  // A record may also come as an array in field order, but then it must have all three elements.
  EXPECT_EQ(outcome(encoded(R"(["acc","tun"])")),
            std::string(failed) +
                "invalid length 2, expected struct VaylConnectorToken with 3 elements at line 1 "
                "column 13");
}

TEST(ConnectorToken, NeverShowsItsSecrets) {
  constexpr std::string_view v1 = R"({"V1":["5ecret",{"a":"acc","t":"tun","s":"5ecret"}]})";
  // Plain JSON output keeps the secrets of a V1, because the token must survive being stored. Only
  // redacted() and the shown form below hide them.
  EXPECT_EQ(rewritten<VaylConnectorTokenParam>(v1), v1);
  EXPECT_EQ(rewritten<VaylConnectorTokenParam>(R"({"V0":"5ecret"})"), R"({"V0":"REDACTED"})");
  EXPECT_EQ(record::shown<VaylConnectorTokenParam>(v1),
            R"(V1(REDACTED, VaylConnectorToken { account_tag: "acc", tunnel_id: "tun", )"
            "tunnel_secret: REDACTED })");
  EXPECT_EQ(record::shown<VaylConnectorTokenParam>(R"({"V0":"5ecret"})"), "V0(REDACTED)");
  EXPECT_EQ(record::to_json(record::from_json<VaylConnectorTokenParam>(v1)->redacted()),
            R"({"V1":["REDACTED",{"a":"acc","t":"tun","s":"REDACTED"}]})");

  // Nor do errors, wherever a secret was put by mistake.
  for (std::string_view text : {R"("5ecret")", R"({"V1":"5ecret"})", R"({"V1":["a","5ecret"]})",
                                R"({"5ecret":null})", R"({"V0":["5ecret"]})"}) {
    // Each input has a wrong shape, so rewritten() returns the error's text instead of JSON.
    std::string error = rewritten<VaylConnectorTokenParam>(text);
    EXPECT_FALSE(error.contains("5ecret")) << error;
  }
  EXPECT_FALSE(outcome(encoded(R"("5ecret")")).contains("5ecret"));
}

TEST(ConnectorToken, SaysWhatIsMissing) {
  EXPECT_EQ(rewritten<VaylConnectorTokenParam>(R"({"V1":["x"]})"),
            "invalid length 1, expected tuple variant VaylConnectorTokenParam::V1 with 2 elements "
            "at line 1 column 11");
  auto error = record::from_document<VaylConnectorTokenParam>(toml::parse("V1 = ['x']")).error();
  EXPECT_TRUE(error.message.starts_with("expected tuple with length 2")) << error.message;
}

}  // namespace
