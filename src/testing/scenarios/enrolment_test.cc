// A registration from its beginning to its end.

#include <filesystem>

#include "fs/atomic_write.h"
#include "fs/file.h"
#include "json/value.h"
#include "paths/paths.h"
#include "platform/paths.h"
#include "registration/secrets.h"
#include "scenarios/product.h"
#include "secret/base64_string.h"
#include "text/base64.h"
#include "vayl_db/tpm_keys.h"
#include "vayl_storage/secret_data.h"

namespace scenarios {
namespace {

using namespace testing;
using bed::Device;

const std::string hardware_key = "<key>hardware_backed_registration</key><true/>";

// With the error code, a folder that does not exist gives an empty list instead of an exception.
std::vector<std::string> files_below(const std::string& folder) {
  std::vector<std::string> files;
  std::error_code missing;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(folder, missing)) {
    if (entry.is_regular_file()) files.push_back(entry.path());
  }
  return files;
}

// Empty both when the folder is gone and when no file is left in it, which is what the tests ask
// after a deletion.
auto keychain() { return files_below(platform::resolve("/var/db/platform/keychain/passwords")); }

// Opens the database anew at each call, so that a wait loop sees what the daemon has written since
// the last look.
auto hardware_keys() {
  auto database = vayl_db::open_readonly(paths::vayl_db_path()).value();
  return vayl_db::tpm_keys::list_all(database).value();
}

class Enrolment : public Product {
 protected:
  // Also a check that there is exactly one device: a second registration left behind at the
  // service fails the test wherever this is called.
  Device device() const {
    auto devices = bed.devices();
    EXPECT_THAT(devices, SizeIs(1));
    return devices.at(0);
  }
  // The service keeps the key as base64 text and the daemon reports bytes, so the text is decoded
  // before the two are compared.
  bool has_the_key_of(const Device& device) {
    return ask(request::GetAccount{}).public_key ==
           secret::Base64String::from_text(device.key).value().as_bytes();
  }
};

TEST_F(Enrolment, OutlastsARotationAKillAndTheLossOfItsFile) {
  start();
  mac.cli({"registration", "new"});
  const Device first = device();
  EXPECT_THAT(mac.cli({"registration", "show"}), HasSubstr(first.id));
  EXPECT_EQ(status_of(request::NewRegistration{}), "RegistrationExists");
  EXPECT_THAT(ask(request::GetDevices{}),
              ElementsAre(Field(&registration::VaylDevice::id, first.id)));

  mac.cli({"tunnel", "rotate-keys"});
  EXPECT_NE(device().key, first.key);
  // The kill follows the rotation directly, so the new key must have been stored by then, or the
  // daemon would come back with the old one.
  kill_and_start();
  EXPECT_EQ(registration_id(), first.id);
  EXPECT_TRUE(has_the_key_of(device()));

  mac.stop_daemon();
  // The removal must succeed, which proves that the file was there. The next start then has to
  // find the registration elsewhere and write the file again.
  ASSERT_TRUE(std::filesystem::remove(paths::system_reg_config_path()));
  start();
  EXPECT_EQ(registration_id(), first.id);
  EXPECT_TRUE(std::filesystem::exists(paths::system_reg_config_path()));
  ask(request::RefreshRegistration{});
  // Still the one rotation from above: the recovery has not cost another key.
  EXPECT_EQ(device().rotations, 1u);

  mac.cli({"registration", "delete"});
  EXPECT_THAT(bed.devices(), IsEmpty());
  EXPECT_THAT(keychain(), IsEmpty());
  EXPECT_FALSE(std::filesystem::exists(paths::system_reg_config_path()));
  // A deletion has to last as well. If anything had remained to restore from, the restarted daemon
  // would find a registration to delete.
  kill_and_start();
  EXPECT_EQ(status_of(request::DeleteRegistration{}), "MissingRegistration");
}

TEST_F(Enrolment, IsUnattendedWithAServiceTokenAndProvesItselfByTheHardwareKey) {
  const std::string id = enrol_unattended(hardware_key);
  EXPECT_EQ(bed.wait_for_request("get_posture_rules").certificate, id);
  // An assertion that ends the test, since the next line reads the first row.
  ASSERT_THAT(hardware_keys(), SizeIs(1));
  EXPECT_EQ(hardware_keys()[0].registration_id.value().to_text(), id);

  const std::string issued = device().certificate;
  ask(request::RenewApiCertificate{});
  EXPECT_NE(device().certificate, issued);
  ask(request::RotateKeys{});
  kill_and_start();
  ask(request::RefreshRegistration{});
  EXPECT_EQ(device().id, id);
  EXPECT_THAT(bed.wait_for_request("patch_registration").body, HasSubstr(R"("os_version":")"));

  // The administrator deletes it, and the token makes another.
  bed({"devices", "remove", id});
  EXPECT_EQ(status_of(request::RefreshRegistration{}), "ApiErrorInvalidRegistration");
  EXPECT_EQ(wait_for_registration(id), device().id);
  // The row of a replaced key stays in the table with the time of its removal. Exactly one may be
  // marked, as the key of the new registration is in use.
  bed::wait_until("the old key to be marked", [] {
    return std::ranges::count_if(hardware_keys(), [](auto row) { return !!row.removed_time; }) == 1;
  });

  // Without the policy it is neither the organisation's any more, nor made again.
  mac.write_managed_policy("");
  bed::wait_until("the service to be told", [&] { return bed.devices().empty(); });
  ask(request::DeleteAllRegistrations{});
  // The list holds marked rows too, as the wait above relies on, so an empty one means that the
  // old keys have gone along with the current one.
  EXPECT_THAT(hardware_keys(), IsEmpty());
  EXPECT_THAT(keychain(), IsEmpty());
}

TEST_F(Enrolment, BySignInFollowsThePolicyAndRotatesOnceForAnotherProtocol) {
  bed.set_policy(R"({"support_url": "https://help.acme.example"})");
  const std::string id = enrol();
  EXPECT_EQ(ask(request::GetOrganization{}), "acme");
  EXPECT_EQ(status_of(request::RenewApiCertificate{}), "InvalidAccountType");
  // The pattern stays within one line, so the address and its origin must belong to the same
  // setting.
  EXPECT_THAT(mac.cli({"settings"}),
              ContainsRegex("\\(network policy\\)[^\n]*https://help.acme.example"));

  bed.set_policy(R"({"tunnel_protocol": "wireguard"})");
  ask(request::RefreshRegistration{});
  // A WireGuard public key has 32 bytes, so the size tells when the key for the new protocol has
  // arrived.
  bed::wait_until("the new key",
                  [&] { return ask(request::GetAccount{}).public_key.size() == 32; });
  kill_and_start();
  ask(request::RefreshRegistration{});
  EXPECT_EQ(registration_id(), id);
  EXPECT_EQ(device().tunnel_type, "wireguard");
  // The refresh after the restart meets the same policy again, and must not rotate a key that
  // already fits it.
  EXPECT_THAT(bed.requests("rotate_keys"), SizeIs(1));

  // The reset reaches further than the settings: the organisation is forgotten, and the device
  // disappears from the service too.
  ask(request::ResetSettings{});
  EXPECT_EQ(ask(request::GetOrganization{}), "");
  EXPECT_EQ(ask(request::GetSupportUrl{}), "");
  bed::wait_until("the service to be told", [&] { return bed.devices().empty(); });
}

TEST_F(Enrolment, OfAConnectorLearnsItsOrganisationFromTheService) {
  // The JSON form keeps its quotation marks, so both values go into the token as they are. The tag
  // loses only its dashes: "12-ab" becomes "12ab", quotes included.
  const std::string account = json::Value::parse(bed({"org"}))->find("account_id")->to_json();
  std::string tag = account;
  std::erase(tag, '-');
  const std::string token = R"({"a":)" + tag + R"(,"t":)" + account + R"(,"s":"c2VjcmV0"})";
  start();
  // A refused token must leave nothing behind, or the good one below would meet an existing
  // registration.
  EXPECT_EQ(status_of(request::VaylConnectorRegistration{secret::Text("nonsense")}),
            "InvalidVaylConnectorToken");
  ask(request::VaylConnectorRegistration{
      secret::Text(text::to_base64(std::vector<std::uint8_t>(token.begin(), token.end())))});
  kill_and_start();
  // The token holds identifiers and a secret but not this name, so the daemon must have it from
  // the service.
  EXPECT_EQ(ask(request::GetOrganization{}), "acme");
  EXPECT_EQ(registration_id(), device().id);
}

TEST_F(Enrolment, TakesUpPreferencesFromBeforeTheyHadAVersion) {
  bed.set_policy(R"({"organization": null})");
  const std::string id = enrol();
  mac.stop_daemon();
  // Replaces the whole file while the daemon is stopped. The version and the organisation looked
  // for below can therefore only have been written after the start.
  fs::atomic_write_with(paths::app_settings_path(), R"({"disable_for_wifi": true})").value();
  start();
  ask(request::RefreshRegistration{});
  EXPECT_EQ(registration_id(), id);
  EXPECT_THAT(fs::read_to_string_nofollow(paths::app_settings_path()).value(),
              AllOf(HasSubstr("version"), HasSubstr("acme")));
}

TEST_F(Enrolment, OutlastsAChangedByteOfItsFiles) {
  const std::string id = enrol();
  for (const std::string& path : {paths::system_reg_config_path(), paths::app_settings_path()}) {
    mac.stop_daemon();
    std::string content = fs::read_to_string_nofollow(path).value();
    // Both texts have six characters, so one byte changes and the JSON stays well formed: the
    // daemon cannot notice by a parse error. If the name is not in the file, replace throws, and
    // the test does not pass on an unchanged file.
    content.replace(content.find(R"("acme")"), 6, R"("acne")");
    fs::atomic_write_with(path, content).value();
    start();
    EXPECT_EQ(wait_for_registration(), id) << path;
    EXPECT_EQ(ask(request::GetOrganization{}), "acme");
  }
  EXPECT_EQ(device().id, id);
}

TEST_F(Enrolment, LeavesNoSecretInTheLogs) {
  enrol_unattended(hardware_key);
  // Both are read before the rotation and the restart, so that the logs of all that follows are
  // searched for them.
  std::vector<std::string> secrets = {device().token, device().override_secret};
  ask(request::RotateKeys{});
  kill_and_start();
  ask(request::RefreshRegistration{});
  // An answer that holds the real token but is not a valid configuration. The report of the error
  // must not quote it.
  bed({"script", "get_registration_config", "--result", R"({"token": ")" + secrets[0] + "\"}"});
  EXPECT_EQ(status_of(request::RefreshRegistration{}), "InvalidApiResponse");
  // Read after the rotation, so this is the key now in use.
  auto stored = vayl_storage::get_from_keyring({}, vayl_storage::system_account).value();
  secrets.emplace_back(
      record::from_json<registration::RegistrationSecrets>(stored.reveal())->secret_key.reveal());
  mac.stop_daemon();
  secrets.push_back(
      bed.requests("service_token_registration")[0].headers.at("qz-access-client-secret"));
  secrets.push_back(bed.requests("new_registration")[0].headers.at("qz-access-jwt-assertion"));

  // Without detailed messages in the log, the absence of secrets would prove little.
  EXPECT_THAT(mac.daemon_log(), HasSubstr("DEBUG"));
  for (const auto& file : files_below(paths::app_log_dir())) {
    // The policy is given to the daemon and is no log, though the walk may come upon it here.
    if (file == paths::mdm_path_override()) continue;
    const std::string text = fs::read_to_string_nofollow(file).value_or("");
    for (const auto& secret : secrets) EXPECT_FALSE(text.contains(secret)) << file << ' ' << secret;
  }
}

}  // namespace
}  // namespace scenarios
