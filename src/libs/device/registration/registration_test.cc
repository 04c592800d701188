/*
 * Checks a registration as a whole: its comparison, its text for logs, the settings that
 * invalidate it, its description for clients and the state that holds it. Two builders make a
 * team's and a consumer's registration, and the tests change single fields of these to show what
 * each one decides. The tests of the description set up a temporary root first, because policy
 * files on disk have a say in whether a device is managed.
 */
#include "registration/registration.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "async/testing.h"
#include "events/capture.h"
#include "paths/paths.h"
#include "platform/temporary_root.h"
#include "record/outcome.h"
#include "registration/registration_info.h"
#include "registration/registration_state.h"
#include "settings/global_configuration.h"

namespace registration {
namespace {

using namespace std::chrono_literals;

// Serves as the id of the registrations and of the team's account alike. In text the team's
// registration has `t.` in front of it and the consumer's has not.
const uuid::Uuid id = *uuid::Uuid::from_text("8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77");
const uuid::Uuid other_id = *uuid::Uuid::from_text("11111111-2222-4333-8444-555555555555");

// The public key is the two bytes 97 and 98, which the tests below expect as 6162 in text and as a
// list of numbers in JSON.
Registration of_team() {
  return {
      .config = {.registration_id = identifiers::GuildRegistrationId{id},
                 .account = VaylAccount::Team{{id}, Managed::Managed, "Acme"}},
      .secrets = {.registration_id = identifiers::GuildRegistrationId{id},
                  .public_key = *TunnelClientPublicKey::from_text("YWI=")},
  };
}
Registration of_consumer() {
  return {.config = {.registration_id = identifiers::ConsumerRegistrationId{id}},
          .secrets = {.registration_id = identifiers::ConsumerRegistrationId{id}}};
}

// Copies share one cache, so a token set through the copy is seen in the original. It does not
// count in the comparison, but the API token does.
TEST(Registration, IsComparedWithoutItsCache) {
  Registration registration = of_team();
  Registration copy = registration;
  copy.jwt_cache->set(CachedJwt{secret::Text("t0ken"), {}});
  EXPECT_EQ(registration.jwt_cache->get()->token.reveal(), "t0ken");
  EXPECT_EQ(registration, of_team());
  copy.secrets.api_token = {id};
  EXPECT_NE(registration, copy);
}

TEST(Registration, DescribesItselfForLogs) {
  async::Runtime runtime({.test_clock = true});
  runtime.set_wall_time(timing::WallTime(1'700'000'000s));
  Registration registration = of_team();
  // 90 minutes before the clock, hence 1.50 hours in the text. The refresh is a day after the
  // clock, from the default of valid_until.
  registration.config.time_created = timing::WallTime(1'700'000'000s - 90min);
  registration.config.endpoints.resize(1);
  registration.config.connector_config = {.nat_mode = true, .routes = {ip::Network()}};
  registration.config.stored_config_name = settings::NamedConfig{"office"};
  EXPECT_EQ(registration.to_text(),
            "1.50 hours old, refresh at 2023-11-15T22:13:20Z\n"
            "Registration: t.8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77\n"
            "Device Identifiers: System User\n"
            "Auth Method: Access\n"
            "Organization: acme\n"
            "Public key: 6162\n"
            "Interface: VaylEndpoint { v4: 0.0.0.0, v6: :: }\n"
            "Endpoints: [VaylSocketAddrPair { v4: 0.0.0.0:0, v6: [::]:0 }]\n"
            "Connector Config:\n"
            "  Routes: [0.0.0.0/0]\n"
            "  Additional Interface IPs: []\n"
            "  NAT Mode: true\n"
            "MDM Config Name: office\n"
            "\n"
            "Account: Team { id: AccountId(8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77), "
            "managed: Managed, organization: \"Acme\" }\n");
  // The registration now seems to have been made one minute in the future, so the line with its
  // age is left out.
  registration.config.time_created += 91min;
  EXPECT_THAT(registration.to_text(), testing::StartsWith("Registration: "));
}

// ---- Settings that change ----

using Reason = RegistrationInvalidatedReason;
using settings::ComplianceEnvironment;

// Written in lower case, as the organisation of a registration is compared in that form; the
// account itself says `Acme`.
settings::GlobalConfiguration settings_of_team() {
  settings::GlobalConfiguration settings;
  settings.organization = settings::Organization{"acme"};
  return settings;
}

// Settings for an organisation concern only its own registrations, and settings without one
// concern only those of consumers. The same mismatch therefore counts for one of the two and then,
// once the organisation is gone, for the other.
TEST(Invalidation, IsNoMatterOfAnotherOrganization) {
  auto settings = settings_of_team();
  settings.compliance_environment = ComplianceEnvironment::FedrampHigh;
  EXPECT_EQ(of_team().invalidated_by_settings(settings), Reason::ComplianceEnvironmentMismatch);
  EXPECT_EQ(of_consumer().invalidated_by_settings(settings), std::nullopt);
  settings.organization.reset();
  EXPECT_EQ(of_team().invalidated_by_settings(settings), std::nullopt);
  EXPECT_EQ(of_consumer().invalidated_by_settings(settings), Reason::ComplianceEnvironmentMismatch);
}

TEST(Invalidation, ComparesTheServiceToken) {
  Registration registration = of_team();
  auto settings = settings_of_team();
  EXPECT_EQ(registration.invalidated_by_settings(settings), std::nullopt);
  // A secret without an id is already enough for the settings to ask for a service token, which
  // this registration was not made with.
  settings.auth_client_secret = secret::Text("k");
  EXPECT_EQ(registration.invalidated_by_settings(settings), Reason::AuthMethodMismatch);

  // Now both sides use a service token, so the error is about its parts: an id or a secret that is
  // missing or different is a mismatch. Only when both are gone from the settings is it the method
  // that differs.
  registration.secrets.stored_auth_method = ServiceToken{"i", secret::Text("k")};
  EXPECT_EQ(registration.invalidated_by_settings(settings), Reason::ServiceTokenMismatch);
  settings.auth_client_id = "i";
  EXPECT_EQ(registration.invalidated_by_settings(settings), std::nullopt);
  settings.auth_client_secret = secret::Text("other");
  EXPECT_EQ(registration.invalidated_by_settings(settings), Reason::ServiceTokenMismatch);
  settings.auth_client_secret.reset();
  EXPECT_EQ(registration.invalidated_by_settings(settings), Reason::ServiceTokenMismatch);
  settings.auth_client_id.reset();
  EXPECT_EQ(registration.invalidated_by_settings(settings), Reason::AuthMethodMismatch);
}

// The key must be in hardware exactly if the settings ask for it, except for a connector, which
// keeps its registration in spite of the mismatch and only logs a warning.
TEST(Invalidation, ComparesWhereTheKeyIsKept) {
  Registration registration = of_team();
  auto settings = settings_of_team();
  settings.hardware_backed_registration = true;
  EXPECT_EQ(registration.invalidated_by_settings(settings), Reason::PersistenceMismatch);
  registration.secrets.registration_persistence = Hardware();
  EXPECT_EQ(registration.invalidated_by_settings(settings), std::nullopt);

  // The persistence is still Hardware from above, so this is a mismatch in the other direction.
  settings.hardware_backed_registration = false;
  registration.secrets.stored_auth_method = VaylConnectorToken();
  // Must exist before the call whose line it is to catch.
  events::Capture log;
  EXPECT_EQ(registration.invalidated_by_settings(settings), std::nullopt);
  EXPECT_THAT(log.lines(),
              testing::ElementsAre(
                  "WARN registration::invalidation: Skipping registration invalidation for VAYL "
                  "connector on hardware-backed mismatch secrets_hardware_backed=true "
                  "hardware_backed_registration=false"));
}

// ---- What clients are told ----

TEST(RegistrationInfo, ListsTheVirtualNetworks) {
  platform::TemporaryRoot root;
  Registration registration = of_team();
  // Only `a` has details. `b` is the default but must appear with its id as the name and an empty
  // comment.
  identifiers::VirtualNetworkId a{id}, b{other_id};
  registration.config.virtual_networks = {
      .allowed = {a, b}, .default_network = b, .networks = {{{a, "office", "all of it"}}}};
  // Everything up to the last value is the same for both calls, as the selection affects only the
  // network in use.
  std::string start =
      R"({"id":["8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77",null],)"
      R"("device_id":"8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77","public_key":[97,98],"managed":true,)"
      R"("account":{"account_type":"team","id":"8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77",)"
      R"("managed":"managed","organization":"Acme"},"alternate_networks":null,"virtual_networks":)"
      R"([{"id":"8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77","name":"office","comment":"all of it",)"
      R"("is_default":false},{"id":"11111111-2222-4333-8444-555555555555",)"
      R"("name":"11111111-2222-4333-8444-555555555555","comment":"","is_default":true}],)"
      R"("virtual_network_in_use":)";
  EXPECT_EQ(record::to_json(registration.to_registration_info(b)),
            start + R"("11111111-2222-4333-8444-555555555555"})");
  // A random id is not among the allowed ones, so no network is reported as in use.
  EXPECT_EQ(record::to_json(registration.to_registration_info(
                identifiers::VirtualNetworkId{uuid::Uuid::random()})),
            start + "null}");
}

// A team's account is enough by itself. A consumer's device is managed only while a policy file
// exists.
TEST(RegistrationInfo, TellsWhoManagesTheDevice) {
  platform::TemporaryRoot root;
  EXPECT_TRUE(of_team().to_registration_info({}).managed);
  EXPECT_FALSE(of_consumer().to_registration_info({}).managed);
  // The directories are created first because a stream does not create them. What the file says
  // does not matter here, only that it exists.
  auto write = [](const std::string& path) {
    std::filesystem::create_directories(std::filesystem::path(path).parent_path());
    std::ofstream(path) << "policy";
  };
  write(paths::mdm_path());
  EXPECT_TRUE(of_consumer().to_registration_info({}).managed);
  // Removed so that the second file has to count on its own.
  std::filesystem::remove(paths::mdm_path());
  write(paths::mdm_path_override());
  EXPECT_TRUE(of_consumer().to_registration_info({}).managed);
}

// A multi-user installation without a physical id falls back to the UUID of the registration; with
// one, that id wins.
TEST(RegistrationInfo, NamesThePhysicalDeviceOfAUser) {
  platform::TemporaryRoot root;
  Registration registration = of_consumer();
  registration.config.device_identifiers = MultiUser();
  EXPECT_EQ(registration.to_registration_info({}).device_id.value, id);
  registration.config.device_identifiers = MultiUser{.physical_device_id = {{other_id}}};
  EXPECT_EQ(registration.to_registration_info({}).device_id.value, other_id);
}

// Values that are not set appear as None, and the list of virtual networks as empty.
TEST(RegistrationInfo, HasATextForPeople) {
  platform::TemporaryRoot root;
  Registration registration = of_team();
  EXPECT_EQ(
      registration.to_registration_info({}).to_text(),
      "ID: t.8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77\n"
      "Device ID: 8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77\n"
      "Public Key: 6162\n"
      "Managed: true\n"
      "Account: Team { id: AccountId(8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77), managed: Managed, "
      "organization: \"Acme\" };Alternate networks: None;Virtual networks: [];"
      "Virtual network in use: None;");
}

// ---- The state ----

TEST(RegistrationState, HoldsARegistrationInTwoOfItsStates) {
  auto team = std::make_shared<const Registration>(of_team());
  // Takes the state by value, so that each alternative can be passed as it is. The organisation is
  // added only if the state holds a registration that belongs to it.
  auto text = [](RegistrationState state) {
    return state.to_text() + (state.matches_org({"acme"}) ? " of acme" : "");
  };
  EXPECT_EQ(text(Missing{DaemonStartup()}), "Missing(reason=Daemon Startup)");
  EXPECT_EQ(text(NewInProgress()), "NewInProgress");
  EXPECT_EQ(text(Registered{team}),
            "Registered(reg=t.8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77) of acme");
  EXPECT_EQ(text(RefreshInProgress{std::make_shared<const Registration>(of_consumer())}),
            "RefreshInProgress(reg=8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77)");
  // Compares pointers: the state must hand out the same registration, not a copy.
  EXPECT_EQ(RegistrationState(RefreshInProgress{team}).get_registration(), team);
}

}  // namespace
}  // namespace registration
