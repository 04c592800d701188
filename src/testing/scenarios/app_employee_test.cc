// The app in the hands of somebody whose organisation decides.

#include <filesystem>
#include <fstream>

#include "platform/paths.h"
#include "scenarios/administrator.h"
#include "scenarios/person.h"

namespace scenarios {
namespace {

class AppEmployee : public Product {
 protected:
  // Keeps a reference to the bed, which belongs to the base class and therefore outlives it.
  const Administrator administrator{bed};
};

TEST_F(AppEmployee, SignsInApprovesTheExtensionAndSignsInAgain) {
  // Set before the start, so that the daemon's first request for the extension is turned down and
  // the app has to ask for approval.
  mac.answer_for_extension("deny");
  mac.write_managed_policy("<key>tunnel_provider</key><string>network_extension</string>");
  start();
  Person person(mac);
  person.press("Continue");
  person.see("What is your team name?");
  person.press_keys("a c m e Return");
  person.leave_page("https://acme.access.quorvane.example");

  person.press("Connect");
  // The daemon has asked for the installation already, and the system asks the user.
  person.see("Approval required");
  mac.answer_for_extension("approve");
  person.see("Connected");
  person.miss("Approval required");

  // A push reaches only those who listen, so the expiry waits until the device has asked for
  // notifications.
  bed.wait_for_request("notifications");
  administrator.let_sign_ins_expire();
  person.press("Re-authenticate");
  person.leave_page("https://acme.access.quorvane.example");
  person.miss("Session expired");
}

TEST_F(AppEmployee, CannotDisconnectOrQuitWhenTheSwitchIsLocked) {
  bed.set_policy(R"({"switch_locked": true})");
  enrol();
  Person person(mac);
  person.see("Connected");
  person.miss("Disconnect");
  person.close_window();
  person.miss("Connected");
  person.choose_quit_from_icon();
  // Seen again after the window was closed, so choosing to quit has brought the app back instead
  // of ending it.
  person.see("Connected");
}

TEST_F(AppEmployee, NeedsNoClickOnAManagedMac) {
  bed.set_policy(R"({"auto_connect": 1, "switch_locked": true})");
  mac.write_managed_policy(mac.service_token_keys());
  start();
  // Nothing is pressed from here on: the managed keys enrol the device and the policy connects it.
  Person person(mac);
  person.see("Connected");
}

TEST_F(AppEmployee, IsSignedInAgainByTheAccountOfTheMac) {
  const std::string tenant = "00000000-0000-0000-0000-00000000000a";
  const std::string folder = platform::resolve("/var/db/platform/identity_accounts");
  std::filesystem::create_directories(folder);
  // The temporary stream closes at the end of the statement, so the whole account is on disk
  // before the device enrols.
  std::ofstream(folder + "/someone")
      << "tenant " << tenant << "\nid_token an-identity-token\naccess_token an-access-token\n";
  bed({"org", R"({"registration": {"entra_properties": {"tenant_id": ")" + tenant +
                  R"(", "client_id": ")" + tenant + R"(", "scopes": ["openid"]}}})"});
  bed.set_policy(R"({"enable_device_credential_authentication": true})");
  enrol();
  Person person(mac);
  person.see("Quorvane");
  bed.wait_for_request("notifications");
  administrator.let_sign_ins_expire();
  // The token from the account's file arrives although the person has pressed nothing since the
  // sign-in expired.
  EXPECT_THAT(bed.wait_for_request("submit_idp_token").body, testing::HasSubstr("an-access-token"));
}

}  // namespace
}  // namespace scenarios
