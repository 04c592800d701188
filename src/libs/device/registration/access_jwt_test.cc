/*
 * Puts tokens together from JSON text and checks what AccessJwt::parse() makes of them. part()
 * encodes one piece, token() joins the pieces and token_for() fills in the usual claims. outcome()
 * folds success and failure into one string, so that a table of inputs needs one comparison each.
 * The last test captures the log to see that no piece of a token gets into it.
 */
#include "registration/access_jwt.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "events/capture.h"
#include "events/log.h"
#include "text/base64.h"
#include "text/bytes.h"

namespace registration {
namespace {

std::string part(std::string_view text) {
  return text::to_base64(text::bytes_of(text), text::Base64::url);
}
std::string token(std::string_view claims, std::string_view header = R"({"alg":"RS256"})") {
  // The third part cannot be decoded on purpose: parsing must succeed without looking at the
  // signature.
  return part(header) + "." + part(claims) + ".not even Base64";
}
std::string token_for(std::string_view issuer,
                      std::string_view account = "8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77") {
  // The token expired long ago and is not valid until far in the future, and still has to parse.
  // The issuer and account are inserted without escaping, so they must not contain quotes or
  // backslashes.
  return token(R"({"exp":1,"nbf":99999999999,"aud":["x"],"iss":")" + std::string(issuer) +
               R"(","account_id":")" + std::string(account) + R"("})");
}

std::string outcome(std::string_view text) {
  auto jwt = AccessJwt::parse(text);
  return jwt ? jwt->organization.name : jwt.error().to_text();
}

TEST(AccessJwt, NamesItsOrganizationAndAccount) {
  // The capital letter, the further labels and the path must all disappear from the name, but stay
  // in the kept token.
  std::string text = token_for("https://Acme.access.example.com/x");
  auto jwt = AccessJwt::parse(text);
  ASSERT_TRUE(jwt);
  EXPECT_EQ(jwt->organization.name, "acme");
  EXPECT_EQ(jwt->account_id.value.to_text(), "8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77");
  EXPECT_EQ(jwt->jwt.reveal(), text);
  EXPECT_THAT(to_debug(*jwt), testing::StartsWith("AccessJwt { jwt: REDACTED, organization: "));
  EXPECT_EQ(outcome(token_for("https://Acme")), "acme");
}

TEST(AccessJwt, IsNoUseWithoutADomain) {
  // The first three have no scheme and are no URLs, the next two have an IP address for a host,
  // and the last has an empty first label.
  for (std::string_view issuer : {"acme.example.com", "", "/acme", "https://192.0.2.1/",
                                  "https://[2001:db8::1]:443/", "https://.example.com"}) {
    // The account is invalid as well, which shows that the issuer is judged first.
    EXPECT_EQ(outcome(token_for(issuer, "not looked at")),
              "Invalid Organization Field (iss) " + std::string(issuer));
  }
  EXPECT_EQ(outcome(token_for("https://acme.example.com", "me")), "Invalid Account Field me");
}

TEST(AccessJwt, MustHaveItsClaims) {
  // The account id has no hyphens here, a form that is accepted too.
  std::string claims = R"("iss":"https://acme","account_id":"8f14e45fceea467fa2f45e3b1c0d9a77")";
  // Shows that the shared claims are good, so a refusal below comes from what that case changes.
  // It also lets a fraction pass as `exp`.
  ASSERT_EQ(outcome(token("{\"exp\":1.5," + claims + "}")), "acme");
  // In order: `exp` missing, a string, negative; the account missing, a number; claims that are an
  // array; an unlisted and a missing `alg`; empty objects; and texts with empty or too few parts.
  for (const std::string& text : {
           token("{" + claims + "}"),
           token("{\"exp\":\"1\"," + claims + "}"),
           token("{\"exp\":-1," + claims + "}"),
           token(R"({"exp":1,"iss":"https://acme"})"),
           token(R"({"exp":1,"iss":"https://acme","account_id":5})"),
           token("[1]"),
           token("{\"exp\":1," + claims + "}", R"({"alg":"none"})"),
           token("{\"exp\":1," + claims + "}", "{}"),
           part("{}") + "." + part("{}"),
           std::string(".."),
           std::string("."),
           std::string(),
       }) {
    EXPECT_THAT(outcome(text), testing::StartsWith("Invalid JWT, missing claim ")) << text;
  }
}

TEST(AccessJwt, IsNotLogged) {
  events::Capture log;
  std::string text = token_for("https://acme.example.com");
  std::ignore = AccessJwt::parse(text);
  // Without its first character the header no longer decodes, which leads to the warning instead
  // of the debug entry.
  std::ignore = AccessJwt::parse(text.substr(1));
  ASSERT_EQ(log.lines().size(), 2u);
  EXPECT_THAT(log.lines()[0],
              testing::StartsWith(
                  "DEBUG registration::access_jwt: Decoded Access JWT claims=DecodedJwt { header: "
                  "Header { alg: RS256 }, claims: AccessJwtClaims { iss: \"https://acme.example."
                  "com\", account_id: \"8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77\" } } "));
  EXPECT_THAT(log.lines()[1],
              testing::StartsWith("WARN registration::access_jwt: Failed to decode JWT error="));
  for (const std::string& line : log.lines()) {
    // The first piece starts at the second character so that it occurs in both tokens, the whole
    // and the cut one; the other is the start of the encoded claims.
    for (std::string_view secret : {text.substr(1, 10), text.substr(text.find('.') + 1, 10)})
      EXPECT_THAT(line, testing::Not(testing::HasSubstr(secret)));
  }
}

}  // namespace
}  // namespace registration
