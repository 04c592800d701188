// Every record that holds a secret stands here: nothing of it may reach a log.

#include <gtest/gtest.h>

#include "api_session/access.h"
#include "api_session/session_context.h"
#include "dex/dex_test_definition.h"
#include "dex/response_headers.h"
#include "dex/sealed_headers.h"
#include "dex_commands/speed_test_parameters.h"
#include "events/capture.h"
#include "events/log.h"
#include "registration/access_jwt.h"
#include "registration/registration.h"
#include "settings/global_configuration.h"

namespace {

// The secrets in all records below; the last is Base64 and the first a UUID.
constexpr std::string_view secrets[] = {"5ec2e700-5ec2-4ec2-8ec2-5ec2e75ec2e7", "s3cret",
                                        "czNjcmV0"};

bool holds_secret(std::string_view text) {
  return std::ranges::any_of(secrets,
                             [&](std::string_view secret) { return text.contains(secret); });
}

template <class T>
void expect_hidden_in_log(const T& value) {
  events::Capture log;
  LOG_INFO("{}", value).with("field", value);
  ASSERT_EQ(log.lines().size(), 1u);
  EXPECT_FALSE(holds_secret(log.lines().front())) << log.lines().front();
}

template <class T>
void expect_hidden(const T& value) {
  EXPECT_FALSE(holds_secret(record::to_debug(value))) << record::to_debug(value);
  expect_hidden_in_log(value);
}

template <class T>
void expect_hidden_in(std::string_view json) {
  auto value = record::from_json<T>(json);
  ASSERT_TRUE(value) << value.error().to_text();
  ASSERT_TRUE(holds_secret(json) && holds_secret(record::to_json(*value)));
  expect_hidden(*value);
}

TEST(SecretRecords, OfTheRegistration) {
  expect_hidden_in<registration::RegistrationSecrets>(
      R"({"registration_id":"8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77",)"
      R"("api_token":"5ec2e700-5ec2-4ec2-8ec2-5ec2e75ec2e7","secret_key":"czNjcmV0",)"
      R"("public_key":"cHVibGlj","override_codes":{"disable_for_time":{"seconds":3600,)"
      R"("secret":"s3cret"}},"uninstall_protection_device_secret":{"totp":{"seconds":60,)"
      R"("secret":"s3cret"}},"auth_method":{"type":"ServiceToken","id":"i","key":"s3cret"}})");
  expect_hidden_in<registration::EntraProperties>(
      R"({"tenant_id":"s3cret","client_id":"s3cret","scopes":[]})");
  expect_hidden(registration::AccessJwt{.jwt = secret::Text("s3cret")});
  expect_hidden_in_log(registration::CachedJwt{.token = secret::Text("s3cret")});
  registration::Registration registration;
  registration.secrets.api_token = *identifiers::ApiToken::from_text(secrets[0]);
  registration.secrets.secret_key = *registration::TunnelClientSecretKey::from_text(secrets[2]);
  expect_hidden_in_log(registration);
  expect_hidden_in_log(api_session::MaybeSessionContext::from(registration));
  expect_hidden(api_session::ServiceTokenCredentials{.client_secret = secret::Text("s3cret")});
}

TEST(SecretRecords, OfTheSettings) {
  settings::GlobalConfiguration configuration;
  configuration.auth_client_secret = secret::Text("s3cret");
  expect_hidden(configuration);
}

TEST(SecretRecords, OfTheExperienceTests) {
  expect_hidden_in<dex::DexTestDefinition>(
      R"({"test_id":"8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77","name":"s3cret","interval":1,)"
      R"("data":{"kind":"http","method":"GET","host":"https://user:s3cret@a.example/",)"
      R"("headers":{"authorization":"s3cret"},"request_body":"s3cret"},)"
      R"("updated":"2024-05-01T13:45:09Z","created":"2024-05-01T13:45:09Z"})");
  expect_hidden_in<dex::DexTestDefData>(R"({"kind":"traceroute","host":"s3cret"})");
  expect_hidden_in<dex::DexHeaderResult>(R"({"headers":{"s3cret":["s3cret"]}})");
  dex::DexResponseHeaders response;
  ASSERT_TRUE(response.headers.append("authorization", "s3cret"));
  expect_hidden(response);
}

TEST(SecretRecords, OfTheExperienceTool) {
  expect_hidden_in<dex_commands::ShortLivedTurnCredentials>(
      R"({"username":"user","credential":"s3cret"})");
  auto parameters = dex_commands::SpeedTestVaylDexParameters::create(
      {.throughput_base_url = "a", .turn_server_host_with_port = "b"}, secret::Text("user:s3cret"),
      false);
  ASSERT_TRUE(parameters);
  expect_hidden(*parameters);
}

}  // namespace
