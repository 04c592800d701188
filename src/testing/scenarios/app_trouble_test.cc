// What the app tells its user of troubles, until they are over.

#include <filesystem>

#include "platform/paths.h"
#include "scenarios/person.h"

namespace scenarios {
namespace {

using AppTellsOf = Product;

TEST_F(AppTellsOf, ADaemonThatHasGoneUntilItIsBack) {
  start();
  mac.cli({"registration", "new"});
  Person person(mac);
  person.see("Disconnected");
  // SIGKILL leaves the daemon no chance to take leave, so the app has to notice the loss by
  // itself.
  mac.stop_daemon(SIGKILL);
  // Only the beginning of the code is compared, so any error of this family will do.
  person.see("QZ_SERVICE_");
  start();
  person.press("Connect");
  person.see("Connected");
}

TEST_F(AppTellsOf, ANetworkThatWantsALoginAndShowsItsPage) {
  // The policy is set before enrolment, so the device has it from its first connection. With 180
  // the app waits for the login, and leaving the portal's page must bring the connection without
  // another press.
  bed.set_policy(R"({"captive_portal": 180})");
  enrol();
  bed({"portal", "redirect"});
  Person person(mac);
  person.press("Connect");
  person.see("Awaiting WiFi authorization");
  person.leave_page("http://router.home.arpa");
  person.see("Connected");
  person.miss("Awaiting WiFi authorization");
}

// With 0 in place of 180 nothing is waited for: the attempt ends in an error, and the user has to
// log in and then connect again by hand.
TEST_F(AppTellsOf, ANetworkThatWantsALoginForWhichThePolicyGivesNoTime) {
  bed.set_policy(R"({"captive_portal": 0})");
  enrol();
  bed({"portal", "redirect"});
  Person person(mac);
  person.press("Connect");
  person.see("Network login required");
  person.press("Disconnect");
  // The login happens outside the app, between two attempts, so the second press of Connect finds
  // the network open.
  ASSERT_TRUE(mac.fetch("http://192.168.1.1/login", {"--data", ""}));
  person.press("Connect");
  person.see("Connected");
}

TEST_F(AppTellsOf, ANetworkForSmallPacketsOnly) {
  enrol();
  Person person(mac);
  person.press("Connect");
  person.see("Connected");
  // The path narrows under a tunnel that is already up, unlike in the next test, where it is
  // narrow before the first attempt.
  bed({"mtu", "1290"});
  person.see("Network limitations detected");
  bed({"mtu", "1500"});
  person.press("Disconnect");
  // The notice is expected to be gone after the path is wide again and the tunnel is down; the
  // test does not ask which of the two removes it.
  person.miss("Network limitations detected");
}

TEST_F(AppTellsOf, SmallPacketsFromTheFirstConnectionOn) {
  enrol();
  bed({"mtu", "1290"});
  Person person(mac);
  person.press("Connect");
  person.see("Network limitations detected");
}

TEST_F(AppTellsOf, SomebodyWhoReadsTheTraffic) {
  enrol();
  bed({"certificates", "untrusted"});
  Person person(mac);
  person.press("Connect");
  person.see("QZ_TLS_INTERCEPTION_");  // found by a check or by a resolver
  // Trust is restored before the retry, so the same button that follows the error must now lead to
  // a connection.
  bed({"certificates", "trusted"});
  person.press("Retry connection");
  person.see("Connected");
}

TEST_F(AppTellsOf, AFailureToSomebodyWhoUsesTheKeysAlone) {
  enrol();
  bed({"certificates", "untrusted"});
  Person person(mac);
  person.reach("Connect");
  person.press_keys("space");
  person.see("QZ_TLS_INTERCEPTION_");
  // No reach() comes before this key, so the focus must have stayed on a button that retries. The
  // certificates are still untrusted, hence the second failure.
  person.press_keys("space");  // the same key tries again
  person.see("Connection retry failed");
}

TEST_F(AppTellsOf, ACertificateThatTheMacMisses) {
  enrol();
  // The roots go after enrolment, which therefore succeeds, and before the app is opened, so the
  // first connection already meets the error.
  std::filesystem::remove_all(platform::resolve("/var/db/platform/trusted_roots"));
  Person person(mac);
  person.press("Connect");
  person.see("Certificate error detected");
  bed({"trust"});
  person.press("Disconnect");
  person.miss("Certificate error detected");
}

}  // namespace
}  // namespace scenarios
