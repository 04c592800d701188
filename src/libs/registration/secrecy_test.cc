// No secret of a registration may reach a log. Each one below contains "53c12e7".

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "events/capture.h"
#include "events/log.h"
#include "registration/access_jwt.h"
#include "registration/registration.h"

namespace registration {
namespace {

constexpr std::string_view mark = "53c12e7";

// The blob is a list of numbers and cannot contain the mark, so its 201 is looked for instead.
constexpr std::string_view secrets_text =
    R"({"registration_id":"8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77",)"
    R"("api_token":"53c12e70-ceea-467f-a2f4-5e3b1c0d9a77","secret_key":"53c12e7A",)"
    R"("public_key":"cHVi","override_codes":{"disable_for_time":{"seconds":1,"secret":"53c12e7"}},)"
    R"("uninstall_protection_device_secret":{"totp":{"seconds":1,"secret":"53c12e7"}},)"
    R"("auth_method":{"type":"ServiceToken","id":"i","key":"53c12e7"},)"
    R"("registration_persistence":{"hardware":{"key_id":{"version":"1",)"
    R"("payload":{"kind":"macos","blob":[83,201,46,119]}},)"
    R"("certificate":"-----BEGIN CERTIFICATE-----\nAAAA\n-----END CERTIFICATE-----\n"}}})";

template <class T>
void expect_hidden(const T& value) {
  // The capture must exist before the line is logged. Its size is asserted first, since without a
  // line the searches below would find nothing and prove nothing.
  events::Capture log;
  LOG_INFO("Value").with("value", value);
  ASSERT_EQ(log.lines().size(), 1u);
  EXPECT_THAT(log.lines()[0], testing::Not(testing::HasSubstr(mark)));
  EXPECT_THAT(log.lines()[0], testing::Not(testing::HasSubstr("201")));  // of the key's blob
}

TEST(Secrecy, HoldsForEveryRecord) {
  auto secrets = record::from_json<RegistrationSecrets>(secrets_text);
  ASSERT_TRUE(secrets) << secrets.error().to_text();
  // Shows that the secrets were read and that JSON does contain them. Otherwise their absence from
  // the log would mean little.
  ASSERT_THAT(record::to_json(*secrets), testing::HasSubstr(mark));
  secret::Text text(mark);

  // Parts are logged by themselves as well as within the whole, because a type hidden only by its
  // parent would show when logged alone.
  expect_hidden(*secrets);
  expect_hidden(secrets->api_token);
  expect_hidden(secrets->secret_key);
  expect_hidden(*secrets->override_codes);
  expect_hidden(secrets->override_codes->disable_for_time);
  expect_hidden(*secrets->uninstall_protection_device_secret);
  expect_hidden(*secrets->stored_auth_method);
  expect_hidden(secrets->auth_method());
  expect_hidden(secrets->registration_persistence);
  expect_hidden(AccessJwt{.jwt = text});
  expect_hidden(CachedJwt{.token = text});

  RegistrationConfig config;
  config.entra_properties = {.tenant_id = {std::string(mark)}, .client_id = {std::string(mark)}};
  config.dex_tests = {{.name = text, .data = dex::HttpTest{.request_body = text}}};
  expect_hidden(config);
  expect_hidden(Registration::new_from_components(*secrets, config));
}

// A reader's error may quote what it found, unless that could be a secret.
TEST(Secrecy, HoldsForErrors) {
  for (std::string_view key : {"api_token", "secret_key", "secret", "key"}) {
    for (std::string_view wrong : {R"(53127)", R"(["53127"])", R"("53127-")"}) {
      std::string text(secrets_text);
      // Skips the key, its two quotes and the colon: for "key" that is 3 + 3 = 6 characters. The
      // closing quote in the search keeps "secret" from matching "secret_key".
      std::size_t start = text.find("\"" + std::string(key) + "\":") + key.size() + 3;
      text.replace(start, text.find_first_of(",}", start) - start, wrong);
      auto read = record::from_json<RegistrationSecrets>(text);
      // The third form is still a string, which some keys may accept. Then there is no error to
      // look at.
      if (!read) EXPECT_THAT(read.error().to_text(), testing::Not(testing::HasSubstr("53127")));
    }
  }
}

}  // namespace
}  // namespace registration
