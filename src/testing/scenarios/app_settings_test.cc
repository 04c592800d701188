// What a person at the Mac changes on the pages of the app, and what that does to the traffic.

#include "scenarios/person.h"
#include "settings/global_configuration.h"

namespace scenarios {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class AppSettings : public Product {
 protected:
  // Fetches a page that names the way the request took. If no word fits, the page itself is
  // returned, and a failed fetch gives an empty text; neither equals a way, so wait_for_way() just
  // tries again.
  std::string way(const bed::Words& options = {}) {
    std::string page = mac.fetch("http://site.example", options).value_or("");
    for (const char* way : {"direct", "tunnel", "proxy"})
      if (page.contains(way)) return way;
    return page;
  }
  void wait_for_way(const std::string& wanted, const bed::Words& options = {}) {
    bed::wait_until("the way " + wanted, [&] { return way(options) == wanted; });
  }

  // Asks the daemon rather than the page, so the tests see what has been stored. An entry reads
  // "site.example (the wiki)", or only the host when it has no description.
  static std::vector<std::string> excluded_hosts() {
    std::vector<std::string> hosts;
    for (const auto& [host, description] : ask(request::GetExcludedHosts{}))
      hosts.push_back(host + (description ? " (" + *description + ")" : ""));
    return hosts;
  }
};

TEST_F(AppSettings, AConsumerDecidesWhatTheTunnelCarriesAndWhere) {
  start();
  mac.cli({"registration", "new"});
  mac.cli({"connect"});
  wait_for_way("tunnel");
  Person person(mac);

  // A site goes past the tunnel, gets a description, and goes back into it.
  person.press("Settings");
  person.press("Configure: Split Tunnel");
  person.press("Add entry");
  person.enter("e.g. 192.168.1.0/24 or example.com", "site.example");
  // Judged by the traffic and not by the list, since the entry matters only once requests really
  // go past the tunnel.
  wait_for_way("direct");
  person.see("site.example");
  person.press_keys("ctrl+End Return Down Return");  // "Modify" in the menu of the last entry
  person.enter("Description (optional)", "the wiki");
  person.see("the wiki");
  EXPECT_THAT(excluded_hosts(), ElementsAre("site.example (the wiki)"));
  person.press("Restore defaults");
  wait_for_way("tunnel");
  EXPECT_THAT(excluded_hosts(), IsEmpty());
  person.press("Close");

  // Only the router knows this name.
  const auto knows_the_intranet = [&] {
    // With +short, dig prints only the records, so a name without any leaves the output empty.
    return !mac.run({"dig", "+short", "+time=5", "intranet.corp.example"}).output.empty();
  };
  // Must fail first, or the success below would not show that the fallback domain brought it
  // about.
  EXPECT_FALSE(knows_the_intranet());
  person.press("Configure: Local Domain Fallback");
  person.press("Add fallback domain");
  person.enter("Domain", "corp.example");
  bed::wait_until("the intranet", knows_the_intranet);
  person.press("Close");

  person.press("Configure: Pause for Wi-Fi networks");
  person.press("Add Wi-Fi network");
  person.enter("Network name", "cafe");
  person.press("Close");
  // Joining the named network pauses the tunnel, and going home resumes it, both without a press.
  bed({"uplink", "cafe"});
  person.press("Home");
  person.see("Paused");
  wait_for_way("direct");
  bed({"uplink", "home"});
  wait_for_way("tunnel");

  // A screen reader's press and a click do the same, one after the other.
  person.press("Settings");
  const auto is_paused_for_wifi = [] { return ask(request::GetAppSettings{})->disable_for_wifi; };
  person.press("Disable for all Wi-Fi networks");
  // The pause must have arrived before the click, which is meant to undo it. The pair leaves the
  // setting off again, so the steps below are not held up by it.
  bed::wait_until("a pause", is_paused_for_wifi);
  person.try_to_click("Disable for all Wi-Fi networks");
  bed::wait_until("the end of the pause", [&] { return !is_paused_for_wifi(); });

  person.press("Mode");
  // The letter picks the entry for the local proxy in the open list, and Return accepts it.
  person.press_keys("l Return");
  person.press("Modify");
  person.enter("Proxy Listener Port", "41000");
  wait_for_way("proxy", {"-x", "http://127.0.0.1:41000"});
  // In this mode only requests sent to the listener's port are carried; all others go direct.
  EXPECT_EQ(way(), "direct");
  person.press("Mode: Local proxy");  // a screen reader hears what is chosen now
}

TEST_F(AppSettings, AnEmployeeDoesWhatTheOrganizationAllows) {
  const std::string usual = "00000000-0000-0000-0000-00000000000a";
  const std::string other = "00000000-0000-0000-0000-00000000000b";
  // Set before enrolling, so the device starts out with it. The steps below read it back: the
  // description in the split tunnel, the 30 minutes in the dialog, and the two networks, of which
  // the default is chosen at first.
  bed.set_policy(R"({
      "switch_locked": true, "auto_connect": 600, "lan_allow_minutes": 30,
      "exclude": [{"address": "192.168.1.0/24", "description": "the office"}],
      "virtual_networks": {"default": ")" +
                 usual + R"(", "allowed": [")" + usual + R"(", ")" + other + R"("]}})");
  enrol();
  mac.wait_for_status("Connected");
  Person person(mac);

  person.press("Settings");
  person.press("View: Split Tunnel");
  person.see("the office");
  person.press("Close");

  person.press("Enter admin code");
  person.enter("Override Code", "1");
  person.see("Invalid override code.");
  person.press("Enter admin code");
  // The bed makes the code for this device's id, so the device must be enrolled by now.
  person.enter("Override Code", bed({"override-code", bed.devices().at(0).id}));
  person.see("Temporary override expires at");
  // Waiting here also keeps the connect below from overtaking the disconnection.
  mac.wait_for_status("Disconnected");  // as the button has said
  mac.cli({"connect"});
  mac.wait_for_status("Connected");

  person.press("Access resources");
  person.see("Each access request lasts for 30 minutes.");
  person.press("Access resources");  // in the dialog that explains it
  person.see("Active until");
  person.press("Deactivate");

  person.press("VNET");
  person.press_keys("Down Return");
  // The bed's record of the device is asked, which shows that the choice has reached the service
  // and not just the menu.
  bed::wait_until("the other network",
                  [&] { return bed.devices().at(0).virtual_network == other; });

  // Remembered before the reset, because a new key can be told only by comparison with the old
  // one.
  const std::string key = bed.devices().at(0).key;
  person.press("Connectivity");
  person.press("Reset keys");
  bed::wait_until("new keys", [&] { return bed.devices().at(0).key != key; });

  person.press("Profile");
  person.see("acme");
  person.press("Logout");
  person.see("What would you like to use the client for?");
  // The registration must be gone from the daemon too, not only from the app's page.
  EXPECT_EQ(registration_id(), "");
}

}  // namespace
}  // namespace scenarios
