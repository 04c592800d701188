/*
 * Checks how a stored registration is read from JSON, written back and compared, when it wants a
 * refresh, and when it names an organisation. Most cases about the stored form start from the
 * string of required keys, add or replace a piece of it, and then compare either the text that
 * `rewritten` gives back or the error. Where the time matters, a runtime with a test clock is
 * started and set first, because valid_until takes its default from the current time as soon as a
 * config is constructed.
 */
#include "registration/registration_config.h"

#include <gmock/gmock.h>

#include "async/testing.h"
#include "cert_utils/keys.h"
#include "json/value.h"
#include "record/outcome.h"

namespace registration {
namespace {

using namespace std::chrono_literals;
using record::rewritten;

// The keys that must be there.
const std::string required =
    R"("own_public_key":"b3du","registration_id":"8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77",)"
    R"("time_created":{"secs_since_epoch":1700000000,"nanos_since_epoch":5},)"
    R"("interface":{"v4":"10.0.0.1","v6":"fd00::2"},)"
    R"("endpoints":[{"v4":"192.0.2.1:443","v6":"[2001:db8::1]:443"}],"public_key":"ZWRnZQ==",)"
    R"("account":{"account_type":"free","id":"8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77"})";

// A text that does not read fails the test but still yields a default config, so the caller can go
// on. The message is evaluated only if the expectation fails, so error() is not called on a config
// that was read.
RegistrationConfig read(std::string_view text) {
  auto config = record::from_json<RegistrationConfig>(text);
  EXPECT_TRUE(config) << config.error().to_text();
  return config ? *config : RegistrationConfig();
}

// The unknown key `later` is skipped. Of the optional keys some are written as null and others,
// such as virtual_networks and connector_config, are left out. The clock stands at
// 2023-11-14T22:13:20Z, so the default of valid_until is the same time on the 15th.
TEST(RegistrationConfig, FillsInWhatOlderVersionsDidNotStore) {
  async::Runtime runtime({.test_clock = true});
  runtime.set_wall_time(timing::WallTime(1'700'000'000s));
  EXPECT_EQ(rewritten<RegistrationConfig>("{\"later\":[{}]," + required + "}"),
            "{" + required +
                R"(,"policy":null,"valid_until":"2023-11-15T22:13:20Z","alternate_networks":null,)"
                R"("dex_tests":null,"install_root_ca":null,)"
                R"("tunnel_key_data":{"key_type":"secp256r1","tunnel_type":"masque"},)"
                R"("device_identifiers":"system_user"})");
}

// The whole text is compared, so a field that moves, changes its key or loses its value shows up
// here. The offset +02:00 must survive too, and stored_config_name is stored under the key
// `config_name`.
TEST(RegistrationConfig, IsWrittenInTheOrderOfItsFields) {
  auto key = cert_utils::KeyPair::generate()->public_key();
  // PEM has line breaks, which must be escaped before the key can stand inside a JSON string.
  std::string pem = json::Value(key->to_text()).to_json();
  std::string text =
      "{" + required + R"(,"policy":)" + rewritten<settings::NetworkPolicySettings>("{}") +
      R"(,"virtual_networks":{"allowed":[],"default":"8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77"},)"
      R"("uninstall_protection_account_pubkey":)" +
      pem +
      R"(,"valid_until":"2024-05-01T13:45:09+02:00",)"
      R"("alternate_networks":[{"name":"n","tls_sockaddr":"10.0.0.1:443","sha256":"00ff"}],)"
      R"("dex_tests":[],"install_root_ca":false,"config_name":{"type":"single"},)"
      R"("tunnel_key_data":{"key_type":"curve25519","tunnel_type":"wireguard"},)"
      R"("device_identifiers":{"multi_user":{"physical_device_id":null,"hardware_id":"h"}},)"
      R"("connector_config":{"additional_interface_ips":["10.0.0.2","fd00::3"],"nat_mode":true,)"
      R"("routes":["10.0.0.0/8"]},)"
      R"("entra_properties":{"tenant_id":"t","client_id":"c","scopes":["s"]}})";
  EXPECT_EQ(rewritten<RegistrationConfig>(text), text);
}

// The edges of MASQUE tunnels have keys in PEM, those of WireGuard in Base64.
TEST(RegistrationConfig, KeepsTheKeyOfTheEdgeAsItCame) {
  // The 10 characters replaced are the 8 of the Base64 text and its two quotes; to_json brings
  // quotes of its own.
  std::string text = "{" + required + "}";
  std::string pem = cert_utils::KeyPair::generate()->public_key()->to_text();
  text.replace(text.find(R"("ZWRnZQ==")"), 10, json::Value(pem).to_json());
  EXPECT_EQ(read(text).public_key, pem);
}

// Each case spoils one thing in a text that would otherwise read, so the error can come from that
// change alone.
TEST(RegistrationConfig, SaysWhatIsWrong) {
  // Replaces the first place where `from` occurs. If it occurs nowhere, replace throws, so a case
  // cannot go on with an unchanged text.
  auto with = [](std::string_view from, std::string_view to) {
    std::string text = "{" + required + "}";
    return text.replace(text.find(from), from.size(), to);
  };
  struct Case {
    std::string text;
    std::string_view error;
  };
  for (const auto& [text, error] : {
           // The quote before public_key skips own_public_key and hits the key of the edge, which
           // then becomes a second `interface`. The text has `}}` only at its end, where the
           // account and the whole object close; those cases close the account, add a member and
           // close the object again. 18446744073709551615 is the largest unsigned 64-bit number
           // and must still be refused as a time.
           Case{with("own_public_key", "own"), "missing field `own_public_key`"},
           Case{with("endpoints", "peers"), "missing field `endpoints`"},
           Case{with("\"public_key", "\"interface"), "duplicate field `interface`"},
           Case{with("10.0.0.1", "fd00::1"), "invalid IPv4 address syntax"},
           Case{with("fd00::2", "10.0.0.1"), "invalid IPv6 address syntax"},
           Case{with("192.0.2.1:443", "192.0.2.1"), "invalid IPv4 socket address syntax"},
           Case{with("[2001:db8::1]:443", "192.0.2.1:443"), "invalid IPv6 socket address syntax"},
           Case{with("1700000000", "18446744073709551615"), ""},
           Case{with("}}", R"(},"valid_until":"tomorrow"})"), "invalid RFC 3339 date and time"},
           Case{with("}}", R"(},"uninstall_protection_account_pubkey":"x"})"),
                "Invalid PEM content"},
           Case{with("}}", R"(},"device_identifiers":"multi_user"})"),
                "invalid type: unit variant"},
           Case{with("}}", R"(},"device_identifiers":"nobody"})"), "unknown variant `nobody`"},
       }) {
    auto config = record::from_json<RegistrationConfig>(text);
    // Leaves the test if the text was read after all, since there would be no error to look at
    // below.
    ASSERT_FALSE(config) << text;
    EXPECT_THAT(config.error().to_text(), testing::StartsWith(error));
  }
}

TEST(RegistrationConfig, RefusesAPolicyAndAnAccountThatAreNotOnlyFromALaterVersion) {
  const auto error = [](const std::string& members) {
    return rewritten<RegistrationConfig>("{" + required + "," + members + "}");
  };
  // The column counts up to the end of the policy: one brace, the 358 characters of `required`, a
  // comma and the 11 of the member itself make 371. A change to the length of `required` changes
  // it.
  EXPECT_EQ(error(R"("policy":[])"),
            "invalid type: sequence, expected struct NetworkPolicySettings at line 1 column 371");
  // Both names lead to the same field, so giving both is a duplicate even though the keys differ.
  EXPECT_THAT(error(R"("policy":{"policy_id":"p","profile_id":"p"})"),
              testing::StartsWith("duplicate field `profile_id` at"));
  // The text of the account is cut before its id, which stays. A free account reads without
  // `managed`, but a team needs it.
  const std::string account = R"("account":{"account_type":"free")";
  std::string text = "{" + required + "}";
  text.replace(text.find(account), account.size(), R"("account":{"account_type":"team")");
  EXPECT_THAT(rewritten<RegistrationConfig>(text),
              testing::StartsWith("missing field `managed` at"));
}

// The fields changed first are left out of the comparison, so all of these changes together must
// not make a difference. The port of a single endpoint does.
TEST(RegistrationConfig, IsEqualUnlessTheDaemonHasToReact) {
  RegistrationConfig config = read("{" + required + "}");
  RegistrationConfig other = config;
  other.own_public_key = {};
  other.registration_id = identifiers::GuildRegistrationId();
  other.time_created += 1s;
  other.virtual_networks.emplace();
  other.valid_until = {};
  other.dex_tests.emplace();
  other.install_root_ca = true;
  other.stored_config_name.emplace();
  other.device_identifiers = MultiUser();
  EXPECT_EQ(config, other);
  other.endpoints[0].v6.port = 8443;
  EXPECT_NE(config, other);
}

TEST(RegistrationConfig, NeedsARefreshAfterItsLastMomentAndWhenTheClockWasAhead) {
  async::Runtime runtime({.test_clock = true});
  runtime.set_wall_time(timing::WallTime(1'700'000'000s));
  RegistrationConfig config;
  // The config was constructed after the clock was set, so its default lies exactly 24 hours
  // later.
  EXPECT_EQ(config.valid_until, timing::DateTime(timing::WallTime(1'700'000'000s + 24h)));
  runtime.set_wall_time(config.valid_until.time());
  EXPECT_FALSE(config.needs_refresh());
  // The last moment itself still counts as valid; one nanosecond more does not.
  runtime.set_wall_time(config.valid_until.time() + 1ns);
  EXPECT_TRUE(config.needs_refresh());
  // The moment now lies 30 days ahead, though a refresh is set for one day ahead. The clock must
  // have been wrong when it was set, so waiting for it would take too long.
  runtime.set_wall_time(config.valid_until.time() - 30 * 24h);
  EXPECT_TRUE(config.needs_refresh());
}

TEST(RegistrationConfig, HasAManagedConfigurationOnlyInAnOrganization) {
  // The stored name alone is not enough: the default account belongs to no organisation, so
  // neither is reported.
  RegistrationConfig config{.stored_config_name = settings::NamedConfig{"office"}};
  EXPECT_EQ(config.config_name(), std::nullopt);
  EXPECT_EQ(config.organization(), std::nullopt);
  // The name of the organisation comes back in lower case, whatever the account says.
  config.account = VaylAccount::Team{.organization = "ACME"};
  EXPECT_EQ(config.config_name()->to_text(), "office");
  EXPECT_EQ(config.organization()->name, "acme");
}

// The form with a null value is read as well, but the bare name is written. Unknown members such
// as `x` are dropped, and absent ids are written as null.
TEST(DeviceIdentifiers, AreReadByTheirName) {
  EXPECT_EQ(rewritten<DeviceIdentifiers>(R"({"system_user":null})"), R"("system_user")");
  EXPECT_EQ(rewritten<DeviceIdentifiers>(R"({"multi_user":{"x":1}})"),
            R"({"multi_user":{"physical_device_id":null,"hardware_id":null}})");
  EXPECT_EQ(DeviceIdentifiers().to_text(), "System User");
  EXPECT_EQ(DeviceIdentifiers(MultiUser()).to_text(),
            "Multi User (physical_device_id=<none>, hardware_id=<none>)");
}

TEST(VaylServer, IsReadFromTheDeviceApi) {
  // Port 0 in the addresses is accepted and kept; the ports stand in a list of their own.
  std::string_view text =
      R"({"public_key":"k","endpoint":{"v4":"192.0.2.1:0","v6":"[2001:db8::1]:0","ports":[443]}})";
  EXPECT_EQ(rewritten<VaylServer>(text), text);
}

}  // namespace
}  // namespace registration
