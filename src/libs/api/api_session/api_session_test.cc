#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "api_session/access.h"
#include "api_session/session_context.h"
#include "events/capture.h"
#include "registration/registration.h"
#include "settings/global_configuration.h"

namespace api_session {
namespace {

using testing::ElementsAre;

const uuid::Uuid id = *uuid::Uuid::from_text("8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77");

registration::Registration registration_of(identifiers::RegistrationId registration) {
  return {.config = {.account = registration::VaylAccount::Team{.id = {id}}},
          .secrets = {.registration_id = registration, .api_token = {id}}};
}
const auto team = registration_of(identifiers::GuildRegistrationId{id});
const auto consumer = registration_of(identifiers::ConsumerRegistrationId{id});

template <class Context>
std::string outcome(const MaybeSessionContext& context) {
  auto narrowed = Context::try_from(context);
  return narrowed ? narrowed->reg_id.to_text() : narrowed.error().to_text();
}

TEST(MaybeSessionContext, IsThatOfTheRegistrationInForce) {
  auto shared = std::make_shared<const registration::Registration>(team);
  using registration::RegistrationState;
  EXPECT_EQ(MaybeSessionContext::from(RegistrationState(registration::RefreshInProgress{shared})),
            MaybeSessionContext::from(team));
  EXPECT_EQ(MaybeSessionContext::from(RegistrationState()), MaybeSessionContext());
  EXPECT_NE(MaybeSessionContext::from(team), MaybeSessionContext::from(consumer));
}

TEST(MaybeSessionContext, IsNarrowedToOneKind) {
  auto of_team = MaybeSessionContext::from(team);
  auto of_consumer = MaybeSessionContext::from(consumer);
  EXPECT_EQ(outcome<GuildSessionContext>(of_team), "t.8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77");
  EXPECT_EQ(outcome<GuildSessionContext>(of_consumer),
            "Registration type mismatch: expected: Gatefold, actual: Consumer");
  EXPECT_EQ(outcome<GuildSessionContext>(PreRegistration()), "Registration missing");
  EXPECT_EQ(outcome<ConsumerSessionContext>(of_consumer), "8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77");
  EXPECT_EQ(outcome<ConsumerSessionContext>(of_team),
            "Registration type mismatch: expected: Consumer, actual: Gatefold");
  EXPECT_EQ(outcome<ConsumerSessionContext>(PreRegistration()), "Registration missing");
  EXPECT_EQ(MaybeSessionContext(*GuildSessionContext::try_from(of_team)), of_team);
  EXPECT_EQ(MaybeSessionContext(*ConsumerSessionContext::try_from(of_consumer)), of_consumer);
}

// Older versions stored no account.
TEST(SecretsOnlySessionContext, MayLackTheAccount) {
  RegistrationContext stored = SecretsOnlySessionContext::from_secrets(team.secrets);
  EXPECT_EQ(stored.account_id(), std::nullopt);
  MaybeSessionContext context = stored.to_maybe_session_ctx();
  events::Capture log;
  EXPECT_EQ(outcome<GuildSessionContext>(context), "Gatefold request requires a known account id");
  EXPECT_TRUE(context.auth_token(false));
  EXPECT_FALSE(context.auth_token(true));
  EXPECT_THAT(log.lines(),
              ElementsAre("ERROR api_session::session_context: GF session context is missing "
                          "account_id reg_id=t.8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77",
                          "ERROR api_session::session_context: ExpandedToken auth requested with "
                          "missing account_id (reg_id=t.8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77)"));
}

TEST(AuthToken, IsPlainOrSaysWhoseItIs) {
  auto header = [](const MaybeSessionContext& context, bool expanded) {
    auto token = context.auth_token(expanded);
    return token ? std::string(token->bearer_token().reveal()) : "none";
  };
  EXPECT_EQ(header(MaybeSessionContext::from(team), false),
            "Bearer 8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77");
  EXPECT_EQ(header(MaybeSessionContext::from(team), true),
            team.secrets.api_token
                .bearer_vayl_token(team.config.account.id(), team.secrets.registration_id)
                .reveal());
  EXPECT_EQ(header(PreRegistration(), false), "none");
}

TEST(MaybeSessionContext, IsLoggedWithoutItsToken) {
  auto stored = SecretsOnlySessionContext::from_secrets(team.secrets).session;
  EXPECT_EQ(MaybeSessionContext(stored).to_debug(),
            "Guild { reg_id: t.8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77, account_id: <none>, "
            "compliance: Normal }");
  EXPECT_EQ(MaybeSessionContext::from(consumer).to_debug(),
            "Consumer { reg_id: 8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77, compliance: Normal }");
  EXPECT_EQ(MaybeSessionContext().to_debug(), "PreRegistration { compliance: Normal }");
}

TEST(ServiceTokenCredentials, NeedTheWholeToken) {
  events::Capture log;
  settings::GlobalConfiguration settings;
  EXPECT_FALSE(ServiceTokenCredentials::try_from(settings));
  settings.organization = settings::Organization{"acme"};
  EXPECT_FALSE(ServiceTokenCredentials::try_from(settings));
  settings.auth_client_id = "i";
  EXPECT_FALSE(ServiceTokenCredentials::try_from(settings));
  EXPECT_THAT(log.lines(),
              ElementsAre(testing::HasSubstr("configured: missing organization"),
                          testing::HasSubstr("configured: missing auth_client_id"),
                          testing::HasSubstr("configured: missing auth_client_secret")));
  settings.auth_client_secret = secret::Text("s3cret");
  auto credentials = ServiceTokenCredentials::try_from(settings);
  ASSERT_TRUE(credentials);
  EXPECT_EQ(credentials->client_secret.reveal(), "s3cret");
  EXPECT_THAT(to_debug(*credentials), testing::Not(testing::HasSubstr("s3cret")));
  EXPECT_EQ(credentials->access_uri.jwt_url(), "https://acme.access.quorvane.example/vayl");
  settings.compliance_environment = settings::ComplianceEnvironment::FedrampHigh;
  EXPECT_EQ(AccessUri::from_settings("acme", settings).host, "acme.fed.access.quorvane.example");
}

}  // namespace
}  // namespace api_session
