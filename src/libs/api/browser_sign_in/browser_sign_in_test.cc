/*
 * Checks the rules by which team names, access hosts, callback links and tokens are accepted or
 * refused. The tests do not depend on each other and need no browser, network or clock: the time
 * is passed in as a value.
 */
#include <gtest/gtest.h>

#include "browser_sign_in/callback.h"
#include "browser_sign_in/team.h"
#include "browser_sign_in/token.h"
#include "text/base64.h"
#include "text/bytes.h"

namespace browser_sign_in {
namespace {

using enum settings::ComplianceEnvironment;

TEST(Team, IsOneLabelOfAHostName) {
  EXPECT_EQ(team_from_text("  Acme-2 "), "acme-2");
  for (const char* typed :
       {"", "evil.example/x", "evil.example", "a/b", "a:b", "a@b", "-a", "a-", "a b", "b\xc3\xbc"})
    EXPECT_EQ(team_from_text(typed), std::nullopt) << typed;
  // This is one letter over the longest label of 63.
  EXPECT_EQ(team_from_text(std::string(64, 'a')), std::nullopt);
}

TEST(Team, OwnsOneHostOfTheAccessLayer) {
  EXPECT_EQ(access_host("acme", FedrampHigh), "acme.fed.access.quorvane.example");
  EXPECT_TRUE(is_access_host("ACME.access.quorvane.example", "acme", Normal));
  // The domain has to match in its letter case too; only the team's label may differ in it.
  for (const char* host : {"other.access.quorvane.example", "acme.ACCESS.quorvane.example", "acme",
                           "acme.fed.access.quorvane.example", "acme.access.quorvane.example.evil"})
    EXPECT_FALSE(is_access_host(host, "acme", Normal)) << host;
  EXPECT_EQ(team_of_host("Acme.fed.access.quorvane.example"), (Team{"acme", FedrampHigh}));
  EXPECT_EQ(team_of_host("acme.evil.example"), std::nullopt);
}

TEST(Callback, GivesTheFirstTokenAndShowsNone) {
  const std::string link = "com.quorvane.vayl://acme.example/auth?a=1&token=hu%2Bs+h&token=hush";
  const auto callback = Callback::from_text(link).value();
  EXPECT_EQ(callback.host(), "acme.example");
  // The first of the two tokens wins. Decoding turns %2B into a plus, but a bare plus into a
  // blank.
  EXPECT_EQ(callback.token().value().reveal(), "hu+s h");
  EXPECT_EQ(redact(link),
            "com.quorvane.vayl://acme.example/auth?a=1&token=%5BREDACTED%5D&token=%5BREDACTED%5D");
  // Without a scheme the text does not parse as a URL, so nothing of it is shown.
  EXPECT_EQ(redact("auth?token=hush"), "[REDACTED]");
}

TEST(Token, IsOfNoUseWhenItHasExpired) {
  const timing::WallTime now{std::chrono::seconds(1000)};
  // is_plausible() reads only the middle part, so the parts around it can stay fixed.
  auto expires = [](const std::string& payload) {
    return secret::Text("e30." + text::to_base64(text::bytes_of(payload), text::Base64::url) +
                        ".x");
  };
  EXPECT_TRUE(is_plausible(expires(R"({"exp":1001,"aud":"a"})"), now));
  // In second 1000 a token with an exp of 1000 has already expired, while 1001 is still ahead.
  EXPECT_FALSE(is_plausible(expires(R"({"exp":1000})"), now));
  EXPECT_FALSE(is_plausible(secret::Text("garbage"), now));
}

}  // namespace
}  // namespace browser_sign_in
