/*
 * Pins the JSON in which registration secrets are stored. Most cases pass a text through
 * `rewritten`, which reads it into the type and gives either the text written from the result or
 * the message of the error, so a single comparison covers both reading and writing. The others
 * look at the values themselves: equality, and the authentication method that follows from the
 * kind of the registration id.
 */
#include "registration/secrets.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "record/outcome.h"

namespace registration {
namespace {

using record::rewritten;
using testing::StartsWith;

// The keys that the first version stored.
const std::string required = R"("registration_id":["8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77",null],)"
                             R"("api_token":"11111111-2222-4333-8444-555555555555",)"
                             R"("secret_key":"c2VjcmV0","public_key":"cHVibGlj")";

// The unknown key `later` is skipped. Of the absent optional fields three come back as null, while
// `user_id`, `account_id` and the empty list of spare keys are not written at all.
TEST(RegistrationSecrets, NeedOnlyTheKeysOfTheFirstVersion) {
  EXPECT_EQ(rewritten<RegistrationSecrets>("{\"later\":[1]," + required + "}"),
            "{" + required +
                R"(,"override_codes":null,"uninstall_protection_device_secret":null,)"
                R"("auth_method":null,"compliance_environment":"normal",)"
                R"("registration_persistence":"key_store_only"})");
}

TEST(RegistrationSecrets, AreWrittenInTheOrderOfTheirFields) {
  std::string text =
      "{" + required +
      R"(,"override_codes":{"disable_for_time":{"seconds":3600,"secret":"s1"}},)"
      R"("uninstall_protection_device_secret":{"totp":{"seconds":60,"secret":"s2"}},)"
      R"("auth_method":{"type":"ServiceToken","id":"i","key":"k"},)"
      R"("compliance_environment":"fedramp_high","registration_persistence":{"hardware":)"
      R"({"key_id":{"version":"1","payload":{"kind":"macos","blob":[1,2,3]}},)"
      R"("certificate":"-----BEGIN CERTIFICATE-----\nAAAA\n-----END CERTIFICATE-----\n"}},)"
      R"("user_id":501,"account_id":"8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77"})";
  // The comparison is of whole texts, so moving a field in the description or renaming its key
  // fails here.
  EXPECT_EQ(rewritten<RegistrationSecrets>(text), text);
  auto secrets = record::from_json<RegistrationSecrets>(text);
  ASSERT_TRUE(secrets);
  RegistrationSecrets copy = *secrets;
  EXPECT_EQ(copy, *secrets);
  copy.account_id.reset();
  EXPECT_NE(copy, *secrets);
}

TEST(RegistrationSecrets, SayWhatIsWrong) {
  EXPECT_THAT(rewritten<RegistrationSecrets>("{}"), StartsWith("missing field `registration_id`"));
  // The second id would be valid by itself; the repetition alone is the error.
  EXPECT_THAT(rewritten<RegistrationSecrets>(
                  "{" + required + R"(,"registration_id":"8f14e45fceea467fa2f45e3b1c0d9a77"})"),
              StartsWith("duplicate field `registration_id`"));
  std::string no_base64 = "{" + required + "}";
  // Both pieces have eight characters, so only the alphabet is wrong: `_` does not occur in
  // standard Base64.
  no_base64.replace(no_base64.find("c2VjcmV0"), 8, "c2Vjc_V0");
  EXPECT_THAT(rewritten<RegistrationSecrets>(no_base64),
              StartsWith("Failed to decode the base64 string: "));
}

// A reader's error quotes what it found, unless that could be the secret.
TEST(RegistrationSecrets, AreNotQuotedInErrors) {
  for (std::string_view secret :
       {R"("api_token":)", R"("secret_key":)", R"("override_codes":{"disable_for_time":{"secret":)",
        R"("auth_method":{"type":"ServiceToken","key":)"}) {
    // A number, a list and a negative number each stand where an object or text is expected. The
    // reader stops at that value, so the three closing braces suit the deepest prefix and do no
    // harm after the shorter ones.
    for (std::string_view wrong : {"53127", R"(["53127"])", R"(-53127)"}) {
      std::string text = "{" + std::string(secret) + std::string(wrong) + "}}}";
      std::string error = rewritten<RegistrationSecrets>(text);
      EXPECT_THAT(error, StartsWith("invalid type")) << text;
      EXPECT_THAT(error, testing::Not(testing::HasSubstr("53127"))) << text;
    }
  }
}

TEST(RegistrationPersistence, IsReadWithItsName) {
  // The object form with a null value is accepted too, but the plain name is what gets written.
  EXPECT_EQ(rewritten<RegistrationPersistence>(R"({"key_store_only":null})"),
            R"("key_store_only")");
  // In turn: a kind without its value, an unknown kind, and hardware lacking its key id or its
  // certificate.
  for (std::string_view text :
       {R"("hardware")", R"("other")", R"({"hardware":{"certificate":""}})",
        R"({"hardware":{"key_id":{"version":"1","payload":{"kind":"macos","blob":[]}}}})"}) {
    EXPECT_FALSE(record::from_json<RegistrationPersistence>(text)) << text;
  }
}

TEST(RegistrationSecrets, KnowHowTheDeviceAuthenticated) {
  RegistrationSecrets secrets{.registration_id = identifiers::GuildRegistrationId()};
  EXPECT_EQ(secrets.auth_method(), Access());
  secrets.registration_id = identifiers::ConsumerRegistrationId();
  EXPECT_EQ(secrets.auth_method(), Consumer());
  // The id is still a consumer's, yet the stored method wins over the implied one.
  secrets.stored_auth_method = VaylConnectorToken();
  EXPECT_EQ(secrets.auth_method(), VaylConnectorToken());
}

}  // namespace
}  // namespace registration
